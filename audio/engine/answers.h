// What getters of attributes answer.
#pragma once

#include "zub/base.h"

#include <vector>

atom to_atom(long value);
atom to_atom(double value);
atom to_atom(symbol* value); // null: the empty one

// Into the caller's atoms, as many as have room there, or into new ones, which the caller frees.
long give_atoms(long* count, atom** atoms, const std::vector<atom>& values);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
