// A short list that keeps what was added last, the newest first. Freed with object_free. Main
// thread.
#pragma once

#include "zub/linklist.h"

struct fifo {
    object header;
    _linklist* items;
    int64_t capacity;
    int64_t chuck; // 0: the list owns its items, which are objects
};

enum { FIFO_UNIQUE = 2, FIFO_NEWESTLAST = 4 }; // for fifo_symbols_fromatoms

extern "C" {
void fifo_initclass();
fifo* fifo_new(long capacity);
long fifo_getitemcount(fifo* x);
void* fifo_add(fifo* x, void* item);       // the item that had to go, or null
void fifo_add_unique(fifo* x, void* item); // one that is there already moves to the front
void fifo_deleteindex(fifo* x, long index);
void fifo_clear(fifo* x);
long fifo_contains(fifo* x, void* item);

// New arrays, which the caller frees. Without items the second leaves the outputs alone.
void fifo_getall_newestfirst(fifo* x, long* count, void*** items);
void fifo_symbols_toatoms_newestfirst(fifo* x, long* count, atom** atoms);
// Adds symbols, the last atom first.
void fifo_symbols_fromatoms(fifo* x, long count, const atom* atoms, long flags);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
