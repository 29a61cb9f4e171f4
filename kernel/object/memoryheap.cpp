// Small blocks of memory in sizes of 16 bytes, kept for whoever needs one next.
#include "kernel/checks.h"
#include "kernel/object/sysmem.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/systhread.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <utility>

short g_zub_memislow = 0;

namespace {

systhread_mutex* s_pools; // guards the arenas and lists of all heaps, and the list of thread caches

bool s_tell_low; // memory ran short, and nobody was told yet

// Tells without the lock: whoever shows the line may need small blocks.
struct hold_pools {
    hold_pools() { systhread_mutex_newlock(&s_pools, SYSTHREAD_MUTEX_NORMAL); }
    ~hold_pools() {
        const bool tell = std::exchange(s_tell_low, false);
        systhread_mutex_unlock(s_pools);
        if (tell)
            post("setting g_zub_memislow");
    }
};

struct free_block {
    free_block* next;
};

constexpr long low_water = 1024;

} // namespace

struct memoryheap {
    char* current; // next free byte of the arena
    void* first;   // kept for as long as the heap
    char* end;
    char* lowwater;
    char* spare; // an arena made ahead of need, or null
    free_block** lists;
    long arenasize;
    long granularity;
    long classes;
    uint64_t classmask; // a rounded size with one of these bits is too large for the pool
    std::atomic<long> got;
    std::atomic<long> freed;
    long shift;
};

namespace {

char* first_aligned(void* block, long granularity) {
    return reinterpret_cast<char*>((reinterpret_cast<uintptr_t>(block) / granularity + 1) *
                                   granularity);
}

long rounded(const memoryheap* heap, long size) {
    return (size + heap->granularity - 1) & -heap->granularity;
}

bool pooled(const memoryheap* heap, uint64_t size) {
    return (size & heap->classmask) == 0;
}

void use_arena(memoryheap* heap, char* start) {
    heap->current = start;
    heap->end = start + heap->arenasize;
    heap->lowwater = heap->end - low_water;
}

void make_spare(memoryheap* heap) {
    needs_lock(*s_pools);
    if (heap->spare != nullptr)
        return;
    if (void* block = sysmem_newptr(heap->arenasize + heap->granularity))
        heap->spare = first_aligned(block, heap->granularity);
}

// With a rounded size.
void* take(memoryheap* heap, long size) {
    needs_lock(*s_pools);
    free_block*& list = heap->lists[size >> heap->shift];
    if (free_block* block = list) {
        list = block->next;
        return block;
    }
    make_spare(heap);
    if (heap->spare == nullptr && heap->current + size > heap->lowwater) {
        s_tell_low = g_zub_debug != 0;
        __atomic_store_n(&g_zub_memislow, 1, __ATOMIC_RELAXED);
    }
    if (heap->current + size > heap->end) {
        if (heap->spare == nullptr)
            return nullptr;
        use_arena(heap, heap->spare);
        heap->spare = nullptr;
        make_spare(heap);
    }
    void* block = heap->current;
    heap->current += size;
    return block;
}

void give(memoryheap* heap, void* block, long size) {
    needs_lock(*s_pools);
    free_block*& list = heap->lists[size >> heap->shift];
    list = new (block) free_block{list};
}

} // namespace

memoryheap* memoryheap_new(long arenasize, long granularity, long classes, long shift) {
    hold_pools hold;
    auto* heap = static_cast<memoryheap*>(sysmem_newptrclear(sizeof(memoryheap)));
    void* first = sysmem_newptr(arenasize + granularity);
    auto* lists = static_cast<free_block**>(sysmem_newptrclear(classes * sizeof(free_block*)));
    if (heap == nullptr || first == nullptr || lists == nullptr) {
        sysmem_freeptr(heap);
        sysmem_freeptr(first);
        sysmem_freeptr(lists);
        return nullptr;
    }
    heap->first = first;
    heap->lists = lists;
    heap->arenasize = arenasize;
    heap->granularity = granularity;
    heap->classes = classes;
    heap->classmask = 1 - granularity * classes;
    heap->shift = shift;
    use_arena(heap, first_aligned(first, granularity));
    return heap;
}

void memoryheap_poll(memoryheap* heap) {
    hold_pools hold;
    make_spare(heap);
}

void* memoryheap_getbytes(memoryheap* heap, long size) {
    if (size <= 0 || size > PTRDIFF_MAX - heap->granularity)
        return nullptr;
    size = rounded(heap, size);
    heap->got.fetch_add(size, std::memory_order_relaxed);
    if (!pooled(heap, size))
        return sysmem_newptr(size);
    hold_pools hold;
    return take(heap, size);
}

void memoryheap_freebytes(memoryheap* heap, void* block, long size) {
    if (block == nullptr || size <= 0)
        return;
    size = rounded(heap, size);
    heap->freed.fetch_add(size, std::memory_order_relaxed);
    if (!pooled(heap, size)) {
        sysmem_freeptr(block);
        return;
    }
    hold_pools hold;
    give(heap, block, size);
}

namespace {

constexpr long granularity = 16, shift = 4, classes = 512;
constexpr long largest = granularity * (classes - 1);

memoryheap* s_util_heap_zub_mem;
std::atomic<memoryheap*> s_util_heap_zub_16mem;

memoryheap* heap16() {
    memoryheap* heap = s_util_heap_zub_16mem.load(std::memory_order_acquire);
    if (heap != nullptr)
        return heap;
    memoryheap* made = memoryheap_new(0x8000, granularity, classes, shift);
    if (made == nullptr || s_util_heap_zub_16mem.compare_exchange_strong(heap, made))
        return made;
    sysmem_freeptr(made->first); // another thread was first
    sysmem_freeptr(made->lists);
    sysmem_freeptr(made);
    return heap;
}

// Free blocks that a thread keeps for itself, so that it seldom needs the lock.
struct block_cache {
    struct {
        free_block* first;
        long count;
    } lists[classes];
    // Bytes of this thread; only it writes them.
    std::atomic<long> got, freed;
    block_cache* next;
};

block_cache* s_caches;           // of all live threads
long s_ended_got, s_ended_freed; // sums of the threads that have ended, and what a reset took away

// How many blocks of a size move between a thread and the pool at once.
long batch(long size) {
    return std::clamp(2048 / size, 1L, 32L);
}

void add(std::atomic<long>& sum, long size) {
    sum.store(sum.load(std::memory_order_relaxed) + size, std::memory_order_relaxed);
}

__attribute__((tls_model("initial-exec"))) thread_local block_cache* t_cache = nullptr;
__attribute__((tls_model("initial-exec"))) thread_local bool t_ended = false;

struct return_blocks {
    ~return_blocks() {
        block_cache* cache = t_cache;
        t_cache = nullptr;
        t_ended = true; // what other destructors free from now on goes straight to the pool
        memoryheap* heap = heap16();
        {
            hold_pools hold;
            for (long i = 1; i < classes; ++i)
                while (free_block* block = cache->lists[i].first) {
                    cache->lists[i].first = block->next;
                    give(heap, block, i << shift);
                }
            s_ended_got += cache->got;
            s_ended_freed += cache->freed;
            block_cache** place = &s_caches;
            while (*place != cache)
                place = &(*place)->next;
            *place = cache->next;
        }
        free(cache);
    }
};

// Null when the thread can't have one: it ends, or memory ran out.
__attribute__((noinline)) block_cache* make_cache() {
    if (t_ended || heap16() == nullptr)
        return nullptr;
    auto* cache = static_cast<block_cache*>(calloc(1, sizeof(block_cache)));
    if (cache == nullptr)
        return nullptr;
    {
        hold_pools hold;
        cache->next = s_caches;
        s_caches = cache;
    }
    t_cache = cache;
    thread_local return_blocks at_exit;
    (void)at_exit;
    return cache;
}

__attribute__((noinline)) void* get_from_pool(long size) {
    block_cache* cache = t_cache != nullptr ? t_cache : make_cache();
    memoryheap* heap = heap16();
    if (heap == nullptr)
        return nullptr;
    if (cache == nullptr || size > largest)
        return memoryheap_getbytes(heap, size);
    add(cache->got, size);
    hold_pools hold;
    void* block = take(heap, size);
    auto& list = cache->lists[size >> shift];
    for (long i = 1; block != nullptr && i < batch(size); ++i) {
        // Never so many that an arena runs out for blocks that nobody has asked for.
        if (heap->lists[size >> shift] == nullptr && heap->current + size > heap->lowwater)
            break;
        list.first = new (take(heap, size)) free_block{list.first};
        ++list.count;
    }
    return block;
}

__attribute__((noinline)) void return_some(block_cache* cache, long size) {
    auto& list = cache->lists[size >> shift];
    // The ones used last stay: they are still in the processor's cache.
    free_block* keep = list.first;
    for (long i = 1; i < batch(size); ++i)
        keep = keep->next;
    free_block* returned = keep->next;
    keep->next = nullptr;
    list.count = batch(size);
    memoryheap* heap = heap16();
    hold_pools hold;
    while (returned != nullptr) {
        free_block* next = returned->next;
        give(heap, returned, size);
        returned = next;
    }
}

} // namespace

void* getbytes16(long size) {
    if (size <= 0)
        return nullptr;
    block_cache* cache = t_cache;
    if (__builtin_expect(cache != nullptr && size <= largest, 1)) {
        size = (size + granularity - 1) & -granularity;
        auto& list = cache->lists[size >> shift];
        if (free_block* block = list.first) {
            list.first = block->next;
            --list.count;
            add(cache->got, size);
            return block;
        }
    }
    if (size <= largest)
        size = (size + granularity - 1) & -granularity;
    return get_from_pool(size);
}

void freebytes16(void* block, long size) {
    if (block == nullptr || size <= 0)
        return;
    block_cache* cache = t_cache != nullptr ? t_cache : make_cache();
    if (cache == nullptr || size > largest) {
        if (memoryheap* heap = heap16())
            memoryheap_freebytes(heap, block, size);
        return;
    }
    size = (size + granularity - 1) & -granularity;
    auto& list = cache->lists[size >> shift];
    list.first = new (block) free_block{list.first};
    add(cache->freed, size);
    if (++list.count > 2 * batch(size))
        return_some(cache, size);
}

void utils_init(void) {
    if (s_util_heap_zub_mem == nullptr)
        s_util_heap_zub_mem = memoryheap_new(0x40000, 8, 2048, 3);
    heap16();
    gensym("willfree");
}

static void sum_heap16(long* got, long* freed) {
    hold_pools hold;
    *got = s_ended_got;
    *freed = s_ended_freed;
    for (const block_cache* cache = s_caches; cache != nullptr; cache = cache->next) {
        *got += cache->got;
        *freed += cache->freed;
    }
    if (const memoryheap* heap = s_util_heap_zub_16mem) {
        *got += heap->got;
        *freed += heap->freed;
    }
}

void utils_report(void) {
    const memoryheap* heap = s_util_heap_zub_mem;
    long got, freed;
    sum_heap16(&got, &freed);
    post("s_util_heap_zub_mem: gb %ld, fb %ld", heap == nullptr ? 0 : heap->got.load(),
         heap == nullptr ? 0 : heap->freed.load());
    post("s_util_heap_zub_16mem: gb %ld, fb %ld", got, freed);
}

void utils_resetcount(void) {
    if (memoryheap* heap = s_util_heap_zub_mem) {
        heap->got = 0;
        heap->freed = 0;
    }
    long got, freed;
    sum_heap16(&got, &freed);
    hold_pools hold;
    s_ended_got -= got;
    s_ended_freed -= freed;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
