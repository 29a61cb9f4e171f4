// More ways to lead the user to objects.
#pragma once

#include "zub/reveal.h"

extern "C" {
// The patcher in which a box or an object lives. Null for what has none. Any thread.
void* object_patcher(void* x);

void object_show_ifvisible(long count, void** objects, const atom* text); // opens nothing
// Opens the patcher of the first object and selects its box, unlocked.
void object_select(void** objects);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
