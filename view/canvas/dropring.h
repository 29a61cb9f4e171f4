// What a canvas says of what is dragged over it.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

typedef struct _jdrag _jdrag;

// The ring around one that takes it.

void show_dropring(juce::Component& canvas, bool on);
bool has_dropring(const juce::Component& canvas);

// Says that a view would have taken the drop if it were unlocked.
void patcherview_droprefused(void* view, const _jdrag* drag);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
