// Patchers with many object boxes, 25 in each row, and cords.
#pragma once

#include "view/patcherview.h"

#include <juce_gui_basics/juce_gui_basics.h>

// The cords lead to boxes far away, or with `near` to the next row: with `across`, too, to its other
// side.
_jpatcher* new_crowd(int boxes, int cords, bool near, bool across = false);
_patcherview* open_window(_jpatcher* patcher);                     // on the screen
_patcherview* new_canvas(_jpatcher* patcher);                      // a view without a window
_patcherview* new_canvas(int boxes, int cords, bool near = false);

// The left button is down at that place of the component.
juce::MouseEvent event_at(juce::Component& content, float x, float y);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
