// What work has cost this thread, in milliseconds. What other programs do meanwhile costs nobody
// anything.
#pragma once

#include <ctime>

inline double time_spent() {
    timespec spent{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &spent);
    return (double)spent.tv_sec * 1e3 + (double)spent.tv_nsec / 1e6;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
