// Single boxes: their place among all patchers, their caption, and their end. Main thread.
#pragma once

#include "zub/jbox.h"

#ifdef __cplusplus
extern "C" {
#endif

symbol* jbox_get_boxpath(_jbox* box); // its names from the top patcher on; never null
void jbox_show_caption(_jbox* box);
void jbox_hide_caption(_jbox* box);
void jpatcher_deleteobj(_jpatcher* x, _jbox* box); // with its cords, and without undo

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
