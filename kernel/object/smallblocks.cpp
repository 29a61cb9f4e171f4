#include "kernel/object/smallblocks.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <mutex>
#include <utility>

#include <sys/mman.h>

__thread smallblocks_shelf smallblocks_shelves[smallblocks_largest / 16]
    __attribute__((tls_model("initial-exec")));

namespace {

constexpr size_t shelves = smallblocks_largest / 16;
constexpr long batch = 64; // blocks that move between a thread and the others at once
constexpr size_t page = 4096;

struct free_block {
    free_block* next;
    uint64_t tag;           // not ours
    free_block* next_chain; // in the first block of a chain that no thread keeps
    long length;            // of that chain
};

struct chains {
    std::mutex lock; // guards the members below
    free_block* first = nullptr;
    char* next = nullptr; // memory for more
    size_t left = 0, taken = 0;
};

chains& shared(size_t shelf) {
    static chains* const all = new chains[shelves]; // outlives the last free at exit
    return all[shelf];
}

void put_chain(size_t shelf, free_block* first, long length) {
    first->length = length;
    chains& common = shared(shelf);
    std::lock_guard hold(common.lock);
    first->next_chain = common.first;
    common.first = first;
}

free_block* take_chain(size_t shelf) {
    chains& common = shared(shelf);
    std::lock_guard hold(common.lock);
    free_block* const first = common.first;
    if (first)
        common.first = first->next_chain;
    return first;
}

// Memory for blocks, which is never given back. Programs that need much of it get large pages: the
// time to open a patcher of thousands of boxes was largely that of touching small ones.
char* take_memory(size_t bytes) {
    constexpr size_t large = 2 << 20, few = 1 << 20;
    static std::mutex& lock = *new std::mutex; // guards the variables below
    static size_t taken, left;
    static char* next;
    std::lock_guard hold(lock);
    if (taken < few) {
        taken += bytes;
        return (char*)malloc(bytes);
    }
    if (left < bytes) {
        next = (char*)aligned_alloc(large, large);
        if (!next) {
            left = 0;
            return (char*)malloc(bytes);
        }
        madvise(next, large, MADV_HUGEPAGE);
        left = large;
    }
    left -= bytes;
    return std::exchange(next, next + bytes);
}

// Where there are many blocks of a size, they follow each other without gaps: the processor fetches
// in advance what is read at equal distances.
char* take_for_chain(chains& common, size_t bytes) {
    constexpr size_t most = 64 << 10;
    std::lock_guard hold(common.lock);
    if (common.left < bytes) {
        const size_t more = std::max(std::min(common.taken, most) / bytes, (size_t)1) * bytes;
        char* const memory = take_memory(more);
        if (!memory)
            return nullptr;
        common.next = memory;
        common.left = more;
        common.taken += more;
    }
    common.left -= bytes;
    return std::exchange(common.next, common.next + bytes);
}

free_block* make_chain(size_t shelf) {
    const size_t size = (shelf + 1) * 16;
    char* const blocks = take_for_chain(shared(shelf), size * (batch + 1));
    if (!blocks)
        return nullptr;
    free_block* first = nullptr;
    long length = 0;
    for (long i = batch; i >= 0; --i) {
        free_block* const block = (free_block*)(blocks + i * size);
        if ((uintptr_t)block % page == 0)
            continue;
        block->next = first;
        block->tag = 0;
        first = block;
        ++length;
    }
    first->length = length;
    return first;
}

__thread bool ended __attribute__((tls_model("initial-exec")));

// Beside its shelves, a thread keeps a whole batch of each size, or none. So it hands blocks over
// without a look at them, which have left the processor's cache by then.
__thread free_block* spares[shelves] __attribute__((tls_model("initial-exec")));

// Hands over what a thread kept.
struct leaver {
    ~leaver() {
        ended = true; // what other destructors free from now on goes straight to the others
        for (size_t i = 0; i < shelves; ++i) {
            smallblocks_shelf& shelf = smallblocks_shelves[i];
            long length = 0;
            for (free_block* b = (free_block*)shelf.top; b; b = b->next)
                ++length;
            if (length)
                put_chain(i, (free_block*)shelf.top, length);
            shelf = {};
            if (free_block* const spare = std::exchange(spares[i], nullptr))
                put_chain(i, spare, batch);
        }
    }
    void arrive() {}
};

// A thread comes here when it first takes or gives a block of some size.
void register_thread() {
    static thread_local leaver leaving;
    leaving.arrive();
}

} // namespace

void* smallblocks_refill(size_t index) {
    if (free_block* const spare = std::exchange(spares[index], nullptr)) {
        smallblocks_shelves[index] = {spare->next, 1};
        return spare;
    }
    free_block* first = take_chain(index);
    if (!first)
        first = make_chain(index);
    if (!first)
        return nullptr;
    free_block* const rest = first->next;
    const long length = first->length - 1;
    if (ended) {
        if (rest)
            put_chain(index, rest, length);
        return first;
    }
    register_thread();
    smallblocks_shelves[index] = {rest, batch - length};
    return first;
}

// The shelf has a whole batch, or the thread never had a block of this size.
void smallblocks_spill(size_t index, void* block) {
    free_block* const given = (free_block*)block;
    smallblocks_shelf& shelf = smallblocks_shelves[index];
    given->next = nullptr;
    if (ended)
        return put_chain(index, given, 1);
    register_thread();
    if (shelf.top) { // the ones used last stay: they are still in the processor's cache
        if (free_block* const before = std::exchange(spares[index], (free_block*)shelf.top))
            put_chain(index, before, batch);
    }
    shelf = {given, batch - 1};
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
