// For tests that need the scheduler: time passes when the test says so, never by itself. Each test
// starts with empty queues.
#pragma once

#include "tests/support/kernel.h"
#include "zub/clock.h"

#include <functional>

class SchedulerTest : public KernelTest {
protected:
    void SetUp() override;
    void TearDown() override;

public:
    // Moves the time ahead and runs the clocks that became due, as the main thread does.
    void pass_time(double milliseconds);
    double now() const; // the time of the last poll
    // From here on the system clock drives the time, for tests of the timer thread.
    void start_system_time();

    // An object that can own clocks and receive deferred calls. The test frees it.
    static void* new_receiver();
};

// Calls `work` on another thread and waits for it.
void elsewhere(const std::function<void()>& work);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
