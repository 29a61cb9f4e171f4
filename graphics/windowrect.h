// The rectangles of windows.
#pragma once

#include "kernel/attributes/attributetable.h"
#include "zub/geometry.h"

#include <juce_graphics/juce_graphics.h>

#include <algorithm>
#include <cmath>

// The nearest one that a window can have. Files and messages may ask for any: window systems count
// places with 16 bits, and a picture of the whole window has to fit into memory, also on displays
// of twice the density.
inline _rect possible_window(const _rect& rect) {
    constexpr double farthest = 32767, longest = 16384, largest = 8192. * 8192;
    const auto within = [](double value, double least, double most) {
        return std::isnan(value) ? 0 : std::clamp(value, least, most);
    };
    const double width = within(rect.width, 0, longest);
    return {within(rect.x, -farthest, farthest), within(rect.y, -farthest, farthest), width,
            within(rect.height, 0, std::min(longest, largest / std::max(width, 1.)))};
}

// As components have them.
inline juce::Rectangle<int> bounds_of(const _rect& rect) {
    return {juce::roundToInt(rect.x), juce::roundToInt(rect.y), juce::roundToInt(rect.width),
            juce::roundToInt(rect.height)};
}

inline _rect rect_of(juce::Rectangle<int> r) {
    return {(double)r.getX(), (double)r.getY(), (double)r.getWidth(), (double)r.getHeight()};
}

// Attributes hold them as four numbers.
inline long give_rect(const _rect& rect, long* ac, atom** av) {
    return give_atoms(4, ac, av, [&rect](atom* a) {
        const double values[] = {rect.x, rect.y, rect.width, rect.height};
        for (int i = 0; i < 4; ++i)
            atom_setfloat(a + i, values[i]);
    });
}

inline bool take_rect(long count, const atom* atoms, _rect* rect) {
    if (count < 4)
        return false;
    *rect = {atom_getfloat(atoms), atom_getfloat(atoms + 1), atom_getfloat(atoms + 2),
             atom_getfloat(atoms + 3)};
    return true;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
