// The 56 colours that the user keeps in the colour panel. They are read when the first panel asks
// for them, and written soon after they change.
//
// A file of them is a dictionary: "swatches" holds dictionaries with "color", four numbers.
#pragma once

#include "zub/geometry.h"

enum { SWATCH_COUNT = 56 };

extern "C" {
void swatches_init();
void swatches_shutdown();
const _jrgba* swatches_get(long index);
void swatches_set(long index, const _jrgba* color);

// 0, or -1 when there is no such file; the colours stay then. What the file lacks stays, too.
long swatches_read(const char* filename, short path);
long swatches_write(const char* filename, short path);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
