/*
 * Runs jobs in the order they were added on one detached thread, which starts at the first
 * request. All state is in one Writing object under its lock; the lock is released while a job or
 * the wake function runs, so both may add more work.
 */
#include "files/paths/writingthread.h"

#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <system_error>
#include <thread>
#include <utility>

namespace {

using clock_type = std::chrono::steady_clock;

struct Writing {
    std::mutex lock; // guards the members below
    std::condition_variable more, done;
    std::deque<std::function<void()>> jobs;
    bool started = false, busy = false;
    std::optional<clock_type::time_point> due;
    void (*wake)() = nullptr;
};

// Never destroyed: the program may end while the thread waits.
Writing& writing() {
    static auto& only = *new Writing;
    return only;
}

void run() {
    Writing& w = writing();
    std::unique_lock hold(w.lock);
    for (;;) {
        const auto wanted = [&w] { return !w.jobs.empty(); };
        if (!w.due)
            w.more.wait(hold, [&] { return wanted() || w.due; });
        // Also between jobs: a slow disk always has some waiting.
        const bool late = w.due && clock_type::now() >= *w.due;
        if (late || (w.due && !wanted() && !w.more.wait_until(hold, *w.due, wanted))) {
            // Cleared before the call, so that the function can ask for another wake.
            w.due.reset();
            void (*const wake)() = w.wake;
            hold.unlock();
            wake();
            hold.lock();
        }
        if (!wanted())
            continue;
        {
            // This scope destroys the job, with all it holds, before the lock is taken again.
            const std::function<void()> job = std::move(w.jobs.front());
            w.jobs.pop_front();
            w.busy = true;
            hold.unlock();
            job();
        }
        hold.lock();
        w.busy = false;
        w.done.notify_all();
    }
}

// False when there is no thread to be had.
bool start(Writing& w) {
    if (!w.started) {
        try {
            std::thread(run).detach();
            w.started = true;
        } catch (const std::system_error&) {
        }
    }
    return w.started;
}

} // namespace

void writing_add(std::function<void()> job) {
    Writing& w = writing();
    {
        const std::lock_guard hold(w.lock);
        if (start(w)) {
            w.jobs.push_back(std::move(job));
            w.more.notify_one();
            return;
        }
    }
    // Without a thread the caller does the work itself, with the lock released.
    job();
}

void writing_finish() {
    Writing& w = writing();
    std::unique_lock hold(w.lock);
    // A job must not call this: `busy` stays set until it returns.
    w.done.wait(hold, [&w] { return w.jobs.empty() && !w.busy; });
}

void writing_wake(double delay, void (*function)()) {
    Writing& w = writing();
    const std::lock_guard hold(w.lock);
    // The first request sets both time and function; later ones are dropped until it has fired.
    if (w.due || !start(w))
        return;
    w.wake = function;
    w.due = clock_type::now() + std::chrono::microseconds((long)(delay * 1000));
    w.more.notify_one();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
