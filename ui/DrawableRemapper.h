// Makes copies of a vector drawing in other colours.
#pragma once

#include "zub/dictionary.h"
#include "zub/jsvg.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <optional>
#include <utility>
#include <vector>

// Leaves `drawable` as it was when there is no such file. Drawables stay valid to the end, even
// when the file is read again.
extern "C" void jsvg_load_drawable(const char* name, juce::Drawable** drawable);

// Draws what jsvg_load_drawable gave, if anything, in the middle of the area and in place of black
// and white. The same few icons lie in each window: what they look like is kept.
void draw_icon(juce::Graphics& g, const juce::Drawable* icon, juce::Rectangle<float> area,
               juce::Colour black, juce::Colour white);

class DrawableRemapper {
public:
    explicit DrawableRemapper(const juce::Drawable* original) : drawable(original) {}

    void setDrawable(const juce::Drawable* original) { drawable = original; }
    void setMapColor(juce::Colour from, juce::Colour to);
    // The dictionary describes a fill over a rectangle of that size.
    void setMapDictionary(juce::Colour from, _dictionary* fill, double width, double height);
    void setEveryColor(juce::Colour to) { every = to; }
    void clear();

    // Solid fills, strokes and texts change; gradients and images stay. Null without a drawable.
    std::unique_ptr<juce::Drawable> createRemappedCopy() const;

private:
    const juce::Drawable* drawable;
    std::vector<std::pair<juce::Colour, juce::FillType>> map;
    std::optional<juce::Colour> every;

    void setMapFill(juce::Colour from, const juce::FillType& to);
    juce::FillType remapped(const juce::FillType& fill) const;
    void remap(juce::Drawable& part) const;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
