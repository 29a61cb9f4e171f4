// Clocks, and dates as seconds and as text.
#include "zub/systime.h"

#include "kernel/upcalls.h"
#include "platform/userlanguage.h"

#include <algorithm>
#include <cstdio>
#include <ctime>

// 66 years with 17 leap days: 24107 days of 86400 seconds.
constexpr int64_t SECONDS_1904_TO_1970 = 2082844800;

static int64_t milliseconds(clockid_t clock) {
    timespec now;
    clock_gettime(clock, &now);
    return now.tv_sec * 1000ll + now.tv_nsec / 1000000;
}

// The same date is read once as local time and once as UTC. One hour east of UTC gives -3600, five
// hours west gives 18000.
int32_t systime_seconds_behind_utc() {
    // Always of the same day, so that seconds and dates convert back and forth in summer, too.
    tm day{};
    day.tm_year = 2011 - 1900;
    day.tm_mon = 11;
    day.tm_mday = 31;
    day.tm_isdst = -1;
    // Copied first, because mktime may change the fields it is given.
    tm same = day;
    return (int32_t)(mktime(&day) - timegm(&same));
}

// Counts from 1904 in local standard time: one hour east of UTC the result is 3600 more than in
// UTC. systime_secondstodate takes the same offset away again.
uint64_t systime_seconds() {
    return time(nullptr) - systime_seconds_behind_utc() + SECONDS_1904_TO_1970;
}

static void to_date(int64_t since1970, datetime* date) {
    // Rounds down before 1970 too, so that the milliseconds stay within 0 to 999: -1 gives second
    // -1 and 999 ms, -1000 gives second -1 and 0 ms.
    const time_t seconds = since1970 >= 0 ? since1970 / 1000 : -((999 - since1970) / 1000);
    tm local{};
    localtime_r(&seconds, &local);
    *date = {local.tm_year + 1900,
             local.tm_mon + 1,
             local.tm_mday,
             local.tm_hour,
             local.tm_min,
             local.tm_sec,
             (int32_t)(since1970 - seconds * 1000)};
}

void systime_secondstodate(uint64_t seconds, datetime* date) {
    to_date(((int64_t)seconds + systime_seconds_behind_utc() - SECONDS_1904_TO_1970) * 1000, date);
}

static tm to_tm(const datetime& date) {
    tm local{};
    local.tm_year = date.year - 1900;
    local.tm_mon = date.month - 1;
    local.tm_mday = date.day;
    local.tm_hour = date.hour;
    local.tm_min = date.minute;
    local.tm_sec = date.second;
    // Lets mktime find out whether summer time applies on that date.
    local.tm_isdst = -1;
    return local;
}

// Fields out of range are carried over by mktime, so month 13 counts as January of the next year.
uint64_t systime_datetoseconds(const datetime* date) {
    tm local = to_tm(*date);
    return mktime(&local) - systime_seconds_behind_utc() + SECONDS_1904_TO_1970;
}

void systime_datetime(datetime* date) {
    to_date(systime_datetime_milliseconds(), date);
}

uint32_t systime_ms() {
    // Wraps around after 2^32 ms, about 49.7 days, so compare times by their unsigned difference.
    return (uint32_t)milliseconds(CLOCK_MONOTONIC);
}

uint32_t systime_ticks() {
    // Sixty ticks a second: 1000 ms give 60.
    return (uint32_t)(systime_ms() * 0.06);
}

int64_t systime_datetime_milliseconds() {
    return milliseconds(CLOCK_REALTIME);
}

// ---- Text

// 1 today, -1 yesterday, 0 neither.
static int sysdateformat_relative(const datetime& date) {
    datetime today;
    systime_datetime(&today);
    const auto same_day = [&date](const datetime& day) {
        return date.year == day.year && date.month == day.month && date.day == day.day;
    };
    if (same_day(today))
        return 1;
    // Noon, as a day may be an hour shorter or longer.
    tm yesterday = to_tm({today.year, today.month, today.day - 1, 12, 0, 0, 0});
    // Carries a day 0 back into the month before: on the 1st of March this yields the last day of
    // February.
    mktime(&yesterday);
    return same_day({yesterday.tm_year + 1900, yesterday.tm_mon + 1, yesterday.tm_mday, 0, 0, 0, 0})
               ? -1
               : 0;
}

void sysdateformat_formatdatetime(const datetime* date, long flags, long, char* text, long size) {
    static constexpr const char* months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                             "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    if (size <= 0)
        return;
    const int relative = flags & SYSDATEFORMAT_RELATIVE ? sysdateformat_relative(*date) : 0;
    char day[64];
    if (relative)
        snprintf(day, sizeof day, "%s ", g_upcalls.str_tr(relative > 0 ? "Today" : "Yesterday"));
    else
        snprintf(day, sizeof day, "%s %d, %d, ",
                 g_upcalls.str_tr(months[std::clamp(date->month, 1, 12) - 1]), date->day,
                 date->year);
    // Hours 0 and 12 both show as 12: 0:05 becomes 12:05 AM, 13:05 becomes 1:05 PM.
    const int hour = date->hour % 12;
    snprintf(text, size, "%s%d:%02d %s", day, hour ? hour : 12, date->minute,
             g_upcalls.str_tr(date->hour < 12 ? "AM" : "PM"));
}

void sysdateformat_strftimetodatetime(const char* text, datetime* date) {
    *date = {};
    // Reading stops at the first part that doesn't fit, and the rest stays 0: "2024-05-06" gives
    // midnight.
    sscanf(text, "%d-%d-%d %d:%d:%d", &date->year, &date->month, &date->day, &date->hour,
           &date->minute, &date->second);
}

long sysdateformat_getfirstweekday() {
    return cocoa_utils_getfirstweekday();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
