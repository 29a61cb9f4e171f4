// How boxes save the sound files that somebody chose for them. Main thread.
#pragma once

#include "zub/symbol.h"

// The complete name, or null: what a name alone leads to depends on the folder that is in use.
symbol* soundfile_place(void* x, const char* name);
// What to save for a file that was found there. In a patcher's file it begins at the folder of
// that, or is the name alone along the search path, as both can move.
symbol* soundfile_movablename(void* x, symbol* name, symbol* place);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
