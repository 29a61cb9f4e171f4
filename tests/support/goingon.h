// As when an edit makes an object anew: `to`, from the same text, goes on where `from` is.
#pragma once

#include "kernel/object/symbol_literal.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/typedmess.h"

inline void go_on(void* from, void* to) {
    _dictionary* const d = dictionary_new();
    object_method(from, "appendprogress"_sym, d);
    _dictionary* const record = dictionary_clone(d); // as packing boxes does
    object_free(d);
    object_method(to, "takeprogress"_sym, record);
    object_free(record);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
