#include "kernel/containers/wordlock.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

void wordlock::wait() {
    // Sections are short: mostly the holder is gone before the system could put us to sleep.
    for (int turn = 0; turn < 100; ++turn) {
        uint32_t expected = free_;
        if (state.load(std::memory_order_relaxed) == free_ &&
            state.compare_exchange_strong(expected, held, std::memory_order_acquire,
                                          std::memory_order_relaxed))
            return;
        __builtin_ia32_pause();
    }
    while (state.exchange(awaited, std::memory_order_acquire) != free_)
        syscall(SYS_futex, &state, FUTEX_WAIT_PRIVATE, awaited, nullptr, nullptr, 0);
}

void wordlock::wake() {
    syscall(SYS_futex, &state, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0);
}
