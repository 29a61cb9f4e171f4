// The events that the activity calendar holds, for those who show them.
//
// An event lives until another one replaces it. Whoever keeps pointers is attached to the calendar,
// and takes them anew when it hears "modified".
#pragma once

#include "zub/systime.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

struct datedevent {
    int64_t time; // local seconds
    symbol* kind; // what happened: "lesson", "completed_lesson"
    std::string pathname;
    std::string name;
    symbol* type;     // of the file, to open it again
    symbol* filekind; // for its icon; null until somebody asks
};

typedef std::vector<std::unique_ptr<datedevent>> dayevents; // in the order in which they were added

enum { DAYSTATE_NOTHING, DAYSTATE_ACTIVITY, DAYSTATE_SUCCESS };

struct calendar;

extern "C" {
// Makes the calendar and reads its file. Without a folder for settings there is none.
void calendar_open();
calendar* calendar_get(); // or null
void calendar_autosave(); // writes the file when something has changed

symbol* calendar_getdatekey(const datetime* date); // 2019-04-07

// The ages by which events are grouped: "today" to "7daysago", "last2weeks", "last30days" and
// "morethan30days", which has no days of its own. The array is for sysmem_freeptr.
constexpr long calendar_ages = 11;
symbol* calendar_getage(long index);
void calendar_rangetodatetimes(symbol* age, long* count, datetime** dates);
long calendar_numitemsinrange(calendar* x, symbol* age);
// Leaves `event` alone when there are fewer.
void calendar_getnthiteminrange(calendar* x, symbol* age, long n, datedevent** event);

// Kinds are defined only after the file was read.
symbol* calendar_getfilekind(datedevent* event);

long calendar_getdaystate(const datetime* date);
long calendar_todayisspecial(); // the state of today
}

const dayevents& calendar_getday(const datetime& date);

// Opens the file as a recent one; nothing happens when it has gone.
void calendar_openfile(const std::string& pathname, symbol* type);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
