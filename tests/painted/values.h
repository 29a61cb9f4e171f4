#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// The attributes in which a window, its view and its patcher differ from those of a new patcher,
// which has to be open, too. Empty when there is no such window.
juce::StringArray values_of_window(const juce::String& title);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
