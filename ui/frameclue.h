// What the clue window says while the mouse is over a part of a window, such as a tab.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// `item` is one of the group "frame" in zubclues.json.
void set_frameclue(juce::Component& component, const char* item);
void set_frameclue_within(juce::Component& component, const char* item); // over its parts, too

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
