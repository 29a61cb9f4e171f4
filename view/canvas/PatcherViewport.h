// The scrolling window onto a canvas.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class PatcherComponent;

class PatcherViewport : public juce::Viewport, private juce::Timer {
public:
    explicit PatcherViewport(PatcherComponent& patcherComponent);
    ~PatcherViewport() override;

    // Where the view is going, while it moves there.
    int getViewPositionX() const { return endTime ? target.x : juce::Viewport::getViewPositionX(); }
    int getViewPositionY() const { return endTime ? target.y : juce::Viewport::getViewPositionY(); }
    void setViewPosition(int x, int y);
    void setViewPosition(int x, int y, int milliseconds); // 0: at once

    void constrainVisibleArea();
    void setConstrainViewPosition(bool on) { constrain = on; }
    void notifyLocked() { repaint(); }

    void paint(juce::Graphics& g) override;
    bool keyPressed(const juce::KeyPress& key) override;
    void visibleAreaChanged(const juce::Rectangle<int>& area) override;

    void timerCallback() override;

private:
    PatcherComponent& canvas;
    juce::uint32 endTime = 0; // of a scroll that is under way
    juce::Point<int> target;
    bool constrain = true;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(PatcherViewport)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
