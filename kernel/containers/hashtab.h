// What the kernel alone uses of the hash table.
#pragma once

#include "kernel/containers/keyindex.h"
#include "zub/hashtab.h"

extern "C" {
// Makes both classes once; the object system registers them.
void hashtab_initclass();
extern zubclass* hashtab_class;
extern zubclass* hashtab_entry_class;

void hashtab_free(_hashtab* x);
// The entries in the order of a comparison that sees entries.
long hashtab_funall_sorted(_hashtab* x, method fun, void* arg, method cmpfn);
// Appends the values (or the entries) to the list, or to a new one when there is none.
_linklist* hashtab_tolinklist(_hashtab* x, _linklist* list);
_linklist* hashtab_entriestolinklist(_hashtab* x, _linklist* list);

_hashtab_entry* hashtab_entry_new(void* key, void* value);
void hashtab_entry_free(_hashtab_entry* x);
void hashtab_entry_null(_hashtab_entry* x);
}

// The table behind the layout that plug-ins see. A dictionary's table stays empty until somebody
// uses it: it has no slots then, and `fill` makes them and stores the entries.
//
// While the table is read-only, lookups go through one index of all entries and leave the slots
// alone. One thread may then still add keys while others look up.
struct tablebody : _hashtab {
    void (*fill)(tablebody* table);
    void* owner;
    keyindex index; // the first entry for each key
    bool repeated;  // some key may have more than one entry
};

tablebody* hashtab_new_unfilled(long slotcount, void (*fill)(tablebody*), void* owner);
void hashtab_unfill(tablebody* x);   // with the usual slot count
bool hashtab_makeslots(_hashtab* x); // false when memory runs out

// The value of a key, or null: for tables that are read at every message. Inline where a table
// takes no locks.
inline void* hashtab_value(_hashtab* x, symbol* key) {
    if (!x)
        return nullptr;
    const keyindex& index = ((tablebody*)x)->index;
    if (index.table.load(std::memory_order_relaxed)) {
        const auto* entry = (const _hashtab_entry*)index.find(key);
        return entry ? entry->value : nullptr;
    }
    void* value = nullptr;
    hashtab_lookup(x, key, &value);
    return value;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
