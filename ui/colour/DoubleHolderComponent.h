// Two ways to show one thing, over the same area. Whoever made them shows one and hides the other.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>

class DoubleHolderComponent : public juce::Component {
public:
    // Takes both over.
    DoubleHolderComponent(juce::Component* firstChild, juce::Component* secondChild)
        : first(firstChild), second(secondChild) {
        addChildComponent(*first);
        addChildComponent(*second);
    }

    void resized() override {
        first->setBounds(getLocalBounds());
        second->setBounds(getLocalBounds());
    }

private:
    const std::unique_ptr<juce::Component> first, second; // the second goes first

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(DoubleHolderComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
