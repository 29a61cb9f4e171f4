/*
 * Turns numbers and symbols into atoms and hands lists of them to whoever asked for them.
 */
#include "answers.h"

#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/symbol.h"

#include <algorithm>

atom to_atom(long value) {
    atom a{};
    atom_setlong(&a, value);
    return a;
}

atom to_atom(double value) {
    atom a{};
    atom_setfloat(&a, value);
    return a;
}

atom to_atom(symbol* value) {
    atom a{};
    atom_setsym(&a, value ? value : gensym(""));
    return a;
}

// With room for 2 of 5 values only the first 2 are copied. An empty list still allocates one atom,
// but answers a count of 0.
long give_atoms(long* count, atom** atoms, const std::vector<atom>& values) {
    const auto wanted = (long)values.size();
    const bool supplied = *count && *atoms;
    if (!supplied)
        if (const long failed = atom_alloc_array(std::max(wanted, 1L), count, atoms, nullptr))
            return failed;
    *count = std::min(*count, wanted);
    std::copy_n(values.data(), *count, *atoms);
    return KERR_NONE;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
