// The canvas of a view in a window that no display shows. Its mouse takes the whole way, through
// all components that lie on the canvas.
//
//     OffscreenWindow window(view);
//     window.press({20, 15}); // in pixels
//     window.release({20, 15});
#pragma once

#include "tests/ui/support/OffscreenPeer.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"

#include <utility>

class OffscreenWindow {
public:
    explicit OffscreenWindow(_patcherview* view) {
        window.setSize(view->canvas->getWidth(), view->canvas->getHeight());
        window.addAndMakeVisible(view->canvas);
        window.addToDesktop(0);
        window.setVisible(true);
    }

    void press(juce::Point<float> at, int buttons = juce::ModifierKeys::leftButtonModifier) {
        send(at, buttons);
    }
    void move(juce::Point<float> at) { send(at, 0); }
    void release(juce::Point<float> at) { send(at, 0); }
    void click(juce::Point<float> at) {
        move(at);
        press(at);
        send(at, 0, 50); // soon: who holds a button doesn't click
    }
    void double_click(juce::Point<float> at) {
        move(at);
        send(at, juce::ModifierKeys::leftButtonModifier);
        for (const int buttons : {0, (int)juce::ModifierKeys::leftButtonModifier, 0})
            send(at, buttons, 50);
    }
    // As far as the system says. Up is positive.
    void wheel(juce::Point<float> at, float x, float y, int keys = 0) {
        const juce::ModifierKeys before =
            std::exchange(juce::ModifierKeys::currentModifiers, juce::ModifierKeys(keys));
        window.peer().handleMouseWheel(juce::MouseInputSource::InputSourceType::mouse, at,
                                       now += 10, {x, y, false, false, false});
        juce::ModifierKeys::currentModifiers = before;
    }
    void pinch(juce::Point<float> at, float factor) {
        window.peer().handleMagnifyGesture(juce::MouseInputSource::InputSourceType::mouse, at,
                                           now += 10, factor);
    }
    // Whether something wanted to be painted since the last call. It is, then.
    bool take_repaints() {
        const bool any = !window.peer().dirty.isEmpty();
        window.peer().performAnyPendingRepaintsNow();
        return any;
    }
    juce::Component* under(juce::Point<float> at) { return window.getComponentAt(at); }

private:
    void send(juce::Point<float> at, int buttons, int later = 1000) { // no double clicks
        now += later;
        window.peer().handleMouseEvent(juce::MouseInputSource::InputSourceType::mouse, at,
                                       juce::ModifierKeys(buttons), 0, 0, now);
    }

    Offscreen<juce::Component> window;
    juce::int64 now = juce::Time::currentTimeMillis();
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
