// What the scheduler, the poll and delayed calls share about clocks.
#pragma once

#include "zub/clock.h"

#include <atomic>

struct scheduler {
    object ob;
    void* owner;
    struct clock* clocks;     // sorted by key; equal keys in the order in which they were set
    std::atomic<double> time; // changed by settime only
    std::atomic<double> audiotime;
    std::atomic<double> runstart;     // system time of the last run or poll
    std::atomic<double> ahead;        // of the system time, when the time was set
    std::atomic<double> lastreported; // to a reader outside a poll
    systhread_mutex* mutex;           // guards the list, its index and the clocks' links
    critical_region* timer;           // held while clocks run
    std::atomic<int64_t> chained;     // the clocks live in the global scheduler's list
    int8_t pluginhost;
    std::atomic<void*> lastowner; // purge owner of the last clock that fired: it may still run
    class clockindex* index;
    double paused;             // system time of the last pause
    uint64_t generation;       // a clock of an earlier one was set before that
    std::atomic<double> moved; // `time_moved` at `lastreported`

    // Between runs, others add `ahead` to the system time. It is a single value: `time` and
    // `runstart` may be of two different runs, and then the time would leap ahead after a long
    // rest, and never go back. Every clock that runs comes here, so the stores are cheap ones:
    // sequentially consistent ones would take a fifth of the time that a clock costs.
    void settime(double t) {
        time.store(t, std::memory_order_release);
        ahead.store(t - runstart, std::memory_order_release);
    }
};

// What is left to do for a clock that was taken out of its list. The clock itself may be freed by
// then.
struct dueclock {
    void* owner;
    method function; // null when a queue element does the rest on the main thread
};

extern "C" {
extern scheduler* g_scheduler;

// Takes the first clock out of the scheduler's own list when it is due at `now`, and sets the
// scheduler's time to what the clock's function is to see. False when none is due. A poll looks at
// the sort key, a run at the nominal time.
bool scheduler_take_due(scheduler* s, double now, double slop, bool bykey, bool audio,
                        dueclock* due);
void dueclock_run(const dueclock* due);

// For a clock inside another record.
void clock_init(struct clock* c, void* owner, method fn, scheduler* s);

// Sets the clock in a list of somebody else's, which is sorted by time.
void clock_insertinto(struct clock** list, struct clock* c, double t);

// Moves the time, and with it all that the scheduler serves: every clock keeps its distance.
void scheduler_shiftserved(scheduler* s, double delta);

// After a pause, clocks that were set before it have as long to wait as when it began. What is set
// meanwhile keeps its time, and may be late.
void scheduler_pause(scheduler* s);
void scheduler_resume(scheduler* s);

// A clock that belongs to a scheduled call, and the end of that call. See defer.cpp.
bool schedule_owns(const struct clock* c);
void schedule_free(struct clock* c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
