// For tests of what another thread or program does in its own time.
#pragma once

#include "tests/support/scheduler.h"
#include "zub/qelem.h"

#include <chrono>
#include <thread>

// Lets time go by, and what was deferred run, until the condition holds. False when it doesn't
// within some seconds.
template <class Condition> bool soon(SchedulerTest& test, Condition condition) {
    for (int i = 0; i < 5000; ++i) {
        sched_dequeue();
        test.pass_time(0);
        if (condition())
            return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return false;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
