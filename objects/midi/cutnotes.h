// Notes end when an edit takes away what would have ended them. Main thread.
#pragma once

#include "objects/midi/heldkeys.h"

struct _dictionary;

// Whether a cord leads to the object's first inlet, also from outside of its patcher.
bool has_source(void* x);

// A cord goes, perhaps with the object that it came from: the notes that it carried end where it
// led, once the edit is over. The message's selector; null: bytes. An object that sends there by
// then and answers "holdsnote" (status, number) with 1 ends that one itself.
void end_notes_behind(void* line, const heldkeys& held, symbol* selector = nullptr);

// What an object holds goes over to the one that the same edit makes in its place, as packing does.
// When undo brings it back later, its notes have ended.
void append_held(_dictionary* d, const heldkeys& held);
heldkeys take_held(_dictionary* d);
long this_edit(); // its number

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
