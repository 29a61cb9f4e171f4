/*
 * Puts the threading layer to the test against the real system: threads first, then sleeping,
 * conditions, mutexes, critical regions and read-write locks. Most checks on threads run in a
 * closure that on_new_thread carries to a fresh thread and waits for, so the main thread keeps its
 * own name and priority. The tests of locks let several std::thread workers change plain
 * variables, whose final values come out right only if the locks keep the workers apart. Waits are
 * measured as lower bounds, because a busy machine may add delay but must not take any away.
 */
#include "kernel/checks.h"
#include "tests/support/kept.h"
#include "tests/support/nothreads.h"
#include "zub/systhread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <functional>
#include <future>
#include <limits>
#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <thread>
#include <unistd.h>
#include <utility>
#include <vector>

namespace {

// The steady clock doesn't follow changes of the wall clock, so a correction of the date can't
// spoil a measurement.
double milliseconds(const std::function<void()>& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start)
        .count();
}

// Calls `work` on a thread made by the system, and waits for it.
void on_new_thread(std::function<void()> work, long priority = 0) {
    systhread* thread = nullptr;
    // The thread gets the address of `work`, which lives in this call. The join below keeps it
    // alive until the thread is done with it.
    ASSERT_EQ(systhread_create(
                  (method) + [](void* arg) -> void* {
                      (*static_cast<std::function<void()>*>(arg))();
                      // Wider than the unsigned int that the join hands out: of 0x100000007 only
                      // the low 32 bits remain, which are 7.
                      return reinterpret_cast<void*>(0x1'0000'0007);
                  },
                  &work, 0, priority, 0, &thread),
              0);
    unsigned int result = 0;
    ASSERT_EQ(systhread_join(thread, &result), 0);
    EXPECT_EQ(result, 7u);
}

} // namespace

TEST(Threads, KnowTheirRoles) {
    systhread_init();
    EXPECT_TRUE(systhread_ismainthread());
    systhread_timerstacksetup();
    EXPECT_FALSE(systhread_istimerthread()); // never the main thread
    on_new_thread([] {
        EXPECT_FALSE(systhread_ismainthread());
        // Marks are counted: two begins and one end leave the mark in place, and only the second
        // end takes it away.
        systhread_markasaudiothread_begin();
        systhread_markasaudiothread_begin();
        systhread_markasaudiothread_end();
        EXPECT_TRUE(systhread_isaudiothread());
        systhread_markasaudiothread_end();
        EXPECT_FALSE(systhread_isaudiothread());
    });
}

TEST(Threads, TakeDenormalsAsZero) {
    on_new_thread([] {
        // Volatile keeps the compiler from working out the quotient itself, with its own rules.
        // This is the smallest normal number, so half of it would be a denormal, and the thread
        // must turn that result into zero.
        volatile double tiny = std::numeric_limits<double>::min();
        EXPECT_EQ(tiny / 2, 0.0);
        volatile double denormal = std::numeric_limits<double>::denorm_min();
        // Here the operand is the denormal. The product would be about 4.9e-24, a normal number,
        // so a zero shows that denormals are also read as zero and not just dropped from results.
        EXPECT_EQ(denormal * 1e300, 0.0);
    });
}

TEST(Threads, RememberTheirPriority) {
    on_new_thread(
        [] {
            EXPECT_EQ(systhread_getpriority(systhread_self()), -10);
            // There is no check for root here, unlike below: the call must succeed and the value
            // must be told back even where the system wouldn't let the thread go ahead of others.
            for (int priority : {-30, 0, 30}) {
                EXPECT_EQ(systhread_setpriority(systhread_self(), priority), 0);
                EXPECT_EQ(systhread_getpriority(systhread_self()), priority);
            }
        },
        -10);
}

TEST(Threads, TakeAPriorityThatIsSetBeforeTheyBegin) {
    struct {
        std::promise<void> set;
        int nice = 0;
    } shared;
    systhread* thread = nullptr;
    ASSERT_EQ(systhread_create(
                  (method) + [](decltype(shared)* s) -> void* {
                      // The thread stands still until the promise is kept, so its priority is
                      // changed from outside after it was made and before it goes on.
                      s->set.get_future().wait();
                      s->nice = getpriority(PRIO_PROCESS, 0); // of this thread
                      return nullptr;
                  },
                  &shared, 0, 0, 0, &thread),
              0);
    EXPECT_EQ(systhread_setpriority(thread, -30), 0);
    shared.set.set_value();
    // The join must come before the check: it makes the thread's write to `nice` visible here and
    // keeps `shared` alive until then.
    systhread_join(thread, nullptr);
    EXPECT_EQ(shared.nice, 19);
}

// So that work of low priority leaves the others their time.
TEST(Threads, GoBehindOthersAsFarAsTheirPrioritySays) {
    // Priorities run from -30 to 30, nice values the other way from 19 to -20, so each side has
    // its own scale. 15 gives 15 * 20 / 30 = 10 steps ahead; -15 gives 15 * 19 / 30 = 9.5, cut to
    // 9.
    const std::pair<int, int> cases[] = {{-30, 19}, {-15, 9}, {0, 0}, {15, -10}, {30, -20}};
    for (const auto& [priority, nice] : cases) {
        if (priority > 0 && geteuid() != 0)
            continue; // only root comes before others
        // Each case needs a thread of its own: without privileges a thread that has gone back to
        // nice 19 usually can't return to 9 or 0.
        on_new_thread([&] {
            EXPECT_EQ(systhread_setpriority(systhread_self(), priority), 0);
            EXPECT_EQ(getpriority(PRIO_PROCESS, 0), nice) << priority; // of this thread
        });
    }
}

// Real-time threads have as many priorities as the system does.
TEST(Threads, GoBeforeOthersInTheOrderOfTheirPriorities) {
    // The 60 steps from -30 to 30 are spread over the 98 from 1 to 99. 15 lies at 1 + 45 * 98 / 60
    // = 74.5 and becomes 74. On the way back 74 lies at 73 * 60 / 98 - 30 = 14.7, so 14 is told
    // and not 15.
    struct {
        int given, native;
        long told;
    } const cases[] = {{-30, 1, -30}, {-15, 25, -15}, {0, 50, 0}, {15, 74, 14}, {30, 99, 30}};
    on_new_thread([&] {
        sched_param param{99};
        if (pthread_setschedparam(pthread_self(), SCHED_FIFO, &param))
            return; // the system lets nobody
        for (const auto& c : cases) {
            // The thread must stay real-time through this call: under the ordinary policy the
            // system would show priority 0 and not the native one.
            EXPECT_EQ(systhread_setpriority(systhread_self(), c.given), 0);
            sched_getparam(0, &param);
            EXPECT_EQ(param.sched_priority, c.native) << c.given;
            EXPECT_EQ(systhread_getpriority(systhread_self()), c.told);
        }
    });
}

// The system shows 15 bytes: no half characters among them.
TEST(Threads, HaveNamesThatOthersCanRead) {
    // Lengths count in bytes, and ü takes two in UTF-8. "fourteen letteü" has 16 bytes, and a cut
    // after 15 would split the ü, so all of it goes and 14 remain. "thirteen letü" has 14 and
    // stays whole.
    const std::pair<const char*, const char*> cases[] = {
        {"", ""},
        {"zub files", "zub files"},
        {"fifteen letters", "fifteen letters"},
        {"sixteen letters!", "sixteen letters"},
        {"a name with far more letters", "a name with far"},
        {"fourteen letteü", "fourteen lette"},
        {"thirteen letü", "thirteen letü"},
    };
    on_new_thread([&] {
        for (const auto& [given, shown] : cases) {
            EXPECT_EQ(systhread_set_name(given), 0);
            char name[16] = "";
            pthread_getname_np(pthread_self(), name, sizeof name);
            EXPECT_STREQ(name, shown);
        }
    });
}

TEST(Threads, AreRefusedWhenThereAreTooMany) {
    // Creating a thread is expected to fail for as long as this object is in scope.
    const NoThreads refused;
    systhread* thread = nullptr;
    const auto nothing = [](void*) -> void* { return nullptr; };
    // A lambda without captures turns into a plain function pointer first; only that can be cast
    // to `method`.
    EXPECT_NE(systhread_create((method)(void* (*)(void*))nothing, nullptr, 0, 0, 0, &thread), 0);
    EXPECT_EQ(thread, nullptr);
    EXPECT_EQ(systhread_join(nullptr, nullptr), -1);
    // Fails once more, now to see that a refused thread leaves nothing behind.
    EXPECT_FALSE(keeps_something(
        [&] { systhread_create((method)(void* (*)(void*))nothing, nullptr, 0, 0, 0, &thread); }));
}

TEST(Threads, HaveAStackLimitInsideTheirStack) {
    const auto check = [] {
        // The stack grows downwards, so the limit lies below the current frame, and the limit plus
        // the size above it.
        const auto* here = static_cast<char*>(__builtin_frame_address(0));
        const auto* limit = static_cast<char*>(systhread_getstackbase());
        EXPECT_LT(limit, here);
        EXPECT_GT(limit + systhread_getstacksize(), here);
        [[maybe_unused]] const char read = *const_cast<const volatile char*>(limit); // no fault
    };
    // Both kinds of stack are checked, as the main thread gets its own from the system in another
    // way than later threads do.
    check();
    on_new_thread(check);
}

TEST(Threads, RefuseAKeyWithADestructor) {
    // Any value that a new key is unlikely to have, to show that a refusal leaves the variable as
    // it was.
    systhread_key key = 77;
    EXPECT_EQ(systhread_key_create(&key, [](void*) {}), -1);
    EXPECT_EQ(key, 77u);
    EXPECT_EQ(systhread_key_create(nullptr, nullptr), -1);
}

TEST(Threads, SleepAtLeastAsLongAsAsked) {
    EXPECT_GE(milliseconds([] { systhread_sleep(3); }), 3);
    // Negative times are microseconds: -250 means a quarter of a millisecond.
    EXPECT_GE(milliseconds([] { systhread_sleep(-250); }), 0.25);
    // Signals wake nobody up for good.
    struct sigaction act {
    }, before;
    // Static, because a signal handler can't capture anything.
    static std::atomic<int> signals;
    signals = 0;
    act.sa_handler = [](int) { ++signals; };
    sigaction(SIGUSR1, &act, &before);
    std::atomic<bool> over = false;
    std::thread sleeper([&] {
        // Each round must last its full 60 ms though signals break into it. The loop ends once two
        // have come, or after 100 rounds, about 6 seconds.
        for (int i = 0; i < 100 && signals < 2; ++i) // a busy machine may send them late
            EXPECT_GE(milliseconds([] { systhread_sleep(60); }), 60);
        over = true;
    });
    // The thread isn't joined before this loop ends, so its handle stays valid even if it has just
    // finished.
    for (; !over; usleep(1000))
        pthread_kill(sleeper.native_handle(), SIGUSR1);
    sleeper.join();
    // Put back only after the sleeper has ended: by default SIGUSR1 ends the whole process.
    sigaction(SIGUSR1, &before, nullptr);
    EXPECT_GT(signals, 1);
}

TEST(Conditions, WaitForTheirTime) {
    systhread_mutex* mutex = nullptr;
    systhread_cond* cond = nullptr;
    // Makes the mutex and locks it in one step. A wait needs it locked, and gives it back locked
    // after the timeout too, hence the single unlock at the end.
    ASSERT_EQ(systhread_mutex_newlock(&mutex, SYSTHREAD_MUTEX_NORMAL), 0);
    ASSERT_EQ(systhread_cond_new(&cond, 0), 0);
    EXPECT_GE(
        milliseconds([&] { EXPECT_EQ(systhread_cond_timedwait(cond, mutex, 0.0055), ETIMEDOUT); }),
        5.5);
    // Times are in seconds; this one has a whole second as well as a fraction.
    EXPECT_GE(
        milliseconds([&] { EXPECT_EQ(systhread_cond_timedwait(cond, mutex, 1.02), ETIMEDOUT); }),
        1020);
    // No time, a negative one and one that is no number must all time out instead of waiting for
    // ever.
    for (const double none : {-1.0, 0.0, std::numeric_limits<double>::quiet_NaN()})
        EXPECT_EQ(systhread_cond_timedwait(cond, mutex, none), ETIMEDOUT);
    systhread_mutex_unlock(mutex);
    systhread_cond_free(cond);
    systhread_mutex_free(mutex);
}

TEST(Mutexes, AreMadeOnceByManyThreads) {
    for (int round = 0; round < 100; ++round) {
        // All four threads start from this null pointer, and whoever comes first makes the mutex.
        // If two made one each, they would lock different ones and `count`, a plain long, could
        // lose a step. The race is short, hence the 100 rounds.
        systhread_mutex* mutex = nullptr;
        long count = 0;
        std::vector<std::thread> threads;
        for (int i = 0; i < 4; ++i)
            threads.emplace_back([&] {
                systhread_mutex_newlock(&mutex, 0);
                ++count;
                systhread_mutex_unlock(mutex);
            });
        for (auto& each : threads)
            each.join();
        EXPECT_EQ(count, 4);
        systhread_mutex_free(mutex);
    }
}

TEST(CriticalRegions, ShareTheGlobalOneUnderBothNames) {
    // Null and -1 both stand for the global region. It is entered once under each name and left
    // once, so it must still be held.
    auto* const other_name = reinterpret_cast<critical_region*>(-1);
    critical_enter(nullptr);
    critical_enter(other_name);
    // Has to ask from another thread, because the one that holds the region can enter it again. If
    // the attempt succeeds, the region is left at once, before that thread ends.
    const auto busy = [&] {
        long result = 0;
        std::thread([&] {
            result = critical_tryenter(other_name);
            if (result == 0)
                critical_exit(other_name);
        }).join();
        return result != 0;
    };
    critical_exit(nullptr);
    EXPECT_TRUE(busy());
    g_checks = false;
    // A thread that doesn't hold the region can't leave it: the call fails, and the region stays
    // held until its owner leaves. `get` waits for the result before the checks are switched on
    // again.
    EXPECT_NE(std::async(std::launch::async, [] { return critical_exit(nullptr); }).get(), 0);
    g_checks = true;
    critical_exit(nullptr);
    EXPECT_FALSE(busy());
}

TEST(CriticalRegions, StayWhenTheyAreNobodysToFree) {
    // Neither name of the global region may be freed, so entering it afterwards must still work.
    // critical_new has to put up with having nowhere to store its result.
    critical_free(nullptr);
    critical_free(reinterpret_cast<critical_region*>(-1));
    critical_new(nullptr);
    critical_enter(nullptr);
    critical_exit(nullptr);
}

TEST(CriticalRegions, LetOneThreadInAtATime) {
    critical_region* region = nullptr;
    critical_new(&region);
    // A plain long on purpose: if two threads were inside together, additions would get lost and
    // the sum would fall short of 8 * 20000.
    long count = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&] {
            for (int turn = 0; turn < 20000; ++turn) {
                critical_enter(region);
                critical_enter(region);
                ++count;
                critical_exit(region);
                critical_exit(region);
            }
        });
    for (auto& each : threads)
        each.join();
    EXPECT_EQ(count, 160000);
    critical_free(region);
}

TEST(ReadWriteLocks, KeepWritersApartFromAllOthers) {
    for (long kind : {SYSTHREAD_RWLOCK_POSIX, SYSTHREAD_RWLOCK_LITE}) {
        SCOPED_TRACE(kind);
        systhread_rwlock* lock = nullptr;
        ASSERT_EQ(systhread_rwlock_new(&lock, kind), 0);
        long a = 0, b = 0, written = 0;
        std::atomic<long> torn = 0;
        std::vector<std::thread> threads;
        for (int i = 0; i < 8; ++i)
            threads.emplace_back([&, i] {
                for (int turn = 0; turn < 3000; ++turn) {
                    // Every fourth turn writes, shifted by the thread's number so that the writers
                    // don't move in step. Any 3000 turns in a row hold 750 multiples of 4, so 8
                    // threads write 6000 times.
                    if ((turn + i) % 4 == 0) {
                        systhread_rwlock_wrlock(lock);
                        a = ++written;
                        b = a;
                        systhread_rwlock_wrunlock(lock);
                    } else {
                        systhread_rwlock_rdlock(lock);
                        // A writer sets `a` and then `b`, so they differ only for a reader that
                        // got in between the two.
                        torn += a != b;
                        systhread_rwlock_rdunlock(lock);
                    }
                }
            });
        for (auto& each : threads)
            each.join();
        EXPECT_EQ(torn, 0);
        EXPECT_EQ(written, 8 * 750);
        systhread_rwlock_free(lock);
    }
}

TEST(ReadWriteLocks, GiveUpWhenTheSpinTimeIsOver) {
    systhread_rwlock* lock = nullptr;
    ASSERT_EQ(systhread_rwlock_new(&lock, SYSTHREAD_RWLOCK_LITE), 0);
    EXPECT_EQ(systhread_rwlock_setspintime(lock, 10), 0);
    // Tries the operation on another thread, since this one holds the lock. It must be one that
    // fails: a lock taken there would stay taken after the thread has ended.
    const auto elsewhere = [&](long (*operation)(systhread_rwlock*)) {
        long result = 0;
        std::thread([&] { result = operation(lock); }).join();
        return result;
    };

    systhread_rwlock_wrlock(lock);
    // The spin time is in milliseconds. The try variants below give up at once, without a measured
    // wait.
    EXPECT_GE(milliseconds([&] { EXPECT_EQ(elsewhere(systhread_rwlock_rdlock), -1); }), 10);
    EXPECT_EQ(elsewhere(systhread_rwlock_tryrdlock), -1);
    EXPECT_EQ(elsewhere(systhread_rwlock_trywrlock), -1);
    systhread_rwlock_wrunlock(lock);

    // None of the failures may have left a mark.
    systhread_rwlock_rdlock(lock);
    EXPECT_GE(milliseconds([&] { EXPECT_EQ(elsewhere(systhread_rwlock_wrlock), -1); }), 10);
    // A second reader gets in only if the writer that gave up no longer counts as waiting.
    EXPECT_EQ(systhread_rwlock_tryrdlock(lock), 0);
    systhread_rwlock_rdunlock(lock);
    systhread_rwlock_rdunlock(lock);
    // Succeeds only when no reader is counted any more, neither the two that left nor those that
    // failed above.
    EXPECT_EQ(systhread_rwlock_trywrlock(lock), 0);
    systhread_rwlock_wrunlock(lock);
    systhread_rwlock_free(lock);
}

TEST(ReadWriteLocks, RefuseWhatTheyCannotDo) {
    systhread_rwlock* lock = nullptr;
    // 2 is neither of the two kinds. The next call uses the same variable again.
    EXPECT_EQ(systhread_rwlock_new(&lock, 2), -1);
    ASSERT_EQ(systhread_rwlock_new(&lock, SYSTHREAD_RWLOCK_POSIX), 0);
    // Only the LITE kind takes a spin time.
    EXPECT_EQ(systhread_rwlock_setspintime(lock, 1), -1);
    systhread_rwlock_free(lock);
    EXPECT_EQ(systhread_rwlock_rdlock(nullptr), -1);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
