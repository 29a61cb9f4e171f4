// Holds thousands of components, in the order in which they lie, and paints those that are to be
// seen without asking the others. None of them is opaque or transformed.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <vector>

class CrowdedLayer : public juce::Component {
public:
    CrowdedLayer();

    // From the bottom, or -1. What is new lies at an end, and what is asked for together lies
    // together.
    int placeOf(const juce::Component* component) const;
    // Before the component is deleted: then the layer would search for it from the bottom. One with
    // the keyboard focus stays until then, as it must not hear that it loses the focus.
    void takeOut(juce::Component& component);

    void childrenChanged() override { areas.clear(); }
    void childBoundsChanged(juce::Component* child) override;

private:
    class Painter;

    int nextWithin(juce::Rectangle<int> area, int from);
    void measure();

    mutable int lastPlace = 0; // that was asked for
    // Where the components are: to look there costs less than to ask each. Those of `together`
    // neighbours share a row that can be skipped at once. Empty when that has to be found out anew;
    // a component that goes from a window that nobody sees isn't reported.
    static constexpr int together = 32;
    std::vector<juce::Rectangle<int>> areas, joined;
    int moves = 0; // since then

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(CrowdedLayer)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
