// Whoever typed into a row of a list goes on with the list. When nobody has the keys they go to the
// patcher, where arrows move the selected boxes and "Delete" takes them away. But whoever clicked
// at another window or program meanwhile types there.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

inline void take_keys_after_editing(juce::Component& list) {
    const juce::ComponentPeer* const window = list.getPeer();
    if (window && window->isFocused() && list.getWantsKeyboardFocus() &&
        !juce::Component::getCurrentlyFocusedComponent())
        list.grabKeyboardFocus();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
