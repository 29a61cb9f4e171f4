// The calendar of a patcher view: a panel below its toolbar, with the month and with the latest
// events. There is at most one for each view; it closes itself.
#pragma once

#include "zub/base.h"

extern "C" {
void calendarwindow_initclass();
long calendarwindow_show(void* ownerview); // 1; or 0, when it was open and is closed now
long calendarwindow_isshowing(void* ownerview);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
