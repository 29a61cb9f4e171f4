// Attributes of a class, written as a table: a row for each, with what the inspector shows of it.
#pragma once

#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/attr.h"

typedef long (*attributegetter)(void* x, void* attribute, long* count, atom** atoms);
typedef long (*attributesetter)(void* x, void* attribute, long count, atom* atoms);

struct attributerow {
    const char* name;
    const char* type;
    long flags = 0;
    long offset = 0; // in the instance; 0: no field of it
    long size = 0;   // of an array
    method get = nullptr;  // null: the usual ones
    method set = nullptr;
    const char* category = nullptr; // translated, as the label
    const char* label = nullptr;
    const char* style = nullptr;
    const char* marks = nullptr;    // names of attributes of the attribute that are 1, separated by blanks
    const char* standard = nullptr; // "default"
    const char* enumvals = nullptr; // words are translated
    const char* alias = nullptr;    // the attribute that holds the value
    const char* min = nullptr;
};

void class_addrow(zubclass* c, const attributerow& row);

// Hands out `count` atoms that `set` fills in.
template <class Set> long give_atoms(long count, long* ac, atom** av, Set set) {
    char allocated;
    if (atom_alloc_array(count, ac, av, &allocated))
        return KERR_GENERIC;
    set(*av);
    return KERR_NONE;
}
