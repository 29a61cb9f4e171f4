// Short ways into dictionaries and tables, which may be null: then they are empty. Any thread.
#pragma once

#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/hashtab.h"
#include "zub/sysmem.h"

#include <vector>

// In their order. The dictionary, or the table, may change while one walks through them.
inline std::vector<symbol*> keys_of(_dictionary* d) {
    long count = 0;
    symbol** keys = nullptr;
    dictionary_getkeys_ordered(d, &count, &keys);
    std::vector<symbol*> all(keys, keys + count);
    dictionary_freekeys(d, count, keys);
    return all;
}

inline std::vector<symbol*> keys_of(_hashtab* table) { // in any order
    long count = 0;
    symbol** keys = nullptr;
    hashtab_getkeys(table, &count, &keys);
    std::vector<symbol*> all(keys, keys + count);
    sysmem_freeptr(keys);
    return all;
}

// The dictionary that it holds by this name, or null.
inline _dictionary* dictionary_in(_dictionary* d, symbol* key) {
    void* found = nullptr;
    return d && key && !dictionary_getdictionary(d, key, &found) ? (_dictionary*)found : nullptr;
}

inline _dictionary* dictionary_in(const atom* holder, symbol* key) {
    return atomisdictionary(holder) ? dictionary_in((_dictionary*)holder->value.as_obj, key)
                                    : nullptr;
}

// Those in the array that it holds by this name.
inline std::vector<_dictionary*> dictionaries_in(_dictionary* d, symbol* key) {
    long count = 0;
    atom* atoms = nullptr;
    dictionary_getatoms(d, key, &count, &atoms);
    std::vector<_dictionary*> all;
    for (long i = 0; i < count; ++i)
        if (atomisdictionary(atoms + i))
            all.push_back((_dictionary*)atoms[i].value.as_obj);
    return all;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
