// Hides the mouse's pointer during a drag that only counts how far the mouse moves. The drag goes
// on beyond the edges of the screen: there the pointer is put back into the middle. Where it can't
// be moved, the drag ends at the edge.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <optional>

class HiddenPointer {
public:
    explicit HiddenPointer(juce::Component& component);
    ~HiddenPointer();
    HiddenPointer(const HiddenPointer&) = delete;

    void follow(const juce::MouseEvent& event);
    void putBack(const juce::MouseEvent& event); // where it was pressed
    // How far the pointer would be from where it is, had the screen no edges.
    juce::Point<float> beyondScreen() const { return beyond; }

private:
    const juce::Component::SafePointer<juce::Component> where;
    const juce::MouseCursor before;             // which the box under it has chosen
    std::optional<juce::Point<float>> sentBack; // the edge from where it comes
    juce::Point<float> beyond;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
