// The table of the Parameters window: a row for each parameter of a hub, a column for each setting.
// The rows are the parameters themselves; it hears of the hub when they come and go.
#pragma once

#include "parameters/hub.h"
#include "ui/tables/tablebox.h"

void parameterstable_initclass();                           // "param_hub_windata"
void parameterstable_follow(tablebox* x, param_hub* hub);   // shows all, and what comes
void parameterstable_search(tablebox* x, const char* text); // in long and short names; empty: all
void parameterstable_setdisabled(tablebox* x, bool on);
// Where something was edited last, or else that of the selected parameter. It may be null.
void* parameterstable_patcher(tablebox* x);

// The columns that are shown, their widths, and by which the rows are sorted.
_dictionary* parameterstable_getstate(tablebox* x);
void parameterstable_setstate(tablebox* x, _dictionary* state);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
