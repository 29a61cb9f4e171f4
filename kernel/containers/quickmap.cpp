/*
 * Keeps pairs of pointers that can be looked up from either side. Two hash tables hold the pairs,
 * one under the first key and one under the second, so adding, dropping and locking against
 * changes go to both. Lookups pass on the result of the table, where 0 means found. The
 * approximate lookup tries the exact key first and only then walks the second keys in ascending
 * order.
 */
#include "kernel/containers/quickmap.h"

#include "kernel/containers/hashtab.h"
#include "kernel/object/class.h"
#include "kernel/object/messagerow.h"
#include "zub/commonsyms.h"
#include "zub/object.h"

#include <initializer_list>

struct _quickmap {
    object ob;
    _hashtab* forward;
    _hashtab* backward;
};

static zubclass* s_quickmap_class;

static void quickmap_free(_quickmap* x) {
    // Either table may be null when quickmap_new gives up on a half-made map.
    for (_hashtab* table : {x->forward, x->backward})
        if (table)
            freeobject(table);
}

void quickmap_initclass() {
    // quickmap_new calls this each time. After a failure the pointer is still null, so the next
    // call tries again.
    if (s_quickmap_class)
        return;
    zubclass* c = s_quickmap_class = class_new(
        "quickmap", (method)quickmap_new, (method)quickmap_free, sizeof(_quickmap), nullptr, 0);
    if (!c)
        return;
    class_addmessages(c, {
                             {"add", (method)quickmap_add},
                             {"drop", (method)quickmap_drop},
                             {"lookup_key1", (method)quickmap_lookup_key1},
                             {"lookup_key2", (method)quickmap_lookup_key2},
                             {"lookup_key2_approximate", (method)quickmap_lookup_key2_approximate},
                             {"readonly", (method)quickmap_readonly},
                         });
    class_register(common_sym(nobox), c);
}

_quickmap* quickmap_new(void) {
    quickmap_initclass();
    _quickmap* x = (_quickmap*)object_alloc(s_quickmap_class);
    if (!x)
        return nullptr;
    x->forward = hashtab_new(0);
    x->backward = hashtab_new(0);
    if (!x->forward || !x->backward) {
        freeobject(x);
        return nullptr;
    }
    hashtab_flags(x->forward, KFLAG_DATA);
    hashtab_flags(x->backward, KFLAG_DATA);
    return x;
}

long quickmap_add(_quickmap* x, void* p1, void* p2) {
    hashtab_store(x->forward, (symbol*)p1, p2);
    return hashtab_store(x->backward, (symbol*)p2, p1);
}

// Both keys must be those of one pair. Nothing compares them, and a mismatch would take halves of
// two different pairs.
long quickmap_drop(_quickmap* x, void* p1, void* p2) {
    hashtab_chuckkey(x->forward, (symbol*)p1);
    return hashtab_chuckkey(x->backward, (symbol*)p2);
}

long quickmap_lookup_key1(_quickmap* x, void* p1, void** p2) {
    return hashtab_lookup(x->forward, (symbol*)p1, p2);
}

long quickmap_lookup_key2(_quickmap* x, void* p2, void** p1) {
    return hashtab_lookup(x->backward, (symbol*)p2, p1);
}

// Not a three-way comparison: nonzero means that a goes before b. The keys are ordered as signed
// numbers.
static long quickmap_compare_keys_numeric(_hashtab_entry* a, _hashtab_entry* b) {
    return (int64_t)a->key < (int64_t)b->key;
}

struct search {
    int64_t wanted;
    int64_t before; // the key that the walk passed last
    bool found;
    void* key;
};

static long quickmap_find_p2(_hashtab_entry* entry, search* s) {
    const int64_t key = (int64_t)entry->key;
    // Takes the first key that isn't below the wanted one. With keys 10, 20 and 30 and 15 wanted,
    // 10 is passed, 20 is taken, and `found` keeps 30 from replacing it.
    if (!s->found && key >= s->wanted && s->before <= s->wanted) {
        s->found = true;
        s->key = entry->key;
    }
    s->before = key;
    return 0;
}

long quickmap_lookup_key2_approximate(_quickmap* x, void* p2, void** p1, void** matched) {
    *matched = p2;
    const long result = quickmap_lookup_key2(x, p2, p1);
    if (!result)
        return result;
    // The walk starts from -1, just below the smallest key allowed, so that the first key can
    // match too.
    search s{(int64_t)p2, -1, false, nullptr};
    hashtab_funall_sorted(x->backward, (method)quickmap_find_p2, &s,
                          (method)quickmap_compare_keys_numeric);
    if (!s.found)
        return result;
    *matched = s.key;
    // The walk yields only the key; its partner takes another lookup.
    return quickmap_lookup_key2(x, s.key, p1);
}

void quickmap_readonly(_quickmap* x, long readonly) {
    hashtab_readonly(x->forward, readonly);
    hashtab_readonly(x->backward, readonly);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
