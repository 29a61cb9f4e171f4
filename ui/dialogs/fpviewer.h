// The box in the File Preferences window that shows the folders in a table.
#pragma once

#include "zub/jbox.h"
#include "zub/jdataview.h"

struct fpviewer {
    _jbox box;
    _jdataview* table;
    double rowheight;
    _jrgba brgba, frgba, frgba2; // rows, those between them, and headers
    object* owner;               // the "filepreferences" object
    void* slots;                 // whose folders they are; null: the application's
};

void fpviewer_initclass();
void fpviewer_build(fpviewer* x, void* slots, bool embedded); // makes the columns
void fpviewer_update(fpviewer* x);                            // rows come and go, and draw again

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
