/*
 * Keeps one thread that calls the engine's `pulse` about once a millisecond, and a list of
 * objects, each with a function that `pulse_look` calls in the order they were added. A single
 * lock is held for the whole round, so adding and removing wait until it is over. Starting and
 * stopping concern the thread alone and leave the list as it is.
 */
#include "pulse.h"

#include "engine.h"
#include "zub/systhread.h"

#include <algorithm>
#include <atomic>
#include <ctime>
#include <mutex>
#include <sched.h>
#include <vector>

struct watched {
    void* x;
    void (*look)(void*);
};

static std::mutex s_lock; // guards the objects
static auto& s_objects = *new std::vector<watched>;
static systhread* s_thread;
static std::atomic<bool> s_stops;

void pulse_add(void* x, void (*look)(void* x)) {
    const std::lock_guard hold(s_lock);
    s_objects.push_back({x, look});
}

void pulse_remove(void* x) {
    const std::lock_guard hold(s_lock);
    std::erase_if(s_objects, [=](const watched& each) { return each.x == x; });
}

// A `look` that adds or removes an object would wait for itself for ever, as the lock is held
// here.
void pulse_look() {
    const std::lock_guard hold(s_lock);
    for (const watched& each : s_objects)
        each.look(each.x);
}

static void* run(void*) {
    systhread_set_name("zub pulse");
    sched_param param = {};
    param.sched_priority = 5; // as the timer thread
    sched_setscheduler(0, SCHED_FIFO | SCHED_RESET_ON_FORK, &param);
    while (!s_stops) {
        engine().pulse();
        const timespec millisecond = {0, 1'000'000};
        // The wait is relative, so a round lasts a millisecond plus the time that `pulse` took.
        clock_nanosleep(CLOCK_MONOTONIC, 0, &millisecond, nullptr);
    }
    return nullptr;
}

void pulse_start() {
    if (s_thread)
        return;
    s_stops = false;
    systhread_create((method)run, nullptr, 0, 0, 0, &s_thread);
}

void pulse_stop() {
    if (!s_thread)
        return;
    s_stops = true;
    systhread_join(s_thread, nullptr);
    s_thread = nullptr;
}
