// Toolbars that aren't kept in place. One comes over the canvas when the pointer rests at its edge,
// and goes after it; not during a drag, and not while a menu is open.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <array>

class PatcherFrameComponent;
class PatcherToolbarComponent;

class SlidingToolbars : private juce::MouseListener, private juce::Timer {
public:
    explicit SlidingToolbars(PatcherFrameComponent& frameComponent);
    ~SlidingToolbars() override;

    void setToolbar(int side, PatcherToolbarComponent* toolbar); // null: none slides there
    void layOut();                                               // the frame has another size

    void show(int side);
    void keep() { kept = true; } // until it is let go, or the pointer has been on it
    void letGo() { kept = false; }
    void hide();
    bool isShown(int side) const { return side == shown; }

private:
    void mouseMove(const juce::MouseEvent& event) override;
    void mouseExit(const juce::MouseEvent& event) override;
    void timerCallback() override;
    int getSideAt(juce::Point<int> position) const; // or -1
    juce::Rectangle<int> getPlace(int side) const;

    PatcherFrameComponent& frame;
    std::array<PatcherToolbarComponent*, 4> toolbars{};
    int shown = -1;
    int awaited = -1; // the pointer rests at its edge
    bool kept = false;
    juce::uint32 lastInside = 0;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(SlidingToolbars)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
