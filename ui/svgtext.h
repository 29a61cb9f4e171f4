// The text of vector drawings. The framework shows each part of a text at a place that is written
// at it, in a font that is installed: here parts that follow each other get such places.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <utility>
#include <vector>

// As elements get it from those around them.
struct SvgFont {
    juce::String family; // an installed one; empty for the usual one
    float size = 16;
    float anchor = 0;   // the part of a line that stands before its place
    float baseline = 0; // how far it lies below its place, in parts of the size
    bool bold = false, slanted = false, keepsspaces = false;

    void change(const juce::XmlElement& element); // as an element says
    float lengthOf(const juce::String& text) const;
};

class SvgText {
public:
    void move(const juce::XmlElement& element, const SvgFont& font); // "x", "y", "dx" and "dy"
    void add(const juce::String& text, const SvgFont& font, juce::XmlElement& into);
    void endLine();

private:
    juce::Point<float> place;
    float start = 0, end = 0, anchor = 0;                   // of the line
    std::vector<std::pair<juce::XmlElement*, float>> parts; // of it, and where they begin
    bool spaced = true;                                     // another space would be seen as one
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
