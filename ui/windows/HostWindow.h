// A window of another program, over which this one puts its own: the host of a device.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <functional>

class HostWindow {
public:
    // Calls back after the window was moved, resized, shown or hidden, and once it is gone.
    HostWindow(void* nativeHandle, std::function<void()> whenChanged);
    ~HostWindow();

    // What it shows, on the screen. Empty while it is hidden, and once it is gone.
    juce::Rectangle<int> getContentBounds() const;
    // The component's own window stays in front of it, and vanishes with it.
    void addChildWindow(juce::Component& component) const;

private:
    void listen();
    void readEvents();

    // One connection only waits, or its events would be taken by whoever asks something.
    struct Server;
    const std::unique_ptr<Server> events, questions;
    const unsigned long window;
    const std::function<void()> changed;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(HostWindow)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
