// The months of the calendar. The box "calendargrid" shows one of them, and asks its model what
// happened on a day:
//
//     getdaystate     long year, long month, long day, long* state: 0 nothing, 1 activity,
//                     2 success
//     calendarmenu    datetime* day, t_jpopupmenu** menu: null, or one that the box destroys
//     menuresult      long id: what was chosen there
#pragma once

#include "zub/base.h"

extern "C" {
// The weekday of the month's first day, 0 for Sunday, and how long it and the month before are.
void calendargrid_firstdayofmonth(long year, long month, long* first, long* previouslength,
                                  long* length);
}

struct griddate {
    long year, month, day;
    bool inmonth; // else before or behind it
};

// The day in a cell of the grid, which has 6 rows of 7.
griddate calendargrid_dateofcell(long year, long month, bool mondayfirst, long cell);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
