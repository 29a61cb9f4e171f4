// A table within rich text: its cells are collected first, as the widest of a column moves the
// others.
#pragma once

#include "ui/widgets/HypertextComponent.h"

#include <vector>

struct markup_run {
    juce::String text;
    juce::Font font;
    juce::Colour colour;
    bool islink = false;
    juce::String target, tooltip;

    void appendTo(HypertextComponent& component) const;
};

class MarkupTable {
public:
    void beginRow() { rows.emplace_back(); }
    void beginCell();
    void add(const markup_run& run); // to the last cell; blanks between the cells are dropped
    // Adds all of it, in lines of their own. Blanks in that font fill the columns.
    void appendTo(HypertextComponent& component, const juce::Font& font) const;

private:
    using Cell = std::vector<markup_run>;
    std::vector<std::vector<Cell>> rows;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
