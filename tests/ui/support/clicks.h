// Clicks on a component as its window reports them, whether a display shows that or not.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// In the middle, or at a place in the component. The component may go at the press.
inline void click_on(const juce::Component& c, juce::Point<float> at,
                     int button = juce::ModifierKeys::leftButtonModifier) {
    static juce::int64 now = juce::Time::currentTimeMillis();
    juce::ComponentPeer* const peer = c.getPeer();
    const juce::Point<float> place = peer->getComponent().getLocalPoint(&c, at);
    now += 1000; // no double click
    for (const int buttons : {0, button, 0})
        if (juce::ComponentPeer::isValidPeer(peer))
            peer->handleMouseEvent(juce::MouseInputSource::InputSourceType::mouse, place,
                                   juce::ModifierKeys(buttons), 0, 0, now += 50);
}

inline void click_on(const juce::Component& c,
                     int button = juce::ModifierKeys::leftButtonModifier) {
    click_on(c, c.getLocalBounds().toFloat().getCentre(), button);
}

// From the middle, in some steps.
inline void drag_on(const juce::Component& c, juce::Point<float> way) {
    juce::ComponentPeer* const peer = c.getPeer();
    const juce::Point<float> start =
        peer->getComponent().getLocalPoint(&c, c.getLocalBounds().toFloat().getCentre());
    juce::int64 now = juce::Time::currentTimeMillis();
    const auto send = [&](float part, int button) {
        if (juce::ComponentPeer::isValidPeer(peer))
            peer->handleMouseEvent(juce::MouseInputSource::InputSourceType::mouse,
                                   start + way * part, juce::ModifierKeys(button), 0, 0, now += 50);
    };
    send(0, 0);
    for (const float part : {0.f, 0.4f, 1.f})
        send(part, juce::ModifierKeys::leftButtonModifier);
    send(1, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
