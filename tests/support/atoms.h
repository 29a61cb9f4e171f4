// Short ways to make atoms, and to compare them as text.
#pragma once

#include "zub/binbuf.h"

#include <string>
#include <vector>

atom typed_atom(int type, long value);
atom long_atom(long value);
atom float_atom(double value);
atom symbol_atom(const char* name);
atom object_atom(void* x);
atom dollar_symbol_atom(const char* name); // "1-x" is what is written $1-x

// "l42 f2.5 sfoo $1 $$1-x ; ," for a long, a float, a symbol, a dollar, a dollar symbol and the
// separators. Objects are "o".
std::string describe(const std::vector<atom>& atoms);
std::string describe(long count, const atom* atoms);
std::string describe(void* x, const char* attribute);

std::vector<atom> atoms_of(binbuf* x);

std::string json(struct _dictionary* d); // in one line; "(none)" for null

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
