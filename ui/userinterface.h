// Brings JUCE's side of the user interface up and down: the look of its widgets, the program's own
// fonts, and the event contexts of what JUCE starts.
#pragma once

extern "C" {
void patcherview_initjuce();
void patcherview_uninitjuce(); // also ends JUCE's part in the process
// Brings changed colours to the windows that are there, which otherwise waits for the next
// messages.
void interface_takecolors();

// The class of window objects.
void jwind_initclass();
// The window object that the user works in, or null. Floating ones may be in front of it.
void* interface_gettopwindow();
void* interface_gettopnonfloatingwindow();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
