// What the mouse does on a canvas from a press to its release. Each kind of gesture is a class of
// its own; the canvas holds the one in progress, and tells it what happens:
//
//     class Marquee : public Gesture {
//     public:
//         using Gesture::Gesture;
//         void drag(const juce::MouseEvent& event) override; // draws it
//         void finish(const juce::MouseEvent& event) override; // selects what lies in it
//     };
//     canvas.begin(std::make_shared<Marquee>(canvas));
//
// Whatever ends a gesture destroys it. So what it opened (an undo step, a component, a hidden
// pointer) is closed in its destructor.
#pragma once

#include "view/PatcherComponent.h"

class Gesture {
public:
    explicit Gesture(PatcherComponent& patcherComponent);
    virtual ~Gesture();
    Gesture(const Gesture&) = delete;

    virtual void drag(const juce::MouseEvent&) {}
    virtual void finish(const juce::MouseEvent&) {} // the button was released
    // Another press, the end of the canvas, or whoever wants it: takes back what isn't finished.
    virtual void cancel() {}
    virtual void forget(const void* /*boxOrCord*/) {} // which is going away

protected:
    // Messages to boxes may end the canvas; the gesture lives until its function has returned.
    const juce::Component::SafePointer<PatcherComponent> canvas;
};
