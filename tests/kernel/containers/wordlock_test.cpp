#include "kernel/containers/wordlock.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <thread>
#include <vector>

// Holders that stay longer than others care to spin, and leave just as these go to sleep.
TEST(WordLock, WakesWhoeverFellAsleep) {
    struct {
        wordlock lock;
        long turns = 0;
    } shared[2];
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&shared, t] {
            for (int turn = 0; turn < 3000; ++turn) {
                auto& [lock, turns] = shared[(turn + t) % 2];
                std::lock_guard hold(lock);
                const long before = turns;
                if (turn % 50 == 0)
                    std::this_thread::sleep_for(std::chrono::microseconds(turn % 200));
                for (int i = turn % 1000; i > 0; --i)
                    std::atomic_signal_fence(std::memory_order_seq_cst);
                turns = before + 1;
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(shared[0].turns + shared[1].turns, 4 * 3000);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
