// How late the timer thread wakes up, beside a thread of the same policy that only sleeps. The
// ratio says little, for both sides mostly wait: the percentiles go to standard error.
#include "bench/support/yardstick.h"
#include "zub/object.h"
#include "zub/systhread.h"
#include "zub/timerthread.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <ctime>
#include <pthread.h>
#include <sched.h>
#include <sys/prctl.h>
#include <thread>
#include <vector>

namespace {

// Measures how many milliseconds after its due time a wait of 2 ms ends, once through a clock
// served by the timer thread and once through clock_nanosleep on a thread made for it. Both sides
// read systimer_gettime when they wake and append the difference to their own list. The lists live
// as long as the process, and their destructors print the percentiles at exit.
constexpr double ahead = 2; // ms

struct latenesses {
    const char* who;
    std::vector<double> values; // ms

    ~latenesses() {
        if (values.empty())
            return;
        std::sort(values.begin(), values.end());
        // The index is cut down to a whole number: of 201 values, part 0.99 gives 0.99 * 200 =
        // 198, and part 1 gives the last, the worst. The factor 1000 turns ms into us.
        const auto at = [&](double part) {
            return 1000 *
                   values[static_cast<size_t>(part * static_cast<double>(values.size() - 1))];
        };
        std::fprintf(stderr, "%-16s late by us: 50%% %.0f, 90%% %.0f, 99%% %.0f, all %.0f\n", who,
                     at(0.5), at(0.9), at(0.99), at(1));
    }
};

latenesses s_timer{"timer thread", {}};
latenesses s_sleep{"clock_nanosleep", {}};

void wake_timer_thread(benchmark::State& state) {
    struct wake {
        std::atomic<bool> fired;
        double due;
    } x = {};
    struct clock* timer = clock_new(
        &x, (method) + [](wake* x) {
            // The value is stored before fired is raised, so the waiting thread cannot start
            // another round while the list is still being changed.
            s_timer.values.push_back(systimer_gettime() - x->due);
            x->fired = true;
            x->fired.notify_one();
        });
    g_zub_preempt = 1;
    systimer_start();
    for (auto _ : state) {
        // Has to be lowered before the clock is set: lowered afterwards, it could wipe out a wake
        // that had already come, and the wait would not end. If the clock fires before the wait
        // begins, wait(false) returns at once.
        x.fired = false;
        x.due = systimer_gettime() + ahead;
        clock_fset(timer, x.due);
        x.fired.wait(false);
    }
    systimer_stop();
    g_zub_preempt = 0;
    freeobject(timer);
}

void sleep_on_thread(benchmark::State& state) {
    // Timer slack and scheduling policy belong to a thread, so they are changed on one that ends
    // with the benchmark, and the caller keeps its own.
    std::thread([&] {
        prctl(PR_SET_TIMERSLACK, 1);
        const sched_param param = {5};
        pthread_setschedparam(pthread_self(), SCHED_FIFO, &param);
        for (auto _ : state) {
            const double due = systimer_gettime() + ahead;
            timespec until;
            clock_gettime(CLOCK_MONOTONIC, &until);
            until.tv_nsec += static_cast<long>(ahead * 1e6);
            // The carry must be taken before the remainder: 999,000,000 + 2,000,000 ns become one
            // more second and 1,000,000 ns. clock_nanosleep refuses a nanosecond part of a whole
            // second or more.
            until.tv_sec += until.tv_nsec / 1'000'000'000;
            until.tv_nsec %= 1'000'000'000;
            clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &until, nullptr);
            s_sleep.values.push_back(systimer_gettime() - due);
        }
    }).join();
}

} // namespace

YARDSTICK("timer thread wakes after 2 ms", wake_timer_thread, "clock_nanosleep", sleep_on_thread,
          1.1);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
