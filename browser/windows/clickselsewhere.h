// For panels that close when somebody clicks elsewhere in their user's window: they hear
// "clickinscreen" until they are removed.
#pragma once

#include "kernel/object/symbol_literal.h"
#include "zub/typedmess.h"

inline void listen_for_clicks(void* view, void* panel, bool on) {
    void* root = nullptr;
    if (view)
        object_method(view, "rootpatcherview"_sym, &root);
    if (root)
        object_method(root, on ? "addclickscreen"_sym : "removeclickscreen"_sym, panel);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
