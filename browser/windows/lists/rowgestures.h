// What lists and grids do alike with the rows that another object supplies: a menu, a drag, and the
// numbers of the selected ones as atoms.
#pragma once

#include "zub/base.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <functional>
#include <utility>

// The items that a supplier wrote, as an array for sysmem_freeptr, which is freed here. They open
// under the mouse. Answers the chosen one, from 1; 0: none. The caller may be gone by then.
int choose_item(long count, symbol** items);

// The text that stands for a drag of the objects that `get` answers for the rows; null ones are
// left out. Empty without any.
juce::String drag_of_rows(const juce::SparseSet<int>& rows, const std::function<object*(int)>& get);

// As the attribute "selected" has them. The atoms may name rows that aren't there.
long give_rows(const juce::SparseSet<int>& rows, long* count, atom** atoms);
juce::SparseSet<int> rows_named(long count, const atom* atoms);

// For components that others may delete when they hear that the mouse has come: the framework still
// writes to a component after its mouseEnter. The move that always follows can tell instead.
class MouseArrival {
public:
    void enter() { untold = true; }
    bool isNews() { return std::exchange(untold, false); }

private:
    bool untold = false;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
