// Tells what floats beside a window of clicks outside it, so that it can close itself. The window
// is covered, and the click that reaches the cover does nothing else. Toolbars, title and menus
// stay free: there, and in other windows, a click does its work first.
//
// A receiver gets "clickinscreen", and may free the window in answer. It stays until it is removed.
#pragma once

#include "zub/base.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <vector>

class PatcherFrameComponent;

class ClickScreen : private juce::MouseListener, private juce::ComponentListener {
public:
    static ClickScreen& of(PatcherFrameComponent& frame); // made on first use; goes with the frame

    explicit ClickScreen(PatcherFrameComponent& aroundWindow);
    ~ClickScreen() override;

    void add(object* receiver);
    void remove(object* receiver);
    bool dismiss(); // as a click there does; false when nothing floats

private:
    void mouseDown(const juce::MouseEvent& event) override; // anywhere in the program
    void mouseUp(const juce::MouseEvent& event) override;
    void componentMovedOrResized(juce::Component&, bool, bool) override { layOut(); }
    void componentBeingDeleted(juce::Component& component) override;
    void layOut();
    void tellThoseBefore(int click);

    struct Receiver {
        object* x;
        int click; // that opened it, counted from the start of the program
    };

    PatcherFrameComponent& frame;
    std::vector<Receiver> receivers;
    juce::Component cover;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ClickScreen)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
