// Keeps a component at its place beside a window while that window moves. It shows and hides it
// with the window, too.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class WindowFollower : private juce::ComponentListener {
public:
    // Of the window, from which the distance is kept. Along an axis without one, the follower stays
    // where it is; with both, the first counts.
    enum Edges { leftEdge = 1, rightEdge = 2, topEdge = 4, bottomEdge = 8 };

    WindowFollower(juce::Component* followingComponent, juce::Component* followedComponent,
                   int followedEdges);
    ~WindowFollower() override;

    juce::Component* getTarget() const { return target; } // null once it is gone
    void setEdges(int followedEdges) {
        edges = followedEdges;
        takeDistance();
    }
    void takeDistance(); // after the follower was moved by other means

private:
    juce::Point<int> getCorner() const;
    void componentMovedOrResized(juce::Component&, bool, bool) override;
    void componentBroughtToFront(juce::Component&) override;
    void componentVisibilityChanged(juce::Component&) override;
    void componentBeingDeleted(juce::Component&) override;

    const juce::WeakReference<juce::Component> follower;
    juce::WeakReference<juce::Component> target;
    int edges;
    juce::Point<int> distance;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(WindowFollower)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
