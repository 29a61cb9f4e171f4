// Appending to lists and walking through them, with and without their lock.
#include "bench/support/yardstick.h"
#include "kernel/containers/linklist.h"
#include "zub/object.h"

#include <list>
#include <mutex>

namespace {

// Times a _linklist against a std::list under a like load; the YARDSTICK lines at the end pair
// them up. The template argument readonly picks the kind of _linklist, with no_mutex or std::mutex
// as its match on the other side. Appending builds and frees the list inside the timed loop, while
// walking and reading by position fill it beforehand and time only the passes over its 100 items.
constexpr long length = 100; // as many boxes as a patcher has

// Has the two calls that std::lock_guard and walk_std_list need, so the same templates also run
// without locking.
struct no_mutex {
    void lock() {}
    void unlock() {}
};

template <bool readonly> void append_to_linklist(benchmark::State& state) {
    for (auto _ : state) {
        _linklist* const list = linklist_new_readonly(readonly);
        // The items are the list's own address, so it must hold them as plain data: freeing them
        // as objects along with the list would free it a second time.
        linklist_flags(list, KFLAG_DATA);
        for (long i = 0; i < length; ++i)
            linklist_append(list, list);
        object_free(list);
    }
}
template <class Mutex> void append_to_std_list(benchmark::State& state) {
    for (auto _ : state) {
        std::list<void*> list;
        Mutex mutex;
        for (long i = 0; i < length; ++i) {
            std::lock_guard hold(mutex);
            list.push_back(&list);
        }
        benchmark::DoNotOptimize(list);
    }
}

__attribute__((noinline)) long visit(void* thing, long* sum) {
    *sum += (long)thing;
    return 0;
}

template <bool readonly> void walk_linklist(benchmark::State& state) {
    _linklist* const list = linklist_new_readonly(readonly);
    linklist_flags(list, KFLAG_DATA);
    for (long i = 0; i < length; ++i)
        linklist_append(list, (void*)(i + 1));
    // Grows by 1 + 2 + ... + 100 = 5050 with each pass.
    long sum = 0;
    for (auto _ : state)
        linklist_funall(list, (method)visit, &sum);
    benchmark::DoNotOptimize(sum);
    object_free(list);
}
// The lock is released around each call, as a list does it.
template <class Mutex> void walk_std_list(benchmark::State& state) {
    std::list<void*> list;
    Mutex mutex;
    for (long i = 0; i < length; ++i)
        list.push_back((void*)(i + 1));
    long sum = 0;
    // Volatile, so the pointer is read anew for each call and the compiler can't settle on visit
    // beforehand.
    long (*volatile function)(void*, long*) = visit;
    for (auto _ : state) {
        mutex.lock();
        for (void* thing : list) {
            mutex.unlock();
            function(thing, &sum);
            mutex.lock();
        }
        // Releases the lock taken after the last item, or before the loop if the list is empty:
        // 100 items make 101 locks and 101 unlocks a pass.
        mutex.unlock();
    }
    benchmark::DoNotOptimize(sum);
}

void read_by_position(benchmark::State& state) {
    _linklist* const list = linklist_new();
    linklist_flags(list, KFLAG_DATA);
    for (long i = 0; i < length; ++i)
        linklist_append(list, (void*)(i + 1));
    for (auto _ : state)
        for (long i = 0; i < length; ++i)
            benchmark::DoNotOptimize(linklist_getindex(list, i));
    object_free(list);
}

} // namespace

YARDSTICK("linklist_getindex, every position", read_by_position, "std::list, mutex",
          walk_std_list<std::mutex>, 2.0);
YARDSTICK("linklist_append", append_to_linklist<true>, "std::list", append_to_std_list<no_mutex>,
          1.0);
YARDSTICK("locked linklist_append", append_to_linklist<false>, "std::list, mutex",
          append_to_std_list<std::mutex>, 1.0);
YARDSTICK("linklist_funall", walk_linklist<true>, "std::list", walk_std_list<no_mutex>, 1.0);
YARDSTICK("locked linklist_funall", walk_linklist<false>, "std::list, mutex",
          walk_std_list<std::mutex>, 1.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
