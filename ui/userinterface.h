// Brings JUCE's side of the user interface up and down: the look of its widgets, the program's own
// fonts, and the event contexts of what JUCE starts.
#pragma once

#include "patcher/views/activewindow.h"

extern "C" {
void patcherview_initjuce();
void patcherview_uninitjuce(); // also ends JUCE's part in the process
// Brings changed colours to the windows that are there, which otherwise waits for the next
// messages.
void interface_takecolors();

// The class of window objects.
void jwind_initclass();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
