// Answers menus and dialogs that wait for a key.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <utility>
#include <vector>

// Once one is open.
inline void type(std::vector<int> keys) {
    juce::MessageManager::callAsync([keys = std::move(keys)] {
        for (int key : keys)
            if (auto* const open = juce::Component::getCurrentlyModalComponent())
                open->keyPressed(juce::KeyPress(key));
    });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
