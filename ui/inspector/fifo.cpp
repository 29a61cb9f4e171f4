/*
 * Keeps a bounded list of pointers in which index 0 is the newest: fifo_add puts an item in front
 * and drops the one at the end once capacity is exceeded. Whether a dropped item is freed depends
 * on chuck, which fifo_deleteindex and free_list read at the time of the removal. Symbols can come
 * in from an atom array and go out as one, and the default order of both agrees. Freeing the
 * object runs free_list as the free method of its class.
 */
#include "ui/inspector/fifo.h"

#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/sysmem.h"

#include <algorithm>

static zubclass* s_class;

static _linklist* new_list(const fifo* x) {
    _linklist* const list = linklist_new();
    if (list && x->chuck)
        linklist_flags(list, KFLAG_DATA);
    return list;
}

fifo* fifo_new(long capacity) {
    main_thread_only();
    fifo_initclass();
    auto* const x = (fifo*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->capacity = capacity;
    x->chuck = 1;
    x->items = new_list(x);
    return x;
}

// Items that it doesn't own stay, whatever the list thinks of them.
static void free_list(fifo* x) {
    if (!x->items)
        return;
    // linklist_chuck frees the list but leaves its items, while object_free lets the list free
    // them as well.
    if (x->chuck)
        linklist_chuck(x->items);
    else
        object_free(x->items);
    x->items = nullptr;
}

long fifo_getitemcount(fifo* x) {
    main_thread_only();
    return linklist_getsize(x->items);
}

void fifo_deleteindex(fifo* x, long index) {
    main_thread_only();
    if (x->chuck)
        linklist_chuckindex(x->items, index);
    else
        linklist_deleteindex(x->items, index);
}

// With capacity 3 and c b a in the list, adding d makes d c b a; the count is 4, so index 3, which
// is a, goes. It is returned only if chuck is set, since otherwise it has just been freed.
void* fifo_add(fifo* x, void* item) {
    main_thread_only();
    linklist_insertindex(x->items, item, 0);
    const long count = fifo_getitemcount(x);
    if (count <= x->capacity)
        return nullptr;
    void* const oldest = linklist_getindex(x->items, count - 1);
    fifo_deleteindex(x, count - 1);
    return x->chuck ? oldest : nullptr;
}

static long index_of(fifo* x, const void* item) {
    long index = 0;
    for (const linklistelem* e = x->items->head; e; e = e->next, ++index)
        if (e->thing == item)
            return index;
    return -1;
}

void fifo_add_unique(fifo* x, void* item) {
    main_thread_only();
    const long index = index_of(x, item);
    if (index == 0)
        return;
    // The item is about to go back in, so it is taken out without being freed, even when the list
    // owns its items.
    if (index > 0)
        linklist_chuckindex(x->items, index);
    fifo_add(x, item);
}

void fifo_clear(fifo* x) {
    main_thread_only();
    free_list(x);
    x->items = new_list(x);
}

long fifo_contains(fifo* x, void* item) {
    main_thread_only();
    return index_of(x, item) >= 0;
}

void fifo_getall_newestfirst(fifo* x, long* count, void*** items) {
    // An empty list still yields an array, with room for one pointer, so the caller has something
    // to free in that case too.
    main_thread_only();
    *count = fifo_getitemcount(x);
    *items = (void**)sysmem_newptr((uint64_t)std::max(*count, 1L) * sizeof(void*));
    void** place = *items;
    for (const linklistelem* e = x->items->head; e && place; e = e->next)
        *place++ = e->thing;
}

void fifo_symbols_toatoms_newestfirst(fifo* x, long* count, atom** atoms) {
    main_thread_only();
    const long size = fifo_getitemcount(x);
    auto* const made = size ? (atom*)sysmem_newptr((uint64_t)size * sizeof(atom)) : nullptr;
    if (!made)
        return;
    atom* place = made;
    for (const linklistelem* e = x->items->head; e; e = e->next)
        atom_setsym(place++, (symbol*)e->thing);
    *count = size;
    *atoms = made;
}

void fifo_symbols_fromatoms(fifo* x, long count, const atom* atoms, long flags) {
    main_thread_only();
    for (long i = 0; i < count; ++i) {
        // Atoms A B C are added as C, B, A by default, so the list reads A B C from the newest on,
        // the order that fifo_symbols_toatoms_newestfirst writes. With FIFO_NEWESTLAST it reads C
        // B A.
        symbol* const item = atom_getsym(atoms + (flags & FIFO_NEWESTLAST ? i : count - 1 - i));
        if (flags & FIFO_UNIQUE)
            fifo_add_unique(x, item);
        else
            fifo_add(x, item);
    }
}

void fifo_initclass() {
    main_thread_only();
    if (s_class)
        return;
    s_class = class_new("fifo", nullptr, (method)free_list, sizeof(fifo), nullptr, 0);
    class_register("nobox"_sym, s_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
