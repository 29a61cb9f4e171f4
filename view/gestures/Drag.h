// A press that becomes a drag once the mouse is some pixels away, and then counts from the press.
// While it rests at an edge of the view, the view scrolls.
#pragma once

#include "view/gestures/Gesture.h"

class Drag : public Gesture {
public:
    Drag(PatcherComponent& patcherComponent, const juce::MouseEvent& press);

    void drag(const juce::MouseEvent& event) override;
    void finish(const juce::MouseEvent& event) override;

protected:
    virtual void begin(const juce::MouseEvent&) {}
    virtual void moveTo(juce::Point<double> place, const juce::MouseEvent& event) = 0;
    virtual void drop(const juce::MouseEvent&) {}
    virtual void click(const juce::MouseEvent&) {} // released without a drag
    virtual bool scrolls() const { return true; }

    const juce::Point<double> start; // on the canvas, as `place`
    bool dragging = false;

private:
    void scrollAtEdge(const juce::MouseEvent& event);

    const _rect seenBefore;
    const long stepBefore; // the last step of undo
    const juce::Point<int> startOnScreen;
    juce::Point<int> lastOnScreen;
    juce::uint32 atEdgeSince = 0; // 0: it isn't there
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
