/*
 * Runs small parallel tasks whose shares note down what happened to them, and checks which threads
 * served them, with which name, priority and policy, and how often. A record passed as the task's
 * data is filled by the shares and read after sysparallel_task_execute has returned. Two counters
 * in it can hold the shares back until enough have begun, so the count of those begun has to go
 * back to 0 before an execution that should wait.
 */
#include "tests/support/kept.h"
#include "tests/support/kernel.h"
#include "tests/support/nothreads.h"
#include "zub/object.h"
#include "zub/sysparallel.h"
#include "zub/systhread.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <pthread.h>
#include <sched.h>
#include <set>
#include <thread>

namespace {
// Which thread ran which share, in one execution.
struct record {
    std::atomic<std::thread::id> threads[SYSPARALLEL_MAX_WORKERS];
    std::atomic<int> runs[SYSPARALLEL_MAX_WORKERS];
    std::atomic<int> together = 0; // every share waits until so many have begun
    std::atomic<int> begun = 0;
    char name[16] = ""; // of the first share's thread
    long priority = 0;
};

class Parallel : public KernelTest {
protected:
    sysparallel_task* task(long count) {
        made.push_back(sysparallel_task_new(&seen, (method)run, count));
        return made.back();
    }
    void TearDown() override {
        for (sysparallel_task* each : made)
            object_free(each);
        KernelTest::TearDown();
    }
    // A set drops duplicates, so its size is the number of different threads, and two sets are
    // equal even if threads swapped shares.
    std::set<std::thread::id> threads(long count) const {
        return {seen.threads, seen.threads + count};
    }
    static void run(sysparallel_worker* worker) {
        auto& r = *(record*)worker->data;
        r.threads[worker->id] = std::this_thread::get_id();
        ++r.runs[worker->id];
        // Share 0 alone writes name and priority, because these two are not atomic.
        if (worker->id == 0) {
            pthread_getname_np(pthread_self(), r.name, sizeof r.name);
            r.priority = systhread_getpriority(systhread_self());
        }
        // Counting comes before waiting, or the shares would wait for each other forever. With
        // together at 4, no share returns until four have begun, so one thread cannot take two of
        // them.
        ++r.begun;
        while (r.begun < r.together)
            std::this_thread::yield();
    }

    record seen;
    std::vector<sysparallel_task*> made;
};
} // namespace

TEST_F(Parallel, RunsTheLastShareOnTheCallerAndTheOthersOnThreadsThatStay) {
    for (const uint8_t priority : {SYSPARALLEL_PRIORITY_LOW, SYSPARALLEL_PRIORITY_MEDIUM}) {
        SCOPED_TRACE(int(priority));
        sysparallel_task* const x = task(8);
        x->priority = priority;
        seen.begun = 0;
        seen.together = 8; // all run at once, or this never ends
        ASSERT_EQ(sysparallel_task_execute(x), 0);
        EXPECT_EQ(seen.threads[7].load(), std::this_thread::get_id());
        const std::set<std::thread::id> first = threads(8);
        EXPECT_EQ(first.size(), 8u);
        // Closes the barrier again; with begun still at 8 the shares would not wait, and one
        // thread could serve several of them.
        seen.begun = 0;
        ASSERT_EQ(sysparallel_task_execute(x), 0);
        EXPECT_EQ(threads(8), first);
    }
}

TEST_F(Parallel, SharesThreadsOnlyAmongTasksThatAskForNothing) {
    const struct {
        int priority;
        bool shared;
        long own; // of the threads
    } cases[] = {
        {SYSPARALLEL_PRIORITY_LOW, true, 0},
        {1, true, 0},
        {SYSPARALLEL_PRIORITY_MEDIUM, false, 15},
        {SYSPARALLEL_PRIORITY_PRIVATE, false, 0},
        {0x80, false, 0},
        {SYSPARALLEL_PRIORITY_PRIVATE | SYSPARALLEL_PRIORITY_MEDIUM, false, 15},
    };
    seen.together = 4;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.priority);
        std::set<std::thread::id> each[2];
        for (std::set<std::thread::id>& used : each) {
            // The first task still exists while the second runs, as TearDown frees both. The id of
            // an ended thread can be given out again, which could make different threads look the
            // same.
            sysparallel_task* const x = task(4);
            x->priority = uint8_t(c.priority);
            seen.begun = 0;
            ASSERT_EQ(sysparallel_task_execute(x), 0);
            used = threads(4);
            EXPECT_STREQ(seen.name, "zub worker");
            EXPECT_EQ(seen.priority, c.own);
        }
        EXPECT_EQ(each[0] == each[1], c.shared);
    }
}

// Where the system lets nobody go first, that is said once.
TEST_F(Parallel, RunsImportantSharesBeforeOthers) {
    // Packs policy and priority into one number: SCHED_FIFO is 1 on Linux, so priority 5 gives 1 *
    // 100 + 5 = 105, and an ordinary thread gives 0. The reset-on-fork flag is reported along with
    // the policy and has to be masked off.
    const auto policy = [](sysparallel_worker* worker) {
        sched_param param{};
        sched_getparam(0, &param);
        ((int*)worker->data)[worker->id] =
            (sched_getscheduler(0) & ~SCHED_RESET_ON_FORK) * 100 + param.sched_priority;
    };
    bool allowed = false;
    // Finds out on a thread of its own whether the system permits this, since the call changes the
    // calling thread and the test's thread has to stay ordinary.
    std::thread([&] {
        const sched_param param{5};
        allowed = !sched_setscheduler(0, SCHED_FIFO | SCHED_RESET_ON_FORK, &param);
    }).join();
    int seen[2] = {-1, -1};
    auto* const x = sysparallel_task_new(seen, (method)(void (*)(sysparallel_worker*))policy, 2);
    made.push_back(x);
    x->priority = SYSPARALLEL_PRIORITY_HIGH;
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(sysparallel_task_execute(x), 0);
        EXPECT_EQ(seen[0], allowed ? SCHED_FIFO * 100 + 5 : 0);
        EXPECT_EQ(seen[1], 0); // the caller stays what it is
    }
    EXPECT_EQ(posted(), allowed ? "" : "set_threadpolicy() time constraint failed. 1");
}

TEST_F(Parallel, RunsAsManySharesAsAskedFor) {
    const long processors = sysparallel_processorcount();
    // A negative request counts by its size, so -3 runs 3 shares. Asking for 0, or for more than
    // were made, runs what was made, though 100 is cut to 64. A task made with 0 or -3 gets one
    // share per processor.
    const struct {
        long made, asked, active;
    } cases[] = {
        {8, 3, 3},    {8, -3, 3},         {8, 100, 8},         {8, 0, 8},
        {100, 0, 64}, {0, 0, processors}, {-3, 0, processors}, {2, 1, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.made << " " << c.asked);
        sysparallel_task* const x = task(c.made);
        sysparallel_task_workercount(x, c.asked);
        for (auto& each : seen.runs)
            each = 0;
        seen.together = 0;
        sysparallel_task_execute(x);
        // Counts shares that ran exactly once, so a share run twice lowers the number just as a
        // missing one does.
        const long runs = std::count(std::begin(seen.runs), std::end(seen.runs), 1);
        EXPECT_EQ(runs, std::min(c.active, 64l));
        EXPECT_EQ(seen.threads[std::min(c.active, 64l) - 1].load(), std::this_thread::get_id());
    }
    EXPECT_EQ(sysparallel_task_new(nullptr, nullptr, 4), nullptr);
    EXPECT_FALSE(
        keeps_something([] { object_free(sysparallel_task_new(nullptr, (method)run, 3)); }));
}

TEST_F(Parallel, RunsAllSharesOnTheCallerWhenThereAreNoThreads) {
    sysparallel_task* const x = task(4);
    x->priority = SYSPARALLEL_PRIORITY_MEDIUM; // with threads of its own
    {
        // Execution still succeeds without threads. together has to stay 0 here: shares that
        // follow each other on one thread could never meet at the barrier.
        const NoThreads refused;
        ASSERT_EQ(sysparallel_task_execute(x), 0);
    }
    EXPECT_EQ(threads(4), std::set{std::this_thread::get_id()});
    ASSERT_EQ(sysparallel_task_execute(x), 0); // next time there are some
    EXPECT_EQ(threads(4).size(), 4u);
    EXPECT_EQ(std::count(seen.runs, seen.runs + 4, 2), 4);
}

// Tasks without a priority share one pool. The second caller has to come again.
TEST_F(Parallel, LosesNoShareWhenTwoCallAtOnce) {
    std::atomic<long> refused = 0;
    const auto call = [&](record* own) {
        auto* const x = sysparallel_task_new(own, (method)run, 4);
        // Only a result of 0 moves on to the next round. A refused execution is repeated, and if
        // it had already run some shares, their counts would end above 2000.
        for (int i = 0; i < 2000; ++i)
            while (sysparallel_task_execute(x)) {
                ++refused;
                std::this_thread::yield();
            }
        object_free(x);
    };
    record other;
    std::thread second(call, &other);
    call(&seen);
    second.join();
    for (int share = 0; share < 4; ++share) {
        EXPECT_EQ(seen.runs[share], 2000);
        EXPECT_EQ(other.runs[share], 2000);
    }
}

TEST_F(Parallel, TellsHowLongTheSharesTook) {
    sysparallel_task* const x = task(2);
    x->benchmark = 1;
    sysparallel_task_execute(x);
    EXPECT_NE(x->endtime, 0);
    EXPECT_GE(x->endtime, x->begintime);
    for (sysparallel_worker* const each : {x->workers[0], x->workers[1]}) {
        EXPECT_GE(each->begintime, x->begintime);
        EXPECT_GE(each->endtime, each->begintime);
        EXPECT_GE(x->endtime, each->endtime);
    }
    // Chosen times make the printout predictable: the task takes 4.5 - 1 = 3.5, the workers 2 -
    // 1.25 = 0.75 and 3.5 - 1.25 = 2.25. The average divides by active, so it is 3 / 3 = 1.
    x->begintime = 1;
    x->endtime = 4.5;
    x->workers[0]->begintime = x->workers[1]->begintime = 1.25;
    x->workers[0]->endtime = 2;
    x->workers[1]->endtime = 3.5;
    x->active = 3; // one too many
    sysparallel_task_benchprint(x);
    x->active = 2;
    EXPECT_EQ(posted(), "SYSPARALLEL BENCH\nPROCESSOR COUNT: " +
                            std::to_string(sysparallel_processorcount()) +
                            "\nWORKER COUNT: 3\nTOTAL TASK TIME:  3.500000\n"
                            "WORKER[0] TIME:  0.750000\nWORKER[1] TIME:  2.250000\n"
                            "error trying to print worker[2]\nAVERAGE WORKER TIME: 1.000000");
    EXPECT_EQ(x->cancelled, 0);
    sysparallel_task_cancel(x);
    EXPECT_EQ(x->cancelled, 1);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
