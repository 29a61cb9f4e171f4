// Lies over a component in a colour, while a patcher is disabled or a device frozen. It takes the
// clicks, unless its maker lets them pass. Its maker adds it to the component, which may go first.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class PatcherComponentDisableScreen : public juce::Component, private juce::ComponentListener {
public:
    PatcherComponentDisableScreen(juce::Component& watchedComponent, juce::Colour overlay);
    ~PatcherComponentDisableScreen() override;

    void setColour(juce::Colour overlay);
    void paint(juce::Graphics& g) override { g.fillAll(colour); }

private:
    void componentMovedOrResized(juce::Component& c, bool wasMoved, bool wasResized) override;

    const SafePointer<juce::Component> watched;
    juce::Colour colour;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(PatcherComponentDisableScreen)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
