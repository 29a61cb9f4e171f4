// How things that float over the desktop look: the edge, the corners and the shadow of menus.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// A dialog paints its own shadow, in a window that is larger by this on all sides. 0 without a
// compositing desktop: then it has none, and square corners.
int get_roomforshadow();
void paint_floating(juce::Graphics& g, juce::Rectangle<int> area, juce::Colour fill);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
