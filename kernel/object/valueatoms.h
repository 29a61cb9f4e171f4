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

// The same by the type of the value, for templates.

inline atom to_atom(long value) {
    return long_value(value);
}

inline atom to_atom(double value) {
    return float_value(value);
}

inline atom to_atom(symbol* value) {
    return symbol_value(value);
}

inline atom to_atom(void* value) {
    return object_value(value);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
