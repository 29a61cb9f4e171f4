// What appears over a table while the mouse rests on it: the button that explains a cell, and the
// captions of column headers.
#pragma once

#include "ui/tables/DataViewComponent.h"

class InfoButtonComponent : public juce::Component, private juce::Timer {
public:
    InfoButtonComponent(DataViewComponent& view, const DataViewCell& explainedCell,
                        juce::Rectangle<int> screenBounds, juce::Colour fill, juce::Colour glyph);
    ~InfoButtonComponent() override;

    const DataViewCell& getCell() const { return cell; }

    void mouseEnter(const juce::MouseEvent&) override;
    void mouseExit(const juce::MouseEvent&) override;
    void paint(juce::Graphics& g) override;

private:
    void timerCallback() override;
    void showBubble();

    DataViewComponent& owner;
    const DataViewCell cell;
    const juce::Colour fillColour, glyphColour;
    std::unique_ptr<juce::Component> bubble;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(InfoButtonComponent)
};

class TableHeaderCaptionTracker : public juce::MouseListener {
public:
    explicit TableHeaderCaptionTracker(DataViewComponent& view);
    ~TableHeaderCaptionTracker() override;

    void mouseEnter(const juce::MouseEvent& e) override { mouseMove(e); }
    void mouseMove(const juce::MouseEvent& e) override;
    void mouseExit(const juce::MouseEvent& e) override;

private:
    void showCaption();
    juce::Rectangle<int> determineCaptionPosition(const juce::String& text) const;

    DataViewComponent& owner;
    juce::TableHeaderComponent& header;
    int column = 0; // under the mouse
    std::unique_ptr<juce::Component> caption;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(TableHeaderCaptionTracker)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
