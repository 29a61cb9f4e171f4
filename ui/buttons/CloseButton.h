// A round button with a cross. Boxes of the class "closebutton" show one, and so do find bars.
#pragma once

#include "zub/jbox.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>

class CloseButton : public juce::Button {
public:
    explicit CloseButton(const juce::String& name);
    ~CloseButton() override;

    // The box gets "click" with each click, and gives the colours.
    void setOwner(_jbox* box);
    void setColours(juce::Colour, juce::Colour, juce::Colour) { repaint(); }

    void paintButton(juce::Graphics& g, bool isMouseOver, bool isMouseDown) override;

private:
    class CloseButtonBoxListener;
    std::unique_ptr<CloseButtonBoxListener> boxListener;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(CloseButton)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
