// What work has cost this thread, in milliseconds. What other programs do meanwhile costs nobody
// anything.
#pragma once

#include <algorithm>
#include <ctime>

inline double time_spent() {
    timespec spent{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &spent);
    return (double)spent.tv_sec * 1e3 + (double)spent.tv_nsec / 1e6;
}

// For how long what took so much of the main thread isn't done again: as a rule it gets a small part
// of the time, but a crash may take no more than the last five seconds.
inline double rest_after(double cost) {
    constexpr double seldom = 300, often = 20, longest = 2000;
    return std::min(cost * seldom, std::max(longest, cost * often));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
