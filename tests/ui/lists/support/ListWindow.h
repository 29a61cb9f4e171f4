// Shows a list in a window that nobody sees, and plays the mouse there.
//
//     ListWindow window(list, 200, 100);
//     window.click(50, 30);
#pragma once

#include "tests/ui/support/OffscreenPeer.h"

#include <string>

// What of it wants to be painted anew since the last call.
inline std::string repainted(const juce::Component& list) {
    // A component inside a window gives that window's peer, so the area covers the whole window.
    // Without a peer, or with one of another kind, the cast gives null and the text is empty.
    auto* const peer = dynamic_cast<OffscreenPeer*>(list.getPeer());
    if (!peer || peer->dirty.isEmpty())
        return {};
    // One rectangle around all dirty parts: 10 by 10 at 0, 0 and at 90, 0 read as "0 0 100 10".
    const std::string area = peer->dirty.getBounds().toString().toStdString();
    peer->dirty.clear();
    return "    painted anew at " + area + "\n";
}

// Holds the list as a child without owning it. All mouse methods end in send, which moves the
// clock on and hands the event to the window's peer.
class ListWindow {
public:
    ListWindow(juce::Component& list, int width, int height) {
        window.setVisible(true);
        window.addToDesktop(0);
        window.setBounds(0, 0, width, height);
        window.addAndMakeVisible(list);
        list.setBounds(window.getLocalBounds());
    }

    void click(int x, int y, int keys = 0) {
        press(x, y, keys);
        release(x, y, keys);
    }
    // The second press comes 20 ms after the first, 10 for the release and 10 for itself, so JUCE
    // counts it as a double click.
    void double_click(int x, int y) {
        click(x, y);
        send(x, y, juce::ModifierKeys::leftButtonModifier, 10);
        release(x, y);
    }
    // A full second since the last event keeps two clicks in a row from counting as a double
    // click.
    void press(int x, int y, int keys = 0) {
        send(x, y, juce::ModifierKeys::leftButtonModifier | keys, 1000);
    }
    void release(int x, int y, int keys = 0) { send(x, y, keys, 10); }
    void send(int x, int y, int keys, int milliseconds) { // since the last event
        time += milliseconds;
        // JUCE keeps the modifiers in a global. It is set for code that reads it while handling
        // the event and emptied afterwards, so that no key or button seems held.
        juce::ModifierKeys::currentModifiers = juce::ModifierKeys(keys);
        window.peer().handleMouseEvent(juce::MouseInputSource::mouse, {(float)x, (float)y},
                                       juce::ModifierKeys::currentModifiers, 0, 0, time);
        juce::ModifierKeys::currentModifiers = {};
    }

    juce::Image picture() {
        const juce::Image image(juce::Image::RGB, window.getWidth(), window.getHeight(), true);
        juce::Graphics g(image);
        window.paintEntireComponent(g, true);
        return image;
    }

    // JUCE looks for the container of a drag among the parents of the component it starts from, so
    // the window has to be one.
    struct Window : Offscreen<juce::Component>, juce::DragAndDropContainer {
    } window;

private:
    // Shared by all windows, because JUCE's mouse is too: time goes on from one window to the next
    // and never jumps back.
    inline static juce::int64 time = juce::Time::currentTimeMillis();
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
