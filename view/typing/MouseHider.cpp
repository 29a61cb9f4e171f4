/*
 * Hides the pointer at a keystroke and brings it back at a movement, a click or a long pause.
 * Hiding starts a global mouse listener and a timer, and showCursor() undoes both; `hidden` keeps
 * the two steps paired.
 */
#include "view/typing/MouseHider.h"

static juce::MouseInputSource mouse() {
    return juce::Desktop::getInstance().getMainMouseSource();
}

MouseHider& MouseHider::getInstance() {
    if (!instance)
        instance = new MouseHider;
    return *instance;
}

MouseHider::~MouseHider() {
    showCursor();
    instance = nullptr;
}

void MouseHider::hideUntilMouseMoves(juce::uint32 now) {
    // Renewed even while hidden, so that the pause counts from the last keystroke.
    typedAt = now;
    if (hidden)
        return;
    juce::Desktop::getInstance().addGlobalMouseListener(this);
    place = mouse().getScreenPosition();
    mouse().hideCursor();
    startTimer(200);
    hidden = true;
}

void MouseHider::showIfMoved() {
    // Measured from where the pointer was hidden, so slow steps add up.
    if (mouse().getScreenPosition().getDistanceFrom(place) > 3)
        showCursor();
}

void MouseHider::showAfterPause(juce::uint32 now) {
    constexpr juce::uint32 pause = 10000;
    // Unsigned, so it survives the counter's wrap: from 4294967290 to 10 is 16 ms.
    if (now - typedAt > pause)
        showCursor();
}

void MouseHider::timerCallback() {
    showAfterPause(juce::Time::getMillisecondCounter());
    showIfMoved();
}

void MouseHider::showCursor() {
    if (!hidden)
        return;
    juce::Desktop::getInstance().removeGlobalMouseListener(this);
    mouse().revealCursor();
    stopTimer();
    hidden = false;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
