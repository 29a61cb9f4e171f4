// Objects that an edit makes anew, as packing and undo do, go on with what messages have set.
#pragma once

#include "kernel/object/classic.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"

#include <algorithm>
#include <vector>

// For a class, or with null for the one whose messages are being added by c_addmess.
// `get` (T*) answers the values as a vector of atoms, `set` (T*, long count, const atom*) takes
// them and sends nothing. Neither captures anything.
template <class T, class Get, class Set> void class_keeplist(zubclass* c, Get, Set) {
    const auto append = [](T* x, _dictionary* d) {
        std::vector<atom> values = Get()(x);
        // Objects in messages belong to others, and may be gone.
        if (std::ranges::none_of(values, [](const atom& a) { return a.type == ATYPE_OBJ; }))
            dictionary_appendatoms(d, "values"_sym, (long)values.size(), values.data());
    };
    const auto take = [](T* x, _dictionary* d) {
        long count = 0;
        atom* values = nullptr;
        if (!dictionary_getatoms(d, "values"_sym, &count, &values))
            Set()(x, count, values);
    };
    if (!c) {
        c_addmess((method) + append, "appendprogress"_sym, ATYPE_CANT, 0);
        c_addmess((method) + take, "takeprogress"_sym, ATYPE_CANT, 0);
        return;
    }
    class_addmethod(c, (method) + append, "appendprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method) + take, "takeprogress", ATYPE_CANT, 0);
}

// The same for objects that always have as many values: `set` is (T*, const atom*).
template <class T, class Get, class Set> void class_keepvalues(zubclass* c, Get get, Set) {
    class_keeplist<T>(c, get, [](T* x, long count, const atom* values) {
        if (count == (long)Get()(x).size())
            Set()(x, values);
    });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
