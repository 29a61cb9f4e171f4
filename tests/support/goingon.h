// As when an edit makes an object anew: `to`, from the same text, goes on where `from` is.
#pragma once

#include "kernel/object/symbol_literal.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/typedmess.h"

inline void go_on(void* from, void* to) {
    _dictionary* const d = dictionary_new();
    object_method(from, "appendprogress"_sym, d);
    object_method(to, "takeprogress"_sym, d);
    object_free(d);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
