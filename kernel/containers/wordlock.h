// Locks that live inside the container they guard: nothing to allocate, one exchange to take,
// none to give back.
//
// Any thread. They work in zeroed memory and need no clean-up. The system's own mutexes are for
// everything that is not made by the thousand.
#pragma once

#include <atomic>
#include <cstdint>

class wordlock {
public:
    void lock() {
        if (!try_lock())
            wait();
    }
    // A plain store: a thread that goes to sleep sees to it that no unlocking escapes it. The lock
    // may be gone right after the store.
    void unlock() {
        const std::atomic<uint32_t>& sleeping = sleepers_here();
        state.store(free_, std::memory_order_release);
        std::atomic_signal_fence(std::memory_order_seq_cst);
        if (__builtin_expect(sleeping.load(std::memory_order_relaxed) != 0, 0))
            wake();
    }
    bool isheld() const { return state.load(std::memory_order_relaxed) == held; } // by any thread

private:
    enum : uint32_t { free_, held };
    bool try_lock() {
        uint32_t expected = free_;
        return state.compare_exchange_strong(expected, held, std::memory_order_acquire,
                                             std::memory_order_relaxed);
    }
    void wait();
    void wake();

    std::atomic<uint32_t> state{free_};
    // How many threads sleep, or are about to, on the locks that share a counter.
    static std::atomic<uint32_t> sleepers[64];
    std::atomic<uint32_t>& sleepers_here() const { return sleepers[(uintptr_t)this / 32 % 64]; }
};

// The thread that holds it may take it again.
class recursive_wordlock {
public:
    void lock() {
        const uintptr_t self = this_thread();
        if (owner.load(std::memory_order_relaxed) == self) {
            ++depth;
            return;
        }
        inner.lock();
        owner.store(self, std::memory_order_relaxed);
        depth = 1;
    }
    void unlock() {
        if (--depth == 0) {
            owner.store(0, std::memory_order_relaxed);
            inner.unlock();
        }
    }
    bool isheld() const { return owner.load(std::memory_order_relaxed) == this_thread(); }

private:
    static uintptr_t this_thread() { return (uintptr_t)__builtin_thread_pointer(); }
    wordlock inner;
    uint32_t depth = 0; // belongs to the owner
    std::atomic<uintptr_t> owner{0};
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
