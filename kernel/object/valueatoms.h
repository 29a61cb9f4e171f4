// Atoms that hold one value. Any thread.
#pragma once

#include "zub/base.h"

inline atom long_value(long value) {
    return {ATYPE_LONG, {.as_long = value}};
}

inline atom float_value(double value) {
    return {ATYPE_FLOAT, {.as_float = value}};
}

inline atom symbol_value(symbol* value) {
    return {ATYPE_SYM, {.as_sym = value}};
}

inline atom object_value(void* value) {
    return {ATYPE_OBJ, {.as_obj = value}};
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
