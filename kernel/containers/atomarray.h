// What the kernel alone uses of the atom array.
#pragma once

#include "zub/atomarray.h"

extern "C" {
void atomarray_init(); // makes and registers the class
void atomarray_free(_atomarray* x);
long atomarray_setatoms64(_atomarray* x, long ac, atom* av);
long atomarray_getatoms64(_atomarray* x, long* ac, atom** av);
long atomarray_setindex(_atomarray* x, long index, atom* a);
void atomarray_insertatom(_atomarray* x, atom* a); // at the front

// Moves the atoms behind `index` one place without changing the count: toward the front (negative
// direction) over the atom there, or toward the end, which doubles it. Then set the free place.
long atomarray_shift(_atomarray* x, long index, long direction);

long atomarray_serializeblob(_atomarray* x, char*** text); // a new handle with JSON text
long atomarray_deserializeblob(_atomarray* x, long length, const char* text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
