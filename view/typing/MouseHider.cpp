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

void MouseHider::hideUntilMouseMoves() {
    if (hidden)
        return;
    juce::Desktop::getInstance().addGlobalMouseListener(this);
    place = mouse().getScreenPosition();
    mouse().hideCursor();
    startTimer(200);
    hidden = true;
}

void MouseHider::showIfMoved() {
    if (mouse().getScreenPosition().getDistanceFrom(place) > 3)
        showCursor();
}

void MouseHider::showCursor() {
    if (!hidden)
        return;
    juce::Desktop::getInstance().removeGlobalMouseListener(this);
    mouse().revealCursor();
    stopTimer();
    hidden = false;
}
