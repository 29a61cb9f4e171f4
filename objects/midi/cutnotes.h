// Notes end when an edit takes away what would have ended them. Main thread.
#pragma once

#include "objects/midi/heldkeys.h"

// Whether a cord leads to the object's first inlet, also from outside of its patcher.
bool has_source(void* x);

// A cord goes, perhaps with the object that it came from: the notes that it carried end where it
// led, once the edit is over.
void end_notes_behind(void* line, const heldkeys& held);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
