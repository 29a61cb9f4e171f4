// A map that is looked up in both directions. It has no lock of its own; its tables lock per slot
// unless it is read-only.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct _quickmap _quickmap;

_quickmap* quickmap_new(void);
long quickmap_add(_quickmap* x, void* p1, void* p2);
long quickmap_drop(_quickmap* x, void* p1, void* p2);
long quickmap_lookup_key1(_quickmap* x, void* p1, void** p2);
long quickmap_lookup_key2(_quickmap* x, void* p2, void** p1);
void quickmap_readonly(_quickmap* x, long readonly);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
