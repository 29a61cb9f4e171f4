#include "tests/support/scheduler.h"

#include "zub/class.h"
#include "zub/clock.h"
#include "zub/eventcontext.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/timerthread.h"

#include <algorithm>
#include <cmath>
#include <thread>

// The whole run has one time: it never goes back, from test to test either.
static double s_now;

// Runs what earlier tests left for the main thread, however much it is.
static void empty_queues() {
    static bool more;
    const auto ask = [] { more = true; };
    sched_set_triggerscheddequeuemethod(ask);
    sysqelem_set_triggersysqelemdequeuemethod(ask);
    int passes = 0;
    do {
        more = false;
        sched_dequeue();
        sysqelem_dequeue();
    } while (more && ++passes < 1000);
    sched_set_triggerscheddequeuemethod(nullptr);
    sysqelem_set_triggersysqelemdequeuemethod(nullptr);
    EXPECT_FALSE(more) << "an earlier test left work that never ends";
}

void SchedulerTest::SetUp() {
    KernelTest::SetUp();
    static const bool started = [] {
        defer_init();
        sched_init();
        return true;
    }();
    (void)started;
    // Late enough for the clocks that other tests left, such as those of watched folders.
    // In whole milliseconds: sums of other numbers depend on the order.
    s_now = std::ceil(std::max(s_now, systimer_gettime())) + 10000;
    pass_time(0);
    empty_queues();
    posted();
}

// But those of watched folders: whoever changes a file sets one, through the thread that watches.
static bool has_clocks() {
    systhread_mutex* const mutex = scheduler_get_clock_mutex(nullptr);
    systhread_mutex_lock(mutex);
    bool found = false;
    for (const struct clock* c = *scheduler_getclkset(nullptr); c; c = c->next)
        found |= !c->purgeowner || object_classname(c->purgeowner) != gensym("filewatcher");
    systhread_mutex_unlock(mutex);
    return found;
}

void SchedulerTest::TearDown() {
    EXPECT_FALSE(has_clocks()) << "clocks are left";
    EXPECT_EQ(eventcontext_get(), nullptr) << "a context is left";
    KernelTest::TearDown();
}

void SchedulerTest::pass_time(double milliseconds) {
    // Between polls the scheduler's time goes on. After a rest that the machine took, clocks count
    // from a later time than ours.
    double reached;
    scheduler_gettime(nullptr, &reached);
    if (reached > s_now + 0.5)
        s_now = std::ceil(reached);
    s_now += milliseconds;
    sched_takepoll(1, &s_now);
}

double SchedulerTest::now() const {
    return s_now;
}

void SchedulerTest::start_system_time() {
    systimer_settime(s_now);
}

void* SchedulerTest::new_receiver() {
    static zubclass* const type = [] {
        zubclass* c = class_new("testreceiver", nullptr, nullptr, sizeof(object), nullptr, 0);
        class_register(gensym("nobox"), c);
        return c;
    }();
    return object_alloc(type);
}

void elsewhere(const std::function<void()>& work) {
    std::thread(work).join();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
