#include "kernel/containers/wordlock.h"

#include "kernel/containers/threadfence.h"

#include <ctime>
#include <linux/futex.h>
#include <linux/membarrier.h>
#include <sys/syscall.h>
#include <unistd.h>

std::atomic<uint32_t> wordlock::sleepers[64];

bool fence_all_threads() {
    static const bool possible =
        syscall(SYS_membarrier, MEMBARRIER_CMD_REGISTER_PRIVATE_EXPEDITED, 0, 0) == 0;
    return possible && syscall(SYS_membarrier, MEMBARRIER_CMD_PRIVATE_EXPEDITED, 0, 0) == 0;
}

void wordlock::wait() {
    // Sections are short: mostly the holder is gone before the system could put us to sleep.
    for (int turn = 0; turn < 100; ++turn) {
        if (state.load(std::memory_order_relaxed) == free_ && try_lock())
            return;
        __builtin_ia32_pause();
    }
    sleepers_here().fetch_add(1);
    // From here on, a holder that didn't see us has made its unlocking visible. Otherwise look
    // again from time to time.
    constexpr timespec while_ = {0, 1000000};
    const timespec* const longest = fence_all_threads() ? nullptr : &while_;
    while (!try_lock())
        syscall(SYS_futex, &state, FUTEX_WAIT_PRIVATE, held, longest, nullptr, 0);
    sleepers_here().fetch_sub(1);
}

void wordlock::wake() {
    syscall(SYS_futex, &state, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
