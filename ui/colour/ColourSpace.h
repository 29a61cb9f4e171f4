// Where a colour is picked: the tones of one hue, and the hues.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class JColourSelector;

// What the selector shows; each from 0 to 1.
struct ColourTone {
    float hue = 0, saturation = 0, brightness = 1;
};

// More saturated to the right, brighter upwards.
class JColourSpaceView : public juce::Component {
public:
    JColourSpaceView(JColourSelector& colourSelector, const ColourTone& shownTone, int edgeSize);

    void updateIfNeeded(); // after the tone has changed

    void paint(juce::Graphics& g) override;
    void resized() override;
    void mouseDown(const juce::MouseEvent& event) override { mouseDrag(event); }
    void mouseDrag(const juce::MouseEvent& event) override;

private:
    struct JColourSpaceMarker : juce::Component {
        JColourSpaceMarker() { setInterceptsMouseClicks(false, false); }
        void paint(juce::Graphics& g) override;
    };

    JColourSelector& selector;
    const ColourTone& tone;
    const int edge; // around the tones, for the marker
    float paintedHue = -1;
    juce::Image tones; // a pixel for each block of 2 x 2
    JColourSpaceMarker marker;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(JColourSpaceView)
};

class JHueSelectorComp : public juce::Component {
public:
    JHueSelectorComp(JColourSelector& colourSelector, const ColourTone& shownTone, int edgeSize);

    void updateMarker();

    void paint(juce::Graphics& g) override;
    void resized() override { updateMarker(); }
    void mouseDown(const juce::MouseEvent& event) override { mouseDrag(event); }
    void mouseDrag(const juce::MouseEvent& event) override;

private:
    struct JHueSelectorMarker : juce::Component {
        JHueSelectorMarker() { setInterceptsMouseClicks(false, false); }
        void paint(juce::Graphics& g) override;
    };

    JColourSelector& selector;
    const ColourTone& tone;
    const int edge;
    JHueSelectorMarker marker;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(JHueSelectorComp)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
