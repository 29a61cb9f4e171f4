// Rings around boxes that were found, or that another view of the patcher has selected. They fade.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <vector>

class BoxComponent;

class Tinges : private juce::Timer {
public:
    // Some stay until they are told to fade. The answer names them, and is never 0.
    long add(const std::vector<BoxComponent*>& boxes, bool stay);
    void fade(long name, int milliseconds); // -1: as usual. Does nothing when they are gone

private:
    struct Tinge {
        long name;
        std::vector<juce::Component::SafePointer<BoxComponent>> boxes;
        int duration = 0; // 0: it stays
        juce::uint32 start = 0;
    };

    void timerCallback() override;

    std::vector<Tinge> all;
    long last = 0;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
