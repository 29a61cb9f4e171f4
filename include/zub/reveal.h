// Leads the user to objects: opens the patcher in which one lives, and marks its box there.
//
// Main thread.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// The view that shows the object's patcher, or null. With `open` it is opened and comes forward.
void* object_reveal(void* x, long open);

// Opens the patcher of the first object and marks the boxes of all for a moment. `text` is ignored.
void object_show(long count, void** objects, const atom* text);
// Opens the patcher of the first object, and the inspector on all.
void object_inspect(long count, void** objects);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
