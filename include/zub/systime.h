// Dates and the time of day. Any thread.
//
// Local seconds count from 1904-01-01 00:00 in the local zone, without daylight saving.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct datetime {
    int32_t year;
    int32_t month; // from 1
    int32_t day;   // from 1
    int32_t hour;
    int32_t minute;
    int32_t second;
    int32_t millisecond;
} datetime;

ZUB_STATIC_ASSERT(sizeof(datetime) == 28);

uint64_t systime_seconds(void);
int32_t systime_seconds_behind_utc(void); // above 0 west of Greenwich
void systime_secondstodate(uint64_t seconds, datetime* date);
uint64_t systime_datetoseconds(const datetime* date);
void systime_datetime(datetime* date);
uint32_t systime_ms(void);                   // since the system's start
uint32_t systime_ticks(void);                // sixtieths of a second
int64_t systime_datetime_milliseconds(void); // since 1970 UTC

enum { SYSDATEFORMAT_RELATIVE = 0x10 }; // "Today ", "Yesterday "
// As in "Mar 7, 2021, 9:05 PM". `size` counts the zero byte.
void sysdateformat_formatdatetime(const datetime* date, long flags, long reserved, char* text,
                                  long size);
void sysdateformat_strftimetodatetime(const char* text, datetime* date); // 2021-03-07 21:05:00
long sysdateformat_getfirstweekday(void);                                // 1 Sunday to 7 Saturday

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
