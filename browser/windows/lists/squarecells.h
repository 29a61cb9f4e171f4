// Where the square tiles of a scrolling grid lie.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

struct SquareCells {
    // For so many tiles of about that size. Where not all are seen at once, the scroll bar gets
    // its room.
    SquareCells(const juce::Viewport& grid, int count, int itemSize = 80) {
        const auto heightFor = [&](int across) {
            const int rows = (count + columns - 1) / columns;
            return std::max(100, (int)(rows * ((double)across / columns)));
        };
        width = grid.getWidth();
        columns = width < 101 ? 2 : std::max(2, width / std::max(1, itemSize));
        height = heightFor(width);
        if (height > grid.getHeight()) {
            width = std::max(0, width - grid.getScrollBarThickness());
            height = heightFor(width);
        }
        cell = width / columns;
    }

    juce::Rectangle<int> operator[](int i) const {
        return {i % columns * cell, i / columns * cell, cell, cell};
    }
    bool operator==(const SquareCells& other) const = default;

    int columns, cell, width, height; // the last two of all that scrolls
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
