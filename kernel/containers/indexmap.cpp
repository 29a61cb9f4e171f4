/*
 * Keeps an array of items in sequence and a hash table from data pointers to these items, so that
 * a position leads to its pointer and a pointer to its position without a search through the
 * array. An item stores its own position, and a change that moves items numbers them again before
 * it gives up the mutex. Changes take the mutex through a guard object and call helpers that
 * expect it to be held. Freeing or clearing the map frees the items, not the data they point to.
 */
#include "kernel/containers/indexmap.h"

#include "kernel/checks.h"
#include "kernel/containers/hashtab.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"

#include <algorithm>
#include <cstring>

struct indexmapitem {
    // Equals the place in items whenever no change is under way.
    int64_t index;
    void* data;
    // Becomes 1 only in indexmap_delete_multi, between its marking and its sweep.
    int64_t removed;
};

struct indexmap {
    object ob;
    _hashtab* lookup; // from data pointer to item
    indexmapitem** items;
    int64_t capacity;
    int64_t size;
    systhread_mutex* mutex; // guards changes
};

static zubclass* s_indexmap_class;
constexpr long growth = 100;
constexpr long slots = 1021;

namespace {

// The mutex is a normal one, not a recursive one, so code under this guard calls insert and not
// the public functions, which would lock again.
class changing {
public:
    explicit changing(indexmap* map) : x(map) { systhread_mutex_lock(x->mutex); }
    ~changing() { systhread_mutex_unlock(x->mutex); }

private:
    indexmap* const x;
};

// Without an array the capacity is 0. Whatever was made before a failure stays in place for
// indexmap_dealloc to free.
bool start(indexmap* x) {
    x->lookup = hashtab_new(slots);
    x->items = (indexmapitem**)sysmem_newptrclear(growth * sizeof(indexmapitem*));
    x->capacity = x->items ? growth : 0;
    x->size = 0;
    if (x->lookup)
        hashtab_flags(x->lookup, KFLAG_DATA);
    return x->lookup && x->items;
}

void indexmap_dealloc(indexmap* x) {
    for (long i = 0; i < x->size; ++i)
        sysmem_freeptr(x->items[i]);
    x->size = x->capacity = 0;
    if (x->lookup)
        hashtab_chuck(x->lookup);
    sysmem_freeptr(x->items);
    x->lookup = nullptr;
    x->items = nullptr;
}

void indexmap_free(indexmap* x) {
    indexmap_dealloc(x);
    // indexmap_new also frees a map whose start failed before the mutex was made.
    if (x->mutex)
        systhread_mutex_free(x->mutex);
}

void number(indexmap* x, long from) {
    needs_lock(*x->mutex);
    for (long i = from; i < x->size; ++i)
        x->items[i]->index = i;
}

// Adds a fixed number of places: a full array of 100 becomes one of 200. When memory runs out, the
// old array stays as it was.
bool grow(indexmap* x) {
    needs_lock(*x->mutex);
    const long capacity = x->capacity + growth;
    indexmapitem** const items = (indexmapitem**)sysmem_newptrclear(capacity * sizeof(*items));
    if (!items)
        return false;
    std::copy_n(x->items, x->size, items);
    sysmem_freeptr(x->items);
    x->items = items;
    x->capacity = capacity;
    return true;
}

void insert(indexmap* x, long index, void* data) {
    needs_lock(*x->mutex);
    if (index < 0 || index > x->size || (x->size == x->capacity && !grow(x)))
        return;
    indexmapitem* const item = (indexmapitem*)sysmem_newptr(sizeof(indexmapitem));
    if (!item)
        return;
    *item = {index, data, 0};
    // Storing comes before any item moves, so a failure has only the new item to undo.
    if (hashtab_store(x->lookup, (symbol*)data, item)) {
        sysmem_freeptr(item);
        return;
    }
    // With 5 items and index 2, the pointers at 2 to 4 move to 3 to 5, and number then corrects
    // the positions from 2 on. At the end nothing moves.
    memmove(x->items + index + 1, x->items + index, (x->size - index) * sizeof(indexmapitem*));
    x->items[index] = item;
    ++x->size;
    number(x, index);
}

} // namespace

void indexmap_initclass() {
    if (!s_indexmap_class)
        s_indexmap_class = class_new("indexmap", (method)indexmap_new, (method)indexmap_free,
                                     sizeof(indexmap), nullptr, 0);
}

indexmap* indexmap_new() {
    indexmap_initclass();
    indexmap* x = (indexmap*)object_alloc(s_indexmap_class);
    if (!x)
        return nullptr;
    if (!start(x) || systhread_mutex_new(&x->mutex, SYSTHREAD_MUTEX_NORMAL)) {
        freeobject(x);
        return nullptr;
    }
    return x;
}

void indexmap_clear(indexmap* x) {
    changing hold(x);
    indexmap_dealloc(x);
    start(x);
}

void indexmap_append(indexmap* x, void* data) {
    changing hold(x);
    insert(x, x->size, data);
}

void indexmap_insert(indexmap* x, long index, void* data) {
    changing hold(x);
    insert(x, index, data);
}

long indexmap_delete(indexmap* x, void* data) {
    changing hold(x);
    void* found;
    if (hashtab_lookup(x->lookup, (symbol*)data, &found))
        return KERR_GENERIC;
    indexmapitem* const item = (indexmapitem*)found;
    const long index = item->index;
    hashtab_chuckkey(x->lookup, (symbol*)data);
    // The size drops first so that it fits the count below: when the item at 1 leaves 5 items, 4 -
    // 1 = 3 pointers move down.
    --x->size;
    memmove(x->items + index, x->items + index + 1, (x->size - index) * sizeof(indexmapitem*));
    number(x, index);
    sysmem_freeptr(item);
    return KERR_NONE;
}

// Marks first and then closes all gaps together, where indexmap_delete would move and number the
// rest again for each pointer. Unknown pointers are skipped, and one given twice is just marked
// twice.
long indexmap_delete_multi(indexmap* x, long count, void** data) {
    changing hold(x);
    for (long i = 0; i < count; ++i) {
        void* found;
        if (!hashtab_lookup(x->lookup, (symbol*)data[i], &found))
            ((indexmapitem*)found)->removed = 1;
    }
    long kept = 0;
    for (long i = 0; i < x->size; ++i) {
        indexmapitem* const item = x->items[i];
        if (item->removed) {
            hashtab_chuckkey(x->lookup, (symbol*)item->data);
            sysmem_freeptr(item);
        } else {
            // kept never passes i, so no item is overwritten before it was looked at.
            x->items[kept++] = item;
        }
    }
    x->size = kept;
    number(x, 0);
    return KERR_NONE;
}

void* indexmap_datafromindex(indexmap* x, long index) {
    return index >= 0 && index < x->size ? x->items[index]->data : nullptr;
}

// Leaves *index alone when the pointer isn't found; the result is nonzero then.
long indexmap_indexfromdata(indexmap* x, void* data, long* index) {
    void* found;
    const long result = hashtab_lookup(x->lookup, (symbol*)data, &found);
    if (!result)
        *index = ((indexmapitem*)found)->index;
    return result;
}

long indexmap_getsize(indexmap* x) {
    return x->size;
}

void indexmap_sort(indexmap* x, method cmpfn) {
    changing hold(x);
    _linklist* const sorted = linklist_new();
    if (!sorted)
        return;
    for (long i = 0; i < x->size; ++i)
        linklist_append(sorted, x->items[i]->data);
    // An append that ran out of memory leaves the list short. The old order then stays, since a
    // short list would lose pointers.
    if (linklist_getsize(sorted) == x->size) {
        linklist_sort(sorted, cmpfn);
        // The items stay where they are; the pointers move from one to the other.
        long index = 0;
        for (linklistelem* e = sorted->head; e; e = e->next, ++index) {
            x->items[index]->data = e->thing;
            // The table still leads to the item that held this pointer before the sort.
            hashtab_store(x->lookup, (symbol*)e->thing, x->items[index]);
        }
    }
    // Frees the list without the data, which a new list would otherwise free as objects.
    linklist_chuck(sorted);
}

// From A B C D and the pointers C, A, C comes C A B D: what was asked for, then the rest in its
// old order.
void indexmap_arrange(indexmap* x, long count, void* const* data) {
    changing hold(x);
    auto** const items = (indexmapitem**)sysmem_newptrclear(x->capacity * sizeof(indexmapitem*));
    if (!items)
        return;
    long placed = 0;
    const auto place = [&](indexmapitem* item) {
        if (item->index < 0)
            return;
        items[placed++] = item;
        // Marks the item as placed, so that a repeated pointer and the second loop pass over it.
        // The call of number at the end puts real positions back.
        item->index = -1;
    };
    for (long i = 0; i < count; ++i) {
        void* found;
        if (!hashtab_lookup(x->lookup, (symbol*)data[i], &found))
            place((indexmapitem*)found);
    }
    for (long i = 0; i < x->size; ++i)
        place(x->items[i]);
    sysmem_freeptr(x->items);
    x->items = items;
    number(x, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
