// The face of a colour well: a disc, or a vector drawing, in its colour or fill.
#pragma once

#include "ui/DrawableRemapper.h"
#include "zub/fill.h"

#include <juce_gui_basics/juce_gui_basics.h>

struct colorwell;

class ColorWellComponent : public juce::Component {
public:
    ColorWellComponent(colorwell* well, void* inView);

    void setFill(const _fillspec& newFill);
    void setActive(bool isNowActive); // a popup or the colour panel edits the well

    void mouseEnter(const juce::MouseEvent& event) override;
    void mouseExit(const juce::MouseEvent& event) override;
    void mouseDown(const juce::MouseEvent& event) override;
    void mouseDrag(const juce::MouseEvent& event) override;
    void mouseUp(const juce::MouseEvent& event) override;
    void paint(juce::Graphics& g) override;

private:
    void getPreview();
    juce::String getDragSourceDescription();
    void showColorPopup(bool again);
    void paintPreview(juce::Graphics& g, juce::Colour colour, float size);

    colorwell* const owner;
    void* const view;
    bool active = false;
    int pressedAt = 0;
    juce::Drawable* preview = nullptr; // belongs to the cache
    std::unique_ptr<DrawableRemapper> remapper;
    const juce::Colour background;
    _fillspec fill;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ColorWellComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
