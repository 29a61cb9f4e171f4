// Plays a box with the mouse.
#include "view/gestures/PlayBox.h"

#include "kernel/object/symbol_literal.h"
#include "zub/jbox.h"

PlayBox::PlayBox(PatcherComponent& patcherComponent, _jbox* pressed)
    : Gesture(patcherComponent), box(pressed) {
}

// Focus, listeners and the box are served in this order. Each call may delete the box or the
// canvas, hence the tests in between. The pointer is set up before the box hears of the press.
void PlayBox::press(const juce::MouseEvent& event) {
    canvas->focusPressed(box);
    if (canvas && box)
        canvas->tellListeners(box, "boxmousedown"_sym, event);
    if (!canvas || !box)
        return;
    if (box->mousedragdelta && canvas->getContentComponent().isShowing())
        pointer.emplace(canvas->getContentComponent());
    canvas->sendMouse(box, "mousedown"_sym, event);
}

void PlayBox::drag(const juce::MouseEvent& event) {
    // Follows first, so that tell passes on how far this very movement went beyond the screen.
    if (pointer && box)
        pointer->follow(event);
    tell("boxmousedrag"_sym, "mousedrag"_sym, event);
}

void PlayBox::finish(const juce::MouseEvent& event) {
    tell("boxmouseup"_sym, "mouseup"_sym, event);
    // Comes after tell, which still reads the pointer.
    if (pointer && canvas)
        pointer->putBack(event);
}

void PlayBox::forget(const void* boxOrCord) {
    if (box == boxOrCord)
        box = nullptr;
}

void PlayBox::tell(symbol* listeners, symbol* selector, const juce::MouseEvent& event) {
    // Read once, so that listeners and box get the same offset. Without a hidden pointer it is
    // zero.
    const juce::Point<float> beyond = pointer ? pointer->beyondScreen() : juce::Point<float>();
    if (canvas && box)
        canvas->tellListeners(box, listeners, event, beyond);
    if (canvas && box)
        canvas->sendMouse(box, selector, event, beyond);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
