// A part of a vector drawing that is drawn at once: inside an outline, through a mask, or faintly.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>

class LayerDrawing : public juce::Drawable {
public:
    // Without a clip or a mask, nothing is cut off. Where the mask is white, all is drawn; with
    // `byOpacity`, where it is there.
    explicit LayerDrawing(std::unique_ptr<juce::Drawable> whatIsDrawn,
                          std::unique_ptr<juce::Drawable> clip = nullptr,
                          std::unique_ptr<juce::Drawable> mask = nullptr, bool byOpacity = false,
                          float opacity = 1);

    juce::Drawable& drawn() { return *content; }

    std::unique_ptr<juce::Drawable> createCopy() const override;
    juce::Path getOutlineAsPath() const override;
    juce::Rectangle<float> getDrawableBounds() const override;
    bool replaceColour(juce::Colour from, juce::Colour to) override;
    void paint(juce::Graphics& g) override;

private:
    const std::unique_ptr<juce::Drawable> content, outline, shade;
    const bool veiled; // by the opacity of the mask
    const float alpha;
    const juce::Path edge; // of the outline

    bool clipToMask(juce::Graphics& g) const;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
