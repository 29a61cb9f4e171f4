// What the sidebar beside a patcher goes by: whether it is a help file, and which lesson is worked
// at in it. Hangs on each patcher (patcher/records.h).
#pragma once

#include "patcher/records.h"
#include "zub/base.h"

#include <cstdint>

struct patcherhelp {
    int8_t isfile = 0;
    int8_t sidebarclosed = 0;
};

struct patcherlesson {
    symbol* title = nullptr; // under which the work may be saved
    symbol* file = nullptr;  // what "resumelesson" gets after a crash, with the step
    int64_t step = 0;        // -1: nobody has begun yet
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
