// Preloaded into the program, it begins at noon of 15 January 2026, or at the second that
// ZUB_TEST_DAY tells: calendars look the same each day.
#include <stdlib.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

static time_t s_later; // seconds since then until the start

static time_t seconds(void) {
    struct timespec now;
    syscall(SYS_clock_gettime, CLOCK_REALTIME, &now);
    return now.tv_sec;
}

__attribute__((constructor)) static void begin(void) {
    const char* const day = getenv("ZUB_TEST_DAY");
    s_later = seconds() - (day ? atol(day) : 1768478400);
    unsetenv("LD_PRELOAD"); // other programs have their own day
}

int clock_gettime(clockid_t clock, struct timespec* now) {
    const int code = (int)syscall(SYS_clock_gettime, clock, now);
    if (clock == CLOCK_REALTIME)
        now->tv_sec -= s_later;
    return code;
}

time_t time(time_t* now) {
    const time_t result = seconds() - s_later;
    if (now)
        *now = result;
    return result;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
