// The shadow below a popup menu.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// It follows the window of the menu, and goes with it. Without a compositing desktop, through which
// nothing shows, there is none.
void give_shadow(juce::Component& menu, const juce::DropShadow& shadow);

// The rest of the window, where it only paints its own shadow, leaves clicks to what lies below.
void take_clicks_in(juce::Component& window, juce::Rectangle<int> area);

// Where windows can't be transparent: cuts the window to a path, which has one part in each row.
void cut_window(juce::Component& window, const juce::Path& shape);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
