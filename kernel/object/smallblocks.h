// Where small blocks of sysmem_newptr come from: objects, entries, short texts. Each thread keeps
// the ones it frees, so that most blocks come and go without a lock or a search.
//
// Any thread. A block's second word stays as it is while the block is free: it tells sysmem_freeptr
// that nobody holds the block. No block begins at the start of a page, as large ones do.
#pragma once

#include <cstddef>

constexpr size_t smallblocks_largest = 1024;

struct smallblocks_shelf {
    void* top; // each free block's first word points to the next
    long room; // how many more this thread keeps
};
extern __thread smallblocks_shelf smallblocks_shelves[smallblocks_largest / 16]
    __attribute__((tls_model("initial-exec")));

void* smallblocks_refill(size_t shelf); // null when memory runs out
void smallblocks_spill(size_t shelf, void* block);

// Sizes from 32 bytes. Give a block back with the size it was taken with.
inline void* smallblocks_take(size_t size) {
    const size_t index = (size - 1) / 16;
    smallblocks_shelf& shelf = smallblocks_shelves[index];
    void* const block = shelf.top;
    if (__builtin_expect(!block, 0))
        return smallblocks_refill(index);
    shelf.top = *(void**)block;
    __builtin_prefetch(shelf.top); // the next one to go may have left the cache
    ++shelf.room;
    return block;
}

inline void smallblocks_give(void* block, size_t size) {
    const size_t index = (size - 1) / 16;
    smallblocks_shelf& shelf = smallblocks_shelves[index];
    if (__builtin_expect(shelf.room <= 0, 0))
        return smallblocks_spill(index, block);
    *(void**)block = shelf.top;
    shelf.top = block;
    --shelf.room;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
