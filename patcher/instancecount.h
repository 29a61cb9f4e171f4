// How many objects of a kind live, and how much memory they take, as the developer's display shows
// it. Main thread.
#pragma once
#include "zub/debughooks.h"

class instancecount {
public:
    // Names of the two numbers.
    constexpr instancecount(const char* instances, const char* bytes)
        : instancesname(instances), bytesname(bytes) {}

    void add(long change, long size) {
        instances += change;
        zubdebug_setformat(instancesname, "%ld", instances);
        if (!zubdebug_isenabled())
            return;
        bytes += change * size;
        zubdebug_setformat(bytesname, "%ld", bytes);
    }

private:
    const char* instancesname;
    const char* bytesname;
    long instances = 0;
    long bytes = 0;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
