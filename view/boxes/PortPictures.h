// Pictures of ports: the same few half discs lie on every box, and filling their outlines anew took
// nearly half the time in which a canvas is painted.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <array>
#include <map>

class PortPictures {
public:
    struct Look {
        juce::Colour inside, edge; // transparent: none
        float line = 1;            // of the edge, in canvas units
    };

    // A half disc, round side down. The middle of its straight side and its radius are in canvas
    // units from the target's origin, which the transform scales to pixels.
    void draw(juce::Graphics& g, const juce::AffineTransform& transform, juce::Point<double> middle,
              double radius, const Look& look);

private:
    std::map<std::array<int, 7>, juce::Image> pictures;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
