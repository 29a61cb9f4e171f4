// The box in the MIDI Setup window that shows the ports in a table, and changes them.
#pragma once

#include "zub/jbox.h"
#include "zub/jdataview.h"

struct DeviceRows;

struct deviceviewer {
    _jbox box;
    _jdataview* table;
    double rowheight;
    DeviceRows* rows;
};

void deviceviewer_initclass();
deviceviewer* deviceviewer_current(); // the newest one, or null
void deviceviewer_refill(deviceviewer* x);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
