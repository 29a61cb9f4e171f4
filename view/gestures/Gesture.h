// What the mouse does on a canvas from a press to its release. Each kind of gesture is a class of
// its own; the canvas holds the one in progress, and tells it what happens:
//
//     canvas.begin<Marquee>(event);
//
// Whatever ends a gesture destroys it. So what it opened (an undo step, a component, a hidden
// pointer) is closed in its destructor.
#pragma once

#include "view/canvas/PatcherComponent.h"

class Gesture {
public:
    explicit Gesture(PatcherComponent& patcherComponent);
    virtual ~Gesture();
    Gesture(const Gesture&) = delete;

    virtual void drag(const juce::MouseEvent&) {}
    virtual void finish(const juce::MouseEvent&) {} // the button was released
    // Escape, the end of the canvas, or whoever wants it: takes back what isn't finished.
    virtual void cancel() {}
    virtual void forget(const void* /*boxOrCord*/) {} // which is going away
    virtual void viewMoved() {}                       // other boxes are in sight

    // An edit keeps keys and commands away while it lasts. Playing a box doesn't.
    virtual bool isEdit() const { return true; }
    // Goes on after the release, without a button, until it is pressed again.
    virtual bool goesOn() const { return false; }
    virtual void press(const juce::MouseEvent&) {}

protected:
    // Messages to boxes may end the canvas; the gesture lives until its function has returned.
    const juce::Component::SafePointer<PatcherComponent> canvas;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
