// A sequence of data pointers in which the position of a pointer is found in constant time: the
// rows of a table view.
//
// A mutex keeps changes apart. Reading takes no lock: nobody may change the map meanwhile.
#pragma once

#include "zub/base.h"

struct indexmap;

extern "C" {
void indexmap_initclass(); // makes the class; it isn't registered

indexmap* indexmap_new();
void indexmap_clear(indexmap* x);
void indexmap_append(indexmap* x, void* data);
void indexmap_insert(indexmap* x, long index, void* data); // index from 0 to the size
long indexmap_delete(indexmap* x, void* data);
long indexmap_delete_multi(indexmap* x, long count, void** data); // one pass for all of them
void* indexmap_datafromindex(indexmap* x, long index);
long indexmap_indexfromdata(indexmap* x, void* data, long* index);
long indexmap_getsize(indexmap* x);
void indexmap_sort(indexmap* x, method cmpfn); // cmpfn as in linklist_sort, on data pointers
// Puts these pointers first, in this order. It skips those that the map doesn't hold.
void indexmap_arrange(indexmap* x, long count, void* const* data);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
