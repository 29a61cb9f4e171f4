#include "system/timerthread.h"

#include "kernel/upcalls.h"
#include "system/clock.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/systhread.h"

#include <algorithm>
#include <atomic>
#include <ctime>
#include <limits>
#include <memory>
#include <sched.h>
#include <sys/prctl.h>

namespace {

constexpr double longest_wait = 5000;

std::atomic<int64_t> s_origin{0};      // host time in ns when the system time was 0
std::atomic<double> s_current_time{0}; // when work was last found due
std::atomic<double> s_interval{0};

// One life of the thread. A clock function may stop the thread that runs it, and start the next.
struct timer_run {
    std::atomic<bool> exit{false};
};

std::shared_ptr<timer_run> s_run;
systhread* s_thread;
std::atomic<systhread_cond*> s_cond{nullptr}; // of the global clock mutex; made once, never freed
std::atomic<void (*)()> s_engine{nullptr};    // wakes the audio engine, which rests between clocks
bool s_acquired;
bool s_started;

int64_t host_time() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * 1'000'000'000L + now.tv_nsec;
}

int64_t origin() {
    int64_t present = s_origin.load(std::memory_order_relaxed);
    if (present == 0) {
        const int64_t now = host_time();
        if (s_origin.compare_exchange_strong(present, now))
            present = now;
    }
    return present;
}

// Above everything that isn't real-time, below the audio threads.
bool move_pthread_to_realtime_scheduling_class() {
    sched_param param = {};
    param.sched_priority = 5;
    // Threads that clock functions start are normal ones.
    return sched_setscheduler(0, SCHED_FIFO | SCHED_RESET_ON_FORK, &param) == 0;
}

void* mactimer_isr(void* arg) {
    const std::unique_ptr<std::shared_ptr<timer_run>> run(
        static_cast<std::shared_ptr<timer_run>*>(arg));
    systhread_set_name("zub timer");
    prctl(PR_SET_TIMERSLACK, 1); // wake up on time at normal priority, too
    if (!move_pthread_to_realtime_scheduling_class())
        cpost("mactimer: move_pthread_to_realtime_scheduling_class failed!\n");

    systhread_mutex* const mutex = g_scheduler->mutex;
    systhread_cond* const cond = s_cond;
    s_current_time = systimer_gettime();
    systhread_mutex_lock(mutex);
    while (!(*run)->exit) {
        // A stopped scheduler takes nothing: sched_restart signals.
        const bool stopped = sched_isstopped();
        const bool packet = !stopped && g_upcalls.sysmidi_haspacket();
        const double now = systimer_gettime();
        const struct clock* first = stopped ? nullptr : g_scheduler->clocks;
        const double wait =
            first == nullptr ? longest_wait : std::min(first->key - now, longest_wait);
        if (!packet && wait > 0) {
            systhread_cond_timedwait(cond, mutex, wait / 1000);
            continue;
        }
        s_current_time = now;
        if (g_zub_preempt) {
            systhread_mutex_unlock(mutex);
            const bool polled = sched_trypoll(false, now);
            systhread_mutex_lock(mutex);
            if (polled || (*run)->exit)
                continue;
            // The wait below lets others on: whoever holds the region needs the processor, and
            // whoever waits for it, as the main thread does to free a box, would otherwise wait
            // for as long as clocks are late.
        } else {
            sched_triggerschedpoll();
        }
        systhread_cond_timedwait(cond, mutex, 0.001);
    }
    systhread_mutex_unlock(mutex);
    return nullptr;
}

} // namespace

void mactimer_start() {
    if (s_acquired)
        return;
    origin();
    if (s_cond == nullptr) {
        systhread_cond* cond = nullptr;
        systhread_cond_new(&cond, 0);
        s_cond = cond;
    }
    if (s_interval == 0)
        s_interval = 1;
    s_run = std::make_shared<timer_run>();
    auto* run = new std::shared_ptr<timer_run>(s_run);
    if (const long failed = systhread_create((method)mactimer_isr, run, 0, 0, 0, &s_thread)) {
        delete run;
        error("mactimer thread could not be created: %ld", failed);
        return;
    }
    s_acquired = true;
}

void mactimer_stop() {
    if (!s_acquired)
        return;
    s_acquired = false;
    {
        // Under the mutex, or the thread may miss the signal between its look and its wait.
        systhread_mutex_lock(g_scheduler->mutex);
        s_run->exit = true;
        mactimer_signal();
        systhread_mutex_unlock(g_scheduler->mutex);
    }
    if (systhread_equal(s_thread, systhread_self()))
        systhread_detach(s_thread);
    else
        systhread_join(s_thread, nullptr);
    s_thread = nullptr;
    s_run.reset();
}

double mactimer_gettime() {
    return static_cast<double>(host_time() - origin()) / 1e6;
}

void mactimer_settime(double t) {
    origin();
    s_origin += static_cast<int64_t>((mactimer_gettime() - t) * 1e6);
}

void mactimer_signal() {
    if (systhread_cond* cond = s_cond)
        systhread_cond_signal(cond);
}

void systimer_start(void) {
    if (s_started)
        return;
    gensym("systimer_notifystartiovector")->thing = (void*)systimer_notifystartiovector;
    mactimer_start();
    s_started = true;
}

void systimer_stop(void) {
    if (!s_started)
        return;
    mactimer_stop();
    s_started = false;
}

double systimer_gettime(void) {
    return mactimer_gettime();
}

void systimer_settime(double t) {
    s_current_time = t;
    const double moved = t - mactimer_gettime();
    mactimer_settime(t);
    // Between polls the time is reckoned from the start of the last one.
    if (g_scheduler != nullptr) {
        g_scheduler->runstart = g_scheduler->runstart + moved;
        g_scheduler->ahead = g_scheduler->ahead - moved;
    }
}

void systimer_signal(void) {
    mactimer_signal();
    if (void (*const wake)() = s_engine)
        wake();
}

void systimer_setinterval(double milliseconds) {
    s_interval = std::max(1.0, milliseconds);
}

double systimer_getinterval(void) {
    return s_interval;
}

void systimer_pollaction(void) {
    sched_poll(0);
}

void systimer_dosynctakeovertime(double threshold) {
    const double time = takeover_time(), difference = systimer_gettime() - time;
    if (difference > threshold || difference < -threshold)
        systimer_settime(time);
}

void systimer_notifystartiovector(void) {
    systimer_dosynctakeovertime(1);
}

void systimer_takeaction(void) {
    if (!g_zub_preempt)
        return;
    systimer_dosynctakeovertime(100);
    double now = takeover_time();
    sched_takepoll(0, &now);
}

double systimer_getnexttakeaction(void (*wake)()) {
    s_engine = wake;
    if (sched_isstopped())
        return std::numeric_limits<double>::infinity();
    if (g_upcalls.sysmidi_haspacket())
        return 0;
    systhread_mutex_lock(g_scheduler->mutex);
    const struct clock* const first = g_scheduler->clocks;
    const double next = first ? first->key : std::numeric_limits<double>::infinity();
    systhread_mutex_unlock(g_scheduler->mutex);
    return next;
}

void systimer_endtakeover() {
    s_engine = nullptr;
}

// While the engine rests, the system time goes on from where both last agreed.
double systimer_gettakeovertime() {
    const double time = takeover_time();
    return s_engine && !sched_isinpoll() ? std::max(time, systimer_gettime()) : time;
}

void sched_poll(long mainthread) {
    double now = s_current_time;
    sched_takepoll(mainthread, &now);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
