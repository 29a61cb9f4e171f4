// Expressions such as "$i1 * 2 + sin($f2)": made from a box's arguments once, then evaluated for
// any number of inputs.
//
// Expressions are made and freed (object_free) on the main thread. One thread at a time evaluates
// an expression.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct expr expr;

enum { EXPR_INPUTS = 9 };

// The type of each of the nine atoms tells what the input of that number is: 0 unused, 1 integer,
// 2 float, 3 symbol, 4 signal. Null, after a line in the console, when the text is no expression.
expr* expr_new(long argc, const atom* argv, atom* inputs);

// Atoms of another type than their input are ignored; inputs without an atom become 0. Returns 1,
// or 0 when the expression could not be evaluated.
long expr_eval(expr* x, long argc, const atom* argv, atom* result);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
