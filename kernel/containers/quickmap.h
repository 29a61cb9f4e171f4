// What the kernel alone uses of the quick map.
#pragma once

#include "zub/quickmap.h"

extern "C" {
void quickmap_initclass(); // makes and registers the class

// As quickmap_lookup_key2, but without an exact match it takes the smallest second key above p2
// (none of them negative). `matched` receives the key found, or p2.
long quickmap_lookup_key2_approximate(_quickmap* x, void* p2, void** p1, void** matched);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
