// Hides the mouse's pointer and keeps it on the screen.
#include "ui/HiddenPointer.h"

#include <utility>

HiddenPointer::HiddenPointer(juce::Component& component)
    : where(&component), before(component.getMouseCursor()) {
    component.setMouseCursor(juce::MouseCursor::NoCursor);
}

HiddenPointer::~HiddenPointer() {
    // The pointer is null if the component was deleted before this object; then there is no cursor
    // to restore.
    if (where)
        where->setMouseCursor(before);
}

void HiddenPointer::follow(const juce::MouseEvent& event) {
    // The screen where the button went down, not the one now under the pointer, so the whole drag
    // is measured against the same edges.
    const auto* const display = juce::Desktop::getInstance().getDisplays().getDisplayForPoint(
        event.getMouseDownScreenPosition());
    if (!display)
        return;
    const juce::Rectangle<float> screen = display->totalArea.toFloat();
    const juce::Point<float> place = event.getScreenPosition().toFloat(),
                             middle = screen.getCentre();
    if (!screen.reduced(2).contains(place)) {
        // Asked once per stay at the edge; further events from there just renew the place from
        // which it jumps.
        if (!sentBack)
            juce::MouseInputSource(event.source).setScreenPosition(middle);
        sentBack = place;
    } else if (const auto edge = std::exchange(sentBack, std::nullopt)) {
        // On a screen 1920 wide, it is sent from 1919 to 960. If the next event is at 962, the
        // jump adds 959, so 962 + 959 = 1921 continues the drag. An event nearer to the edge than
        // to the middle shows no such jump, and adds nothing.
        if (place.getDistanceFrom(middle) < place.getDistanceFrom(*edge))
            beyond += *edge - middle;
    }
}

void HiddenPointer::putBack(const juce::MouseEvent& event) {
    if (event.mouseWasDraggedSinceMouseDown())
        juce::MouseInputSource(event.source)
            .setScreenPosition(event.getMouseDownScreenPosition().toFloat());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
