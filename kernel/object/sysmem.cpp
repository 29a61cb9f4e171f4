#include "kernel/object/sysmem.h"

#include "kernel/object/smallblocks.h"
#include "zub/post.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <malloc.h>
#include <mutex>
#include <unordered_map>

short g_zub_debug = 0;
bool (*g_sysmem_refuse)(uint64_t size) = nullptr;

namespace {

constexpr uint64_t tag_live = 0x4c415247;  // 'LARG'
constexpr uint64_t tag_small = 0x534d414c; // 'SMAL': lives in a small block
constexpr uint64_t tag_freed = 0;

// Lies just before the address that is handed out.
struct block_header {
    uint64_t size;
    uint64_t tag;
};
static_assert(sizeof(block_header) == 16); // keeps the alignment

// From this size on, the C library asks the system for a mapping of its own and gives it back when
// the block is freed. Looking for the tag of a freed one would crash.
constexpr uint64_t own_mapping = 1 << 20;
constexpr uint64_t page = 4096;

// So such blocks begin at the start of a page, and every live block that begins there stands in
// this table: what begins there and isn't in the table isn't live, and nobody has to look at it.
struct paged_blocks {
    std::mutex lock; // guards the member below
    std::unordered_map<void*, void*> allocations;
};

paged_blocks& paged() {
    static auto* table = new paged_blocks; // outlives the last free at exit
    return *table;
}

bool begins_page(const void* block) {
    return reinterpret_cast<uintptr_t>(block) % page == sizeof(block_header);
}

bool add_paged(void* block, void* allocation) {
    try {
        std::lock_guard hold(paged().lock);
        paged().allocations.emplace(block, allocation);
        return true;
    } catch (const std::bad_alloc&) {
        return false;
    }
}

// What to hand to free, or null when the block isn't live.
void* take_paged(void* block) {
    std::lock_guard hold(paged().lock);
    const auto found = paged().allocations.find(block);
    if (found == paged().allocations.end())
        return nullptr;
    void* allocation = found->second;
    paged().allocations.erase(found);
    return allocation;
}

// Keeps the memory of freed blocks with the process, where their tags can still be looked at. It
// also makes loading faster: the next blocks need no new pages.
__attribute__((constructor)) void keep_freed_memory() {
    mallopt(M_TRIM_THRESHOLD, INT32_MAX);
    mallopt(M_TOP_PAD, 64 << 20); // the heaps of threads are kept only when this exceeds their size
    mallopt(M_MMAP_THRESHOLD, own_mapping);
}

block_header* header_of(const void* block) {
    return static_cast<block_header*>(const_cast<void*>(block)) - 1;
}

// Returns the tag that the block had. May look at a block that was freed: that is how a second free
// is found out.
__attribute__((no_sanitize("address", "thread"), noinline)) uint64_t mark_freed(void* block) {
    block_header* header = header_of(block);
    const uint64_t tag = header->tag;
    if (tag == tag_live || tag == tag_small)
        header->tag = tag_freed;
    return tag;
}

#ifdef __SANITIZE_ADDRESS__
constexpr uint64_t largest_small = 0; // the sanitizer wants to see every block
#else
constexpr uint64_t largest_small = smallblocks_largest - sizeof(block_header);
#endif

uint64_t small_size(uint64_t size) {
    return std::max<uint64_t>(size + sizeof(block_header), 32);
}

void* allocate(uint64_t size) {
    if (g_sysmem_refuse != nullptr && g_sysmem_refuse(size))
        return nullptr;
    if (size <= largest_small) {
        auto* header = static_cast<block_header*>(smallblocks_take(small_size(size)));
        if (header == nullptr)
            return nullptr;
        *header = {size, tag_small};
        return header + 1;
    }
    const bool large = size >= own_mapping - 2 * sizeof(block_header);
    const uint64_t extra = sizeof(block_header) + (large ? page : 0);
    if (size > PTRDIFF_MAX - extra)
        return nullptr;
    void* allocation = malloc(size + extra);
    if (allocation == nullptr)
        return nullptr;
    auto start = reinterpret_cast<uintptr_t>(allocation);
    if (large)
        start = (start + page - 1) / page * page;
    void* block = reinterpret_cast<block_header*>(start) + 1;
    if (__builtin_expect(begins_page(block), 0) && !add_paged(block, allocation)) {
        free(allocation);
        return nullptr;
    }
    *header_of(block) = {size, tag_live};
    return block;
}

} // namespace

thread_local long t_sysmem_failures;

// The worker of sysmem_newptr.
extern "C" void* sysmem_newptr_imp(uint64_t size) {
    if (size == 0)
        return nullptr;
    void* block = allocate(size);
    if (block == nullptr) {
        ++t_sysmem_failures;
        cpost("sysmem_newptr: unable to allocate block of size %lu!\n", size);
    }
    return block;
}

long sysmem_failures() {
    return t_sysmem_failures;
}

void* sysmem_newptr(uint64_t size) {
    return sysmem_newptr_imp(size);
}

void* sysmem_newptrclear(uint64_t size) {
    void* block = sysmem_newptr_imp(size);
    if (block != nullptr)
        memset(block, 0, size);
    return block;
}

uint64_t sysmem_ptrsize(const void* block) {
    return block == nullptr ? 0 : header_of(block)->size;
}

void* sysmem_resizeptr(void* block, uint64_t size) {
    void* replacement = sysmem_newptr_imp(size);
    if (replacement != nullptr && block != nullptr)
        memcpy(replacement, block, std::min(size, sysmem_ptrsize(block)));
    sysmem_freeptr(block);
    return replacement;
}

void* sysmem_resizeptrclear(void* block, uint64_t size) {
    const uint64_t before = sysmem_ptrsize(block);
    void* replacement = sysmem_resizeptr(block, size);
    if (replacement != nullptr && size > before)
        memset(static_cast<char*>(replacement) + before, 0, size - before);
    return replacement;
}

void sysmem_freeptr(void* block) {
    if (block == nullptr)
        return;
    if (__builtin_expect(begins_page(block), 0)) {
        if (void* allocation = take_paged(block)) {
            mark_freed(block);
            free(allocation);
            return;
        }
    } else {
        block_header* header = header_of(block);
        const uint64_t tag = mark_freed(block);
        if (tag == tag_small)
            return smallblocks_give(header, small_size(header->size));
        if (tag == tag_live)
            return free(header);
    }
    cpost("sysmem_freeptr: trying to free bad ptr %p\n", block);
}

void sysmem_copyptr(const void* source, void* destination, uint64_t count) {
    if (count != 0)
        memmove(destination, source, count);
}

static long s_mempagealign;

void sysmem_setmempagealign(long flag) {
    s_mempagealign = flag;
}

void* getbytes(long size) {
    return size <= 0 ? nullptr : sysmem_newptr(size);
}

void freebytes(void* block, long) {
    sysmem_freeptr(block);
}

void freeraw(void* x, zubclass* c) {
    if (c != nullptr && c->free_function != nullptr)
        c->free_function(x);
    sysmem_freeptr(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
