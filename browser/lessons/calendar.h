// The activity calendar: what was opened and completed on which day. Main thread.
#pragma once

#include "zub/base.h"

struct datetime;

// What calendar_search is to look for.
enum {
    CALENDAR_OLDEST_FIRST = 1,
    CALENDAR_PREFER_KIND = 2, // goes on until an event has the given kind
};

extern "C" {
// Remembers that something happened to a file now. The type opens it again, the kind says what
// happened: "lesson", "completed_lesson".
void calendar_addevent(const char* pathname, const char* name, symbol* type, symbol* kind);

// The last event of a file with that name and type, or the first. 0 when there is none; else
// `date`, which may be null, and `kind` are the event's.
long calendar_search(const char* filename, symbol* type, long flags, datetime* date, symbol** kind);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
