// While one of these lives, new boxes are what their records say, to the last digit: undo brings
// back what was here before. Otherwise a box grows until its text fits, as the machine that wrote
// the file may have had other fonts, and a parameter's box gets a name.
//
// One has to live while the records are written, too. Main thread.
#pragma once

#include "patcher/boxes/boxmode.h"

using Restoring = BoxMode<struct RestoringKind>;

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
