// Windows on the desktop that belong to another one: they stay in front of it, are raised with it
// and vanish with it.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// Nothing happens when either has no window of its own on the desktop.
void AssociateWithParent(juce::Component* child, juce::Component* parent);
void DisassociateFromParent(juce::Component* child);
// The keyboard goes to the window that the component's own one belongs to.
void MakeParentKeyWindow(juce::Component* child);

// Asks the window manager to bring a window of any program to the front, with the keyboard.
void activate_window(void* display, unsigned long nativewindow);
// Before it becomes visible: it takes no keyboard then.
void appear_unfocused(juce::Component& window);
// Once it is visible: the window that has the keyboard, of whatever program, lies before it again.
// Not all window managers see to that by themselves.
void stay_behind(juce::Component& window);
// The other window may be one of another program.
void associate_with_window(juce::Component* child, unsigned long nativewindow);

// From now on others may draw into a new window through connections of their own. It is black until
// they do.
void hand_over_window(unsigned long nativewindow);
// Of a window within another one, the server shows no more than this part; in its pixels.
void show_only(unsigned long nativewindow, juce::Rectangle<int> part);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
