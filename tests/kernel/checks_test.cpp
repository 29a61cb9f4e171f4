/*
 * Checks the checks: that lock_isheld sees who holds each kind of lock, and that breaking a rule
 * of locks, regions, threads or argument types stops the process with a message that names it. The
 * deaths happen in child processes, so the test itself goes on with its locks and flags unchanged.
 * g_checks turns the checks on and off and is shared by the whole process.
 */
#include "kernel/checks.h"
#include "kernel/containers/wordlock.h"
#include "tests/support/start_kernel.h"
#include "zub/class.h"

#include <gtest/gtest.h>

#include <csignal>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <thread>
#include <unistd.h>

// Whether the check sees the lock, here and on another thread, while this one holds it.
template <class Lock> static void expect_seen(Lock& lock, bool others_count) {
    EXPECT_FALSE(lock_isheld(lock));
    lock.lock();
    EXPECT_TRUE(lock_isheld(lock));
    bool elsewhere;
    // Joining before the unlock makes sure that the lock is held while the other thread asks.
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
    // The first four know their owner, so another thread is told no. The shared mutex and the
    // wordlock only tell that somebody holds them, so there the answer is yes.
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

// Tests find whoever does this: in what users run, the results are error codes.
TEST(ChecksDeathTest, StopWhoeverBreaksTheRules) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    systhread_mutex* mutex = nullptr;
    ASSERT_EQ(systhread_mutex_new(&mutex, SYSTHREAD_MUTEX_NORMAL), 0);
    EXPECT_DEATH(systhread_mutex_unlock(mutex), "not permitted");
    // Both calls run in the child, so the mutex is still unlocked here and can be freed below.
    EXPECT_DEATH((systhread_mutex_lock(mutex), systhread_mutex_lock(mutex)), "deadlock");
    EXPECT_DEATH(critical_exit(nullptr), "not permitted");
    systhread_mutex_free(mutex);

    zubclass* const c = class_new("open-ended", nullptr, nullptr, sizeof(object), nullptr, 0);
    // The plus turns the lambda into a plain function pointer, which the cast to method needs.
    const auto function = (method) + [] {};
    // ATYPE_CANT and ATYPE_GIMME have to stand alone: here one is followed by another type, and in
    // the next call one comes after another type.
    EXPECT_DEATH(class_addmethod(c, function, "x", ATYPE_CANT, 1, 0), "types.*\"x\"");
    EXPECT_DEATH(class_addmethod(c, function, "x", ATYPE_LONG, ATYPE_GIMME, 0), "types.*\"x\"");
    EXPECT_DEATH(class_new("y", nullptr, nullptr, sizeof(object), nullptr, ATYPE_CANT, 1),
                 "types.*\"y\"");
    class_free(c);
}

// Nobody knows yet which thread is the main one.
TEST(ChecksDeathTest, LetStartUpBe) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // The thread isn't the main one, yet the check has to let it pass, as start_kernel hasn't run.
    // _exit ends the child with 0 at once, so any other end is a failure.
    const auto start = [] {
        g_checks = true;
        std::thread([] { main_thread_only(); }).join();
        _exit(0);
    };
    EXPECT_EXIT(start(), testing::ExitedWithCode(0), "");
}

TEST(ChecksDeathTest, NameTheFunctionThatWasCalledWrongly) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    ASSERT_TRUE(start_kernel() && g_checks);
    std::mutex lock;
    const auto dies = testing::KilledBySignal(SIGABRT);
    // The expectation has to stay directly below, since __LINE__ + 1 counts on it.
    const std::string here = "checks_test.cpp:" + std::to_string(__LINE__ + 1) + ": ";
    EXPECT_EXIT(needs_lock(lock), dies, here + ".*TestBody.*: .*without the lock");
    EXPECT_EXIT(needs_region(nullptr), dies, "checks_test.*without the region");
    EXPECT_EXIT(std::thread([] { main_thread_only(); }).join(), dies,
                "checks_test.*another thread than the main");
    main_thread_only();
    lock.lock();
    needs_lock(lock);
    lock.unlock();
    critical_enter(nullptr);
    needs_region(nullptr);
    critical_exit(nullptr);

    // The same wrong calls have to pass now. The flag is global, so it is set back at the end.
    g_checks = false; // as in what users run
    needs_lock(lock);
    needs_region(nullptr);
    std::thread([] { main_thread_only(); }).join();
    g_checks = true;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
