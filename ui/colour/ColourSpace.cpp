/*
 * Draws the two pickers and turns mouse positions into colour values. Both read the selector's
 * ColourTone through a reference and leave it unchanged: a press or drag becomes fractions for
 * setSV or setHue, and the selector then calls updateIfNeeded and updateMarker to bring the
 * markers along. The tones are costly to compute, so they are kept in an image that is made again
 * when the hue or the size has changed.
 */
#include "ui/colour/ColourSpace.h"

#include "ui/colour/JColourSelector.h"

#include <cmath>

// --- The tones of one hue

JColourSpaceView::JColourSpaceView(JColourSelector& colourSelector, const ColourTone& shownTone,
                                   int edgeSize)
    : selector(colourSelector), tone(shownTone), edge(edgeSize) {
    addAndMakeVisible(marker);
    setMouseCursor(juce::MouseCursor::CrosshairCursor);
}

void JColourSpaceView::updateIfNeeded() {
    if (tone.hue != paintedHue)
        repaint();
    const auto width = (float)(getWidth() - 2 * edge), height = (float)(getHeight() - 2 * edge);
    // The marker is 2 * edge wide, so its centre lies on the tone. With a width of 220, an edge of
    // 10 and saturation 0.5, it starts at 100 and is centred at 110, the middle.
    marker.setBounds(juce::roundToInt(width * tone.saturation),
                     juce::roundToInt((1 - tone.brightness) * height), 2 * edge, 2 * edge);
}

void JColourSpaceView::resized() {
    // The hue may be the same as before, so paint wouldn't notice the new size without this.
    tones = {};
    updateIfNeeded();
}

// Each part of a colour runs evenly from white to the pure hue, and from there down to black.
static juce::Image make_tones(float hue, int width, int height) {
    // Rounded up, so that an odd size is covered: 201 pixels need 101 blocks. The image isn't
    // cleared first, since each pixel gets written.
    juce::Image image(juce::Image::RGB, (width + 1) / 2, (height + 1) / 2, false);
    const juce::Colour pure(hue, 1.0f, 1.0f, 1.0f);
    const float less[] = {1 - pure.getFloatRed(), 1 - pure.getFloatGreen(),
                          1 - pure.getFloatBlue()};
    const juce::Image::BitmapData data(image, juce::Image::BitmapData::writeOnly);
    for (int y = 0; y < data.height; ++y) {
        // Here light is the value at the left edge, and step is what a part missing from the pure
        // hue loses per pixel. For 200 x 100 at y = 25 and x = 50, light is 127.5 and step 1.275:
        // a missing part gives 64, a full one 128.
        const float light = 255 * (1 - 2 * (float)y / (float)height);
        const float step = light * 2 / (float)width;
        juce::uint8* pixel = data.getLinePointer(y);
        for (int x = 0; x < data.width; ++x, pixel += data.pixelStride) {
            const auto part = [&](int i) {
                return (juce::uint8)(light - step * (float)x * less[i] + 0.5f);
            };
            ((juce::PixelRGB*)pixel)->setARGB(255, part(0), part(1), part(2));
        }
    }
    return image;
}

void JColourSpaceView::paint(juce::Graphics& g) {
    const juce::Rectangle<int> area = getLocalBounds().reduced(edge);
    if (area.isEmpty())
        return;
    if (tones.isNull() || tone.hue != paintedHue) {
        tones = make_tones(tone.hue, area.getWidth(), area.getHeight());
        paintedHue = tone.hue;
    }
    const juce::Graphics::ScopedSaveState saved(g);
    // At odd sizes the doubled image is a pixel too large, which would spill into the edge.
    g.reduceClipRegion(area);
    g.setImageResamplingQuality(juce::Graphics::lowResamplingQuality);
    g.drawImageTransformed(
        tones, juce::AffineTransform::scale(2).translated(area.getPosition().toFloat()));
}

void JColourSpaceView::mouseDrag(const juce::MouseEvent& event) {
    const auto width = (float)(getWidth() - 2 * edge), height = (float)(getHeight() - 2 * edge);
    if (width <= 0 || height <= 0)
        return;
    // Outside the tones the fractions leave 0 to 1; setSV clamps them, so a drag past the border
    // stays at the border.
    selector.setSV((event.position.x - (float)edge) / width,
                   1 - (event.position.y - (float)edge) / height);
}

void JColourSpaceView::JColourSpaceMarker::paint(juce::Graphics& g) {
    // A dark ring around a light one, so that the marker shows on dark and light tones alike.
    for (const auto& [inset, grey] : {std::pair(1.0f, 0.1f), {2.0f, 0.9f}}) {
        g.setColour(juce::Colour::greyLevel(grey));
        g.drawEllipse(getLocalBounds().toFloat().reduced(inset), 1);
    }
}

// --- The hues

JHueSelectorComp::JHueSelectorComp(JColourSelector& colourSelector, const ColourTone& shownTone,
                                   int edgeSize)
    : selector(colourSelector), tone(shownTone), edge(edgeSize) {
    addAndMakeVisible(marker);
}

void JHueSelectorComp::updateMarker() {
    marker.setBounds(0, juce::roundToInt((float)(getHeight() - 2 * edge) * tone.hue), getWidth(),
                     2 * edge);
}

void JHueSelectorComp::paint(juce::Graphics& g) {
    const juce::Rectangle<int> area = getLocalBounds().reduced(edge);
    const juce::Rectangle<int> seen = area.getIntersection(g.getClipBounds());
    for (int y = seen.getY(); y < seen.getBottom(); ++y) {
        // Counted from the whole strip, not from the part being repainted, so a partial repaint
        // gives the same colours. An empty strip has no rows, and the division isn't reached.
        const float hue = (float)(y - edge) / (float)area.getHeight();
        g.setColour(juce::Colour(hue, 1.0f, 1.0f, 1.0f));
        g.fillRect(area.getX(), y, area.getWidth(), 1);
    }
}

void JHueSelectorComp::mouseDrag(const juce::MouseEvent& event) {
    // The bottom gives hue 1, the same red as 0, but the marker stays at the bottom.
    if (const int height = getHeight() - 2 * edge; height > 0)
        selector.setHue((event.position.y - (float)edge) / (float)height);
}

void JHueSelectorComp::JHueSelectorMarker::paint(juce::Graphics& g) {
    const auto w = (float)getWidth(), h = (float)getHeight();
    juce::Path both;
    // Two arrowheads point inwards and leave the middle 40 percent open, where the chosen hue can
    // be seen.
    both.addTriangle(1, 1, w * 0.3f, h * 0.5f, 1, h - 1);
    both.addTriangle(w - 1, 1, w * 0.7f, h * 0.5f, w - 1, h - 1);
    g.setColour(juce::Colours::white.withAlpha(0.75f));
    g.fillPath(both);
    g.setColour(juce::Colours::black.withAlpha(0.75f));
    g.strokePath(both, juce::PathStrokeType(1.2f));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
