// The Watchpoints window: a table with a row for each watchpoint. Main thread.
#pragma once

#include "zub/jbox.h"
#include "zub/jdataview.h"

struct wiretap;

// "tapviewer": the box that holds the table. Rows are the watchpoints themselves.
struct _tapviewer {
    _jbox box;
    _jdataview* table;
    _jrgba brgba, frgba, frgba2;
    double rowheight;
};

extern "C" {
void tapwindow_initclass();
void tapviewer_initclass();

void tapcontroller_show();
void tapcontroller_redraw();
void tapviewer_removeall(); // all watchpoints: a step of undo in each of their patchers
// Null: the newest viewer, when there is one.
void tapviewer_addwiretap(wiretap* x, _tapviewer* viewer);
}
void tapviewer_redraw(_tapviewer* x);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
