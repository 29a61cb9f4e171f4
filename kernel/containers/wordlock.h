// Locks that live inside the container they guard: nothing to allocate, one exchange to take.
//
// Any thread. They work in zeroed memory and need no clean-up. The system's own mutexes are for
// everything that is not made by the thousand.
#pragma once

#include <atomic>
#include <cstdint>

class wordlock {
public:
    void lock() {
        uint32_t expected = free_;
        if (!state.compare_exchange_strong(expected, held, std::memory_order_acquire,
                                           std::memory_order_relaxed))
            wait();
    }
    void unlock() {
        if (state.exchange(free_, std::memory_order_release) == awaited)
            wake();
    }

private:
    enum : uint32_t { free_, held, awaited };
    void wait();
    void wake();
    std::atomic<uint32_t> state{free_};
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

private:
    static uintptr_t this_thread() { return (uintptr_t)__builtin_thread_pointer(); }
    wordlock inner;
    uint32_t depth = 0; // belongs to the owner
    std::atomic<uintptr_t> owner{0};
};
