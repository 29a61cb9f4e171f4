// Lets the user drag a component away as a thing of the program.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// Whether something can be dragged from there now. Ask it before the two below: each mouse move of
// a drag comes here, too.
bool can_drag_from(juce::Component& source);

// `text` stands for the drag (jdrag.h). Nothing happens without one, outside a drag container, and
// while something is dragged already.
void drag_picture(juce::Component& source, const juce::MouseEvent& event, const juce::String& text,
                  juce::Image picture);

// The component on a plain ground, as large as given.
juce::Image picture_of(juce::Component& component, int width, int height);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
