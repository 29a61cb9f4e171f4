// Attributes of a class, written as a table: a row for each, with what the inspector shows of it.
#pragma once

#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/attr.h"
#include "zub/symbol.h"

#include <span>

// A getter or setter of any class.
struct attributemethod {
    attributemethod() = default;
    template <class... Arguments>
    attributemethod(long (*function)(Arguments...)) : function((method)function) {}

    method function = nullptr; // null: the usual one
};

struct attributerow {
    const char* name;
    const char* type;
    long flags = 0;
    long offset = 0; // in the instance; 0: no field of it
    attributemethod get = {};
    attributemethod set = {};
    long size = 0;                  // of an array
    const char* category = nullptr; // translated, as the label
    const char* label = nullptr;
    const char* style = nullptr;
    const char* marks = nullptr;       // attributes of it that are 1, separated by blanks
    const char* standard = nullptr;    // "default"
    const char* defaultname = nullptr; // the default, where the user may change it
    const char* enumvals = nullptr;    // words are translated
    const char* alias = nullptr;       // the attribute that holds the value
    const char* min = nullptr;
};

void class_addrow(zubclass* c, const attributerow& row);
inline void class_addrows(zubclass* c, std::span<const attributerow> rows) {
    for (const attributerow& row : rows)
        class_addrow(c, row);
}

// Hands out `count` atoms that `set` fills in.
template <class Set> long give_atoms(long count, long* ac, atom** av, Set set) {
    char allocated;
    if (atom_alloc_array(count, ac, av, &allocated))
        return KERR_GENERIC;
    set(*av);
    return KERR_NONE;
}

inline void atom_put(atom* a, long value) {
    atom_setlong(a, value);
}

inline void atom_put(atom* a, symbol* value) {
    atom_setsym(a, value ? value : ps_);
}

inline void atom_put(atom* a, void* value) {
    atom_setobj(a, value);
}

template <class Value, class Owner> Value call_with(Value (*function)(Owner*), void* owner) {
    return function((Owner*)owner);
}

// The getter that hands out what one function of the owner answers: a long, a symbol or an object.
template <auto value> long get_value(void* x, void* attribute, long* ac, atom** av) {
    return give_atoms(1, ac, av, [x](atom* a) { atom_put(a, call_with(value, x)); });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
