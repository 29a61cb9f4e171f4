// Answers menus and dialogs that wait for a key.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <initializer_list>
#include <vector>

// Once one is open.
inline void type(std::initializer_list<int> keys) {
    juce::MessageManager::callAsync([keys = std::vector<int>(keys)] {
        for (int key : keys)
            if (auto* const open = juce::Component::getCurrentlyModalComponent())
                open->keyPressed(juce::KeyPress(key));
    });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
