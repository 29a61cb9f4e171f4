// A round button that plays and pauses, with a ring that shows how far the sound has come.
//
// A click sends its owner "resume" (symbol* identifier, PlayCircleComponent*) or "pause" (). The
// list or the view that shows the circle deletes it: everybody else keeps a SafePointer, and looks
// whether its identifier is still the one that plays.
#pragma once

#include "browser/windows/lists/PreviewComponent.h"

class PlayCircleComponent : public PreviewComponent {
public:
    explicit PlayCircleComponent(void* toTell) : owner(toTell) {
        setMouseClickGrabsKeyboardFocus(false); // one listens while one types
    }

    void setState(int newState); // 0 shows the triangle, others the bars
    void setProgress(double newProgress);
    void reset();
    int getState() const { return state; }
    double getProgress() const { return progress; }

    void initializePreview() override;
    void mouseDown(const juce::MouseEvent& event) override;
    void mouseUp(const juce::MouseEvent& event) override;
    void paint(juce::Graphics& g) override;

private:
    void* const owner;
    bool pressed = false;
    int state = 0;
    double progress = 0; // from 0 to 1

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(PlayCircleComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
