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

// These open the patcher of the first object.
void object_show(long count, void** objects, const atom* text); // and flashes all. A string object
                                                                // goes along as a text, or null
void object_inspect(long count, void** objects);                // and opens the inspector on all

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
