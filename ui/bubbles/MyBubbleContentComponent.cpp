/*
 * Controls how long a bubble lives: it is shown, kept beside a component, hidden and deleted here.
 * It can be shown at a point, or beside a component that it then listens to; in the second case it
 * first checks that no other window is in the way. It deletes itself when that component is
 * deleted or hidden, so it must be created with new, and who keeps a pointer to it must expect it
 * to go.
 */
#include "ui/bubbles/MyBubbleContentComponent.h"

#include <algorithm>
#include <array>
#include <utility>

MyBubbleContentComponent::~MyBubbleContentComponent() {
    // Takes it off the listeners of the followed component, which would otherwise call a deleted
    // object.
    follow(nullptr);
}

void MyBubbleContentComponent::setFadeTimes(int in, int out) {
    fadeInTime = in;
    fadeOutTime = out;
}

void MyBubbleContentComponent::fadeIn() {
    if (fadeInTime >= 1)
        juce::Desktop::getInstance().getAnimator().fadeIn(this, fadeInTime);
    else
        setVisible(true);
    // No countdown starts without a duration, or while the mouse rests on the bubble.
    if (duration > 0 && !mouseIsOver)
        startTimer(duration);
}

// What fades is a picture.
void MyBubbleContentComponent::fadeOutAndDelete() {
    // The animator fades a snapshot in a component of its own, so this one can go at once. Callers
    // must not touch it afterwards.
    if (fadeOutTime > 0)
        juce::Desktop::getInstance().getAnimator().fadeOut(this, fadeOutTime);
    delete this;
}

void MyBubbleContentComponent::showContentAt(int x, int y, const juce::Rectangle<int>& target) {
    setPosition(x, y, target);
    fadeIn();
}

void MyBubbleContentComponent::follow(juce::Component* target) {
    // The old registration ends before the new one starts, so following the same component again
    // doesn't register twice.
    if (juce::Component* const before = std::exchange(followed, target))
        before->removeComponentListener(this);
    if (target)
        target->addComponentListener(this);
}

// Whether a window lies there that is in front of the one into which the bubble points.
bool MyBubbleContentComponent::isPlaceTaken() const {
    // Covers the bubble's bounds as well, so the position has to be set before this is asked.
    const juce::Rectangle<int> place = getScreenBounds().getUnion(followed->getScreenBounds());
    const juce::Component* const window = followed->getTopLevelComponent();
    const juce::Desktop& desktop = juce::Desktop::getInstance();
    // The desktop lists its windows from back to front. Going backwards, the search ends at the
    // target's window, since what lies behind that can't cover it. Other bubbles don't count.
    for (int i = desktop.getNumComponents() - 1; i >= 0; --i) {
        const juce::Component* const other = desktop.getComponent(i);
        if (other == window)
            break;
        if (other->isShowing() && !dynamic_cast<const MyBubbleComponent*>(other) &&
            other->getScreenBounds().intersects(place))
            return true;
    }
    return false;
}

// Whether no other window lies over one of its corners.
bool MyBubbleContentComponent::isTargetUncovered(bool wasShown) {
    const juce::Rectangle<int> target = followed->getScreenBounds();
    const juce::Point<int> corners[] = {target.getTopLeft(), target.getTopRight(),
                                        target.getBottomLeft(), target.getBottomRight()};
    bool self = false, childrenToo = false;
    getInterceptsMouseClicks(self, childrenToo);
    // Lets the search for components look through this bubble, which may lie over the target. The
    // previous setting is put back right after.
    setInterceptsMouseClicks(false, false);
    std::array<juce::Component*, 4> found;
    std::transform(std::begin(corners), std::end(corners), found.begin(),
                   [](juce::Point<int> corner) {
                       return juce::Desktop::getInstance().findComponentAt(corner);
                   });
    setInterceptsMouseClicks(self, childrenToo);
    if (wasShown && std::find(found.begin(), found.end(), this) != found.end())
        return true;
    const juce::ComponentPeer* const window = followed->getPeer();
    // Each corner must hit something in the target's native window; finding nothing there counts
    // as covered.
    return std::all_of(found.begin(), found.end(),
                       [=](const juce::Component* c) { return c && c->getPeer() == window; });
}

bool MyBubbleContentComponent::showContentAt(juce::Component* target) {
    const bool wasShown = followed != nullptr;
    // Both values are needed from before follow changes the followed component.
    const bool stays = target && target == followed && isVisible();
    if (target != followed)
        follow(target);
    // Null ends the following but leaves the visibility as it is.
    if (!target)
        return false;
    setPosition(target->getScreenBounds()); // another text has its own size
    // A bubble that stays on its target skips the test of the corners, but not the other two.
    if (!juce::Process::isForegroundProcess() || isPlaceTaken() ||
        (!stays && !isTargetUncovered(wasShown))) {
        // Hidden, not deleted, so a later call can show it again.
        stopTimer();
        setVisible(false);
        return false;
    }
    // For a bubble that stays, this restarts the countdown. The result is true just when it newly
    // appears, so false doesn't mean hidden.
    fadeIn();
    return !stays;
}

void MyBubbleContentComponent::updatePosition() {
    if (followed)
        setPosition(followed->getScreenBounds());
}

// --- The mouse rests on it

void MyBubbleContentComponent::mouseEnter(const juce::MouseEvent&) {
    mouseIsOver = true;
    stopTimer();
}

void MyBubbleContentComponent::mouseExit(const juce::MouseEvent&) {
    mouseIsOver = false;
    // The whole duration starts again, not what was left of it.
    if (duration >= 1)
        startTimer(duration);
}

// --- The component that it follows goes

void MyBubbleContentComponent::componentBeingDeleted(juce::Component&) {
    // The component still exists during this call, so the destructor can take itself off its
    // listeners.
    delete this;
}

void MyBubbleContentComponent::componentVisibilityChanged(juce::Component& c) {
    if (!c.isVisible())
        delete this;
}

void MyBubbleContentComponent::componentParentHierarchyChanged(juce::Component& c) {
    // Considers the parents too: moving to another visible parent keeps the bubble, being taken
    // off the screen ends it.
    if (!c.isShowing())
        delete this;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
