// What only the system itself calls of the functions for older plug-ins.
#pragma once

#include "zub/legacy.h"

extern "C" {
void zubversion_set(long number);
void* vpatcher_new(long x1, long y1, long x2, long y2);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
