// The field in which a colour is picked, painted anew while the hue is dragged, and while only the
// tone is.
#include "bench/support/yardstick.h"
#include "bench/ui/support/framework.h"
#include "ui/colour/JColourSelector.h"

#include <juce_gui_extra/juce_gui_extra.h>

// Paints a 300 by 300 colour field over and over, each time after giving the selector another
// colour. This function supplies the colours: with hue set the hue runs through the circle,
// otherwise hue and brightness stay and the saturation moves between 0.1 and 0.6. Step 48 gives a
// part of about 0.49, hence a saturation of 0.35. Colours repeat only after 97 steps, so
// neighbouring passes differ.
static juce::Colour dragged(int step, bool hue) {
    const float part = (float)(step % 97) / 97;
    return hue ? juce::Colour(part, 0.7f, 0.8f, 1.0f)
               : juce::Colour(0.3f, 0.1f + part / 2, 0.8f, 1.0f);
}

template <bool hue> static void paint_ours(benchmark::State& state) {
    start_framework();
    JColourSelector selector(JColourSelector::showColourspace, 4, 7);
    selector.setSize(300, 300);
    juce::Image image(juce::Image::ARGB, 300, 300, true);
    int step = 0;
    for (auto _ : state) {
        // Selector and image outlive the loop, so whatever the selector keeps from one painting to
        // the next counts in its favour.
        juce::Graphics g(image);
        selector.setCurrentColour(dragged(++step, hue), true);
        selector.paintEntireComponent(g, true);
    }
}

template <bool hue> static void paint_juce(benchmark::State& state) {
    start_framework();
    juce::ColourSelector selector(juce::ColourSelector::showColourspace, 4, 7);
    selector.setSize(300, 300);
    juce::Image image(juce::Image::ARGB, 300, 300, true);
    int step = 0;
    for (auto _ : state) {
        juce::Graphics g(image);
        selector.setCurrentColour(dragged(++step, hue), juce::dontSendNotification);
        selector.paintEntireComponent(g, true);
    }
}
YARDSTICK("paint the colour field of another hue", paint_ours<true>, "juce::ColourSelector",
          paint_juce<true>, 1.0);
YARDSTICK("paint the colour field of the same hue", paint_ours<false>, "juce::ColourSelector",
          paint_juce<false>, 1.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
