// What the object in a box does, for the clue window and for help.
#pragma once

#include <juce_core/juce_core.h>

typedef struct _jbox _jbox;
typedef struct _jpatchline _jpatchline;
struct _patcherview;

juce::String object_digest(_jbox* box); // one line, or empty
juce::String object_clue(_jbox* box);   // also what its ports take and give

// What lies under the mouse: `kind` is one of the HIT_ values. Box and cord may be null.
void write_canvasclue(_patcherview* view, int kind, _jbox* box, _jpatchline* cord, long index);
void clear_canvasclue();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
