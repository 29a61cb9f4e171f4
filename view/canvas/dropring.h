// The ring around a canvas that takes what is dragged over it.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

void show_dropring(juce::Component& canvas, bool on);
bool has_dropring(const juce::Component& canvas);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
