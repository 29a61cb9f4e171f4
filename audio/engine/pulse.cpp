#include "pulse.h"

#include "engine.h"
#include "zub/systhread.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <ctime>
#include <memory>
#include <mutex>
#include <sched.h>
#include <semaphore.h>
#include <thread>
#include <vector>

struct watched {
    void* x;
    void (*look)(void*);
};

static std::mutex s_lock; // guards the objects
static auto& s_objects = *new std::vector<watched>;

// One life of the thread. They belong to the main thread, and only the last one is still wanted.
struct Run {
    systhread* thread = nullptr;
    std::atomic<bool> stops{false}, ended{false};
};
static auto& s_runs = *new std::vector<std::unique_ptr<Run>>;

static std::atomic<bool> s_woken{false}; // since the thread slept: once is enough
static sem_t* const s_wakes = [] {
    static sem_t made;
    sem_init(&made, 0, 0);
    return &made;
}();

void pulse_wake() {
    if (!s_woken.exchange(true))
        sem_post(s_wakes);
}

static void sleep_for(double milliseconds) {
    timespec until;
    clock_gettime(CLOCK_MONOTONIC, &until);
    until.tv_nsec += (long)(milliseconds * 1e6);
    until.tv_sec += until.tv_nsec / 1'000'000'000;
    until.tv_nsec %= 1'000'000'000;
    sem_clockwait(s_wakes, CLOCK_MONOTONIC, &until);
    s_woken = false;
}

void pulse_add(void* x, void (*look)(void* x)) {
    const std::lock_guard hold(s_lock);
    s_objects.push_back({x, look});
}

void pulse_remove(void* x) {
    const std::lock_guard hold(s_lock);
    std::erase_if(s_objects, [=](const watched& each) { return each.x == x; });
}

void pulse_look() {
    const std::lock_guard hold(s_lock);
    for (const watched& each : s_objects)
        each.look(each.x);
}

static void* run(Run* self) {
    systhread_set_name("zub pulse");
    sched_param param = {};
    param.sched_priority = 5; // as the timer thread
    sched_setscheduler(0, SCHED_FIFO | SCHED_RESET_ON_FORK, &param);
    while (!self->stops) {
        engine().pulse();
        sleep_for(engine().getPulseRest());
    }
    self->ended = true;
    return nullptr;
}

static void join(bool all) {
    std::erase_if(s_runs, [=](const std::unique_ptr<Run>& each) {
        if (!all && !each->ended)
            return false;
        systhread_join(each->thread, nullptr);
        return true;
    });
}

void pulse_start() {
    join(false);
    s_runs.push_back(std::make_unique<Run>());
    Run* const made = s_runs.back().get();
    if (systhread_create((method)run, made, 0, 0, 0, &made->thread))
        s_runs.pop_back();
}

// A clock's function may have called, with the scheduler held: the thread waits for that when it
// asks the transport, and so nobody waits for the thread.
void pulse_stop() {
    if (s_runs.empty())
        return;
    Run& last = *s_runs.back();
    last.stops = true;
    pulse_wake();
    for (int i = 0; i < 20 && !last.ended; ++i)
        std::this_thread::sleep_for(std::chrono::microseconds(200));
    join(false);
}

void pulse_end() {
    pulse_stop();
    join(true);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
