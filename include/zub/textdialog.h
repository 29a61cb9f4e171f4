// Asks the user for a text. Main thread.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// 1 when confirmed, 2 for "No", 0 when cancelled. `typed` gets a new text (sysmem_freeptr), or
// null.
long jdialog_showtext(const char* message, const char* text, long flags, const char** typed);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
