#include "kernel/checks.h"
#include "kernel/containers/wordlock.h"

#include <gtest/gtest.h>

#include <mutex>
#include <shared_mutex>
#include <thread>

// Whether the check sees the lock, here and on another thread, while this one holds it.
template <class Lock> static void expect_seen(Lock& lock, bool others_count) {
    EXPECT_FALSE(lock_isheld(lock));
    lock.lock();
    EXPECT_TRUE(lock_isheld(lock));
    bool elsewhere;
    std::thread([&] { elsewhere = lock_isheld(lock); }).join();
    EXPECT_EQ(elsewhere, others_count);
    lock.unlock();
    EXPECT_FALSE(lock_isheld(lock));
}

TEST(Checks, SeeWhoHoldsALock) {
    std::mutex plain;
    std::recursive_mutex recursive;
    std::shared_mutex shared;
    wordlock word;
    recursive_wordlock recursiveword;
    systhread_mutex* system = nullptr;
    ASSERT_EQ(systhread_mutex_new(&system, SYSTHREAD_MUTEX_NORMAL), 0);
    expect_seen(plain, false);
    expect_seen(recursive, false);
    expect_seen(*system, false);
    expect_seen(recursiveword, false);
    expect_seen(shared, true);
    expect_seen(word, true);
    systhread_mutex_free(system);

    shared.lock_shared();
    EXPECT_TRUE(lock_isheld(shared));
    shared.unlock_shared();
    EXPECT_FALSE(lock_isheld(shared));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
