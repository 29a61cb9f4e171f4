#include "ui/windows/WindowFollower.h"

WindowFollower::WindowFollower(juce::Component* followingComponent,
                               juce::Component* followedComponent, int followedEdges)
    : follower(followingComponent), target(followedComponent->getTopLevelComponent()),
      edges(followedEdges) {
    target->addComponentListener(this);
    takeDistance();
}

WindowFollower::~WindowFollower() {
    if (target)
        target->removeComponentListener(this);
}

juce::Point<int> WindowFollower::getCorner() const {
    const juce::Rectangle<int> window = target->getBounds();
    return {edges & leftEdge ? window.getX() : window.getRight(),
            edges & topEdge ? window.getY() : window.getBottom()};
}

void WindowFollower::takeDistance() {
    if (follower && target)
        distance = follower->getPosition() - getCorner();
}

void WindowFollower::componentMovedOrResized(juce::Component&, bool, bool) {
    if (!follower)
        return;
    const juce::Point<int> place = getCorner() + distance, now = follower->getPosition();
    follower->setTopLeftPosition(edges & (leftEdge | rightEdge) ? place.x : now.x,
                                 edges & (topEdge | bottomEdge) ? place.y : now.y);
}

// The window manager raises both. The framework, which looks for what is under the mouse from the
// front to the back, only has to hear of it: to ask for more would make the follower active. While
// a dialog is open, the framework would raise that instead, and be heard here again when the
// followed window is the dialog.
void WindowFollower::componentBroughtToFront(juce::Component&) {
    if (!follower || !follower->isOnDesktop())
        return;
    const juce::Component* const dialog = juce::Component::getCurrentlyModalComponent();
    if (dialog && dialog->getTopLevelComponent() != follower)
        return;
    if (juce::ComponentPeer* const peer = follower->getPeer())
        peer->handleBroughtToFront();
}

void WindowFollower::componentVisibilityChanged(juce::Component&) {
    if (follower)
        follower->setVisible(target->isShowing());
}

void WindowFollower::componentBeingDeleted(juce::Component&) {
    target->removeComponentListener(this);
    target = nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
