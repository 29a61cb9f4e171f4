// A bubble that comes and goes by itself: after a while, during which the mouse doesn't rest on it,
// or together with the component that it follows. It deletes itself, so hold it by a weak
// reference.
#pragma once

#include "ui/bubbles/MyBubbleComponent.h"

class MyBubbleContentComponent : public MyBubbleComponent,
                                 private juce::ComponentListener,
                                 private juce::Timer {
public:
    ~MyBubbleContentComponent() override;

    void setFadeTimes(int in, int out);                             // milliseconds
    void setDuration(int milliseconds) { duration = milliseconds; } // 0: until told

    void showContentAt(int x, int y, const juce::Rectangle<int>& target);
    // Follows the component from now on. False when it did already, or when nobody could see it.
    bool showContentAt(juce::Component* target);
    void fadeIn();
    void fadeOutAndDelete();
    void updatePosition();

    void mouseEnter(const juce::MouseEvent&) override;
    void mouseExit(const juce::MouseEvent&) override;

private:
    void follow(juce::Component* target);
    bool isPlaceTaken() const;
    bool isTargetUncovered(bool wasShown);

    void timerCallback() override { fadeOutAndDelete(); }
    void componentMovedOrResized(juce::Component&, bool, bool) override { updatePosition(); }
    void componentBeingDeleted(juce::Component&) override;
    void componentVisibilityChanged(juce::Component&) override;
    void componentParentHierarchyChanged(juce::Component&) override;

    int fadeInTime = 0, fadeOutTime = 0, duration = 0;
    bool mouseIsOver = false;
    juce::Component* followed = nullptr; // it tells when it goes
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
