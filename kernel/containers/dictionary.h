// What the kernel alone uses of the dictionary.
#pragma once

#include "zub/dictionary.h"

extern "C" {
void dictionary_initclass(); // makes and registers both classes

_dictionary* dictionary_new_hashsize(long slotcount); // 0: 59 slots
void dictionary_free(_dictionary* d);
long dictionary_readonly(_dictionary* d, long readonly); // takes no locks any more; can be filled
// KFLAG_CLONE alone stores a clone of an object.
long dictionary_appendatom_flags(_dictionary* d, symbol* key, atom* value, long flags);
long dictionary_appendattribute_frozen(_dictionary* d, symbol* key, symbol* attrname, long frozen,
                                       void* obj);
// The texts "$1", ";" and "," are read from files as what they mean in messages. An attribute that
// holds a text gets them as they were.
inline bool atom_ismark(const atom* a) {
    return a->type >= ATYPE_SEMI && a->type <= ATYPE_DOLLSYM;
}
void attribute_marktotext(void* attribute, atom* a);
// Whether the objects in the atoms of a key are freed with them.
long dictionary_ownsatoms(_dictionary* d, symbol* key);
symbol* dictionary_getorderedkey(_dictionary* d, long position);

// For the functions that copy or replace everything. The caller has both dictionaries to itself;
// each keeps its mutex and its mode of locking.
void dictionary_exchange(_dictionary* a, _dictionary* b);
long dictionary_getslotcount(_dictionary* d);
void dictionary_setslotcount(_dictionary* d, long slotcount); // of an empty one

_dictionary_entry* dictionary_entry_new(symbol* key, atom* value);
void dictionary_entry_free(_dictionary_entry* x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
