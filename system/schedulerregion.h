// Holds the scheduler's thread off what it reads, while that changes.
#pragma once

#include "zub/clock.h"
#include "zub/systhread.h"

class SchedulerRegion {
public:
    explicit SchedulerRegion(void* patcher)
        : region(scheduler_get_timer_critical(scheduler_fromobject(patcher))) {
        critical_enter(region);
    }
    ~SchedulerRegion() { critical_exit(region); }
    SchedulerRegion(const SchedulerRegion&) = delete;

private:
    critical_region* region;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
