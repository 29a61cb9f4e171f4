// What the clocks need of the timer thread.
#pragma once

#include "zub/timerthread.h"

#include <atomic>

extern "C" {
extern takeover g_takeover;

// One poll of the global scheduler. False when another thread runs its clocks, or waits until none
// runs: the caller has to let it in before the next poll.
bool sched_trypoll(bool mainthread, double now);

// Whether the audio engine drives the time, and which one it is now.
bool sched_istakenover();
double systimer_gettakeovertime();
// Of the take-over record. `wake` is forgotten when the take-over ends.
double systimer_getnexttakeaction(void (*wake)());
void systimer_endtakeover();

void mactimer_start();
void mactimer_stop();
double mactimer_gettime();
void mactimer_settime(double t);
void mactimer_signal();
}

// Of the take-over record: the engine's threads write it while any thread sets clocks.
inline std::atomic_ref<double> takeover_time() {
    return std::atomic_ref(g_takeover.time);
}

// Sets the time for good, as a message does: clocks keep their distance, transports their place.
// Nothing happens while the audio engine drives the time, which would set it back at once. Main
// thread, outside of polls: they go on with the time that they began with.
void move_time(double t);
double time_moved(); // by it, in all; any thread
// The system time as if nobody had done that, for whoever rests until some time. Main thread.
double steady_time();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
