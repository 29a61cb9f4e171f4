// The face of an "svgcolor" box in one view.
#pragma once

#include "ui/DrawableRemapper.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>
#include <vector>

struct svgcolor;
struct svgremap;

class SvgButtonComponent : public juce::Component, public juce::TooltipClient, private juce::Timer {
public:
    explicit SvgButtonComponent(svgcolor* shownBox);

    void setFilename(const symbol* name); // a drawing that can't be loaded leaves the old one
    void reload();                        // the file has changed
    void pulsate(bool on);
    void setState(long newState);

    bool toggles = false, square = true, drawsContentArea = false;

    void paint(juce::Graphics& g) override;
    void mouseEnter(const juce::MouseEvent& event) override;
    void mouseExit(const juce::MouseEvent& event) override;
    void mouseDown(const juce::MouseEvent& event) override;
    void mouseDrag(const juce::MouseEvent& event) override;
    void mouseUp(const juce::MouseEvent& event) override;
    juce::String getTooltip() override;
    void updateTooltipBounds(const juce::String& text, juce::Point<int> mouse,
                             juce::Rectangle<int> area, juce::Rectangle<int>& bounds) override;

private:
    void timerCallback() override;
    void getAndApplyRemaps();
    void applyRemap(const svgremap& remap);
    juce::String getDragSourceDescription();
    juce::TooltipClient* getBox() const;
    void setMouse(bool isOver, bool isDown);

    svgcolor* const box;
    std::string filename;
    juce::Drawable* drawable = nullptr; // belongs to the cache
    DrawableRemapper remapper{nullptr};
    std::vector<juce::Colour> colours, drawn; // of the remaps: as they are, and in `drawing`
    std::unique_ptr<juce::Drawable> drawing;
    long state = 0;
    bool hovered = false, pressed = false;
    float opacity = 1, pulseStep = 0.05f;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(SvgButtonComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
