/*
 * Tests the locks with real threads. First four threads fight over two locks and count their
 * turns, so that a lost wakeup hangs the test and two holders at once can lose a count. Then a
 * list of each lock type is held for reading or writing while a second thread tries to get in, to
 * see whether it has to wait.
 */
#include "kernel/containers/linklist.h"
#include "kernel/containers/wordlock.h"
#include "tests/support/blockedthread.h"
#include "tests/support/start_kernel.h"
#include "zub/object.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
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
                // Threads 0 and 2 begin with the first lock, 1 and 3 with the second, and each
                // changes over every turn.
                auto& [lock, turns] = shared[(turn + t) % 2];
                std::lock_guard hold(lock);
                // Read before the pause and written back after it, so a second holder in between
                // would have its turn overwritten.
                const long before = turns;
                if (turn % 50 == 0)
                    std::this_thread::sleep_for(std::chrono::microseconds(turn % 200));
                // The fence emits no instruction but keeps the compiler from removing the empty
                // loop.
                for (int i = turn % 1000; i > 0; --i)
                    std::atomic_signal_fence(std::memory_order_seq_cst);
                turns = before + 1;
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(shared[0].turns + shared[1].turns, 4 * 3000);
}

// Lists are made with one of these, with a lock that readers share, or without any.
TEST(WordLock, GuardsListsAsTheyWereMade) {
    ASSERT_TRUE(start_kernel());
    for (const long type : {0, 1, 2}) {
        SCOPED_TRACE(type);
        _linklist* const list = linklist_new_locktype(type);
        // The items are plain numbers, which must not be freed as objects along with the list.
        linklist_flags(list, KFLAG_DATA);
        std::atomic<bool> done;
        // Expects the list to be locked already and unlocks it itself. Work that needn't wait is
        // joined before the unlock, which proves that it finished while the lock was held.
        const auto meanwhile = [&](bool waits, const std::function<void()>& work,
                                   void (*unlock)(_linklist*)) {
            done = false;
            BlockedThread other([&] {
                work();
                done = true;
            });
            if (!waits)
                other.join();
            EXPECT_EQ(done, !waits);
            unlock(list);
            if (waits)
                other.join();
            EXPECT_TRUE(done);
        };
        const auto append = [list] { linklist_append(list, (void*)5); };
        const auto read = [list] {
            linklist_lock_read(list);
            linklist_unlock_read(list);
        };
        linklist_lock_write(list);
        meanwhile(type != 2, append, linklist_unlock_write);
        linklist_lock_write(list);
        meanwhile(type != 2, read, linklist_unlock_write);
        linklist_lock_read(list);
        meanwhile(type != 2, append, linklist_unlock_read);
        linklist_lock_read(list);
        // Only type 0 keeps a second reader out: type 1 lets readers share, and type 2 has no
        // lock.
        meanwhile(type == 0, read, linklist_unlock_read);
        EXPECT_EQ(linklist_getsize(list), 2);
        object_free(list);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
