// Writes down what is drawn, a line for each step: "text 4 15 Lato 14 #ffe7eef0 Save". No pixels
// are made, so that neither the display nor its zoom matters.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <vector>

class DrawingRecorder : public juce::LowLevelGraphicsContext {
public:
    explicit DrawingRecorder(juce::Rectangle<int> area);

    juce::StringArray steps;

    struct Text {
        juce::String words;
        juce::Rectangle<float> place;
    };
    std::vector<Text> texts; // what is written in one line and one colour

    bool isVectorDevice() const override { return false; }
    void setOrigin(juce::Point<int> to) override;
    void addTransform(const juce::AffineTransform& more) override;
    float getPhysicalPixelScaleFactor() override {
        return 2;
    } // nothing keeps pictures for this one

    bool clipToRectangle(const juce::Rectangle<int>& area) override;
    bool clipToRectangleList(const juce::RectangleList<int>& area) override;
    void excludeClipRectangle(const juce::Rectangle<int>& area) override;
    void clipToPath(const juce::Path& path, const juce::AffineTransform& way) override;
    void clipToImageAlpha(const juce::Image& image, const juce::AffineTransform& way) override;
    bool clipRegionIntersects(const juce::Rectangle<int>& area) override;
    juce::Rectangle<int> getClipBounds() const override;
    bool isClipEmpty() const override { return now.clip.isEmpty(); }

    void saveState() override { before.push_back(now); }
    void restoreState() override;
    void beginTransparencyLayer(float opacity) override;
    void endTransparencyLayer() override;

    void setFill(const juce::FillType& fill) override { now.fill = fill; }
    void setOpacity(float opacity) override { now.fill.setOpacity(opacity); }
    void setInterpolationQuality(juce::Graphics::ResamplingQuality) override {}

    void fillRect(const juce::Rectangle<int>& area, bool) override { fillRect(area.toFloat()); }
    void fillRect(const juce::Rectangle<float>& area) override;
    void fillRectList(const juce::RectangleList<float>& areas) override;
    void fillPath(const juce::Path& path, const juce::AffineTransform& way) override;
    void drawImage(const juce::Image& image, const juce::AffineTransform& way) override;
    void drawLine(const juce::Line<float>& line) override;

    void setFont(const juce::Font& font) override { now.font = font; }
    const juce::Font& getFont() override { return now.font; }
    void drawGlyph(int character, const juce::AffineTransform& way) override;

private:
    struct State {
        juce::AffineTransform transform;
        juce::Rectangle<float> clip; // before the transform, as all that is written down
        juce::FillType fill;
        juce::Font font;
    };
    State now;
    std::vector<State> before;
    float end = 0, baseline = 0; // of the last letter
    juce::String style;          // and how it was drawn

    void add(const juce::String& step);
    bool reduceClip(juce::Rectangle<float> area);
    juce::String paint() const;
};

juce::String written(float number);            // to a tenth
juce::String sum_of(const juce::String& text); // a few characters that stand for it

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
