/*
 * Paints the half discs of ports and keeps each as a small image, so that the next one of the same
 * look and position between pixels is only copied. Large ports, and targets whose pixels are
 * scaled, are filled directly each time.
 */
#include "view/boxes/PortPictures.h"

#include <cmath>

static void fill_port(juce::Graphics& g, juce::Point<float> middle, float radius, float line,
                      const PortPictures::Look& look) {
    const auto fill = [&](juce::Colour color, float inner) {
        if (color.isTransparent())
            return;
        constexpr float quarter = juce::MathConstants<float>::halfPi;
        juce::Path path;
        // Angles run clockwise from the top, so a quarter to three quarters is the lower half.
        path.addPieSegment(middle.x - radius, middle.y - radius, 2 * radius, 2 * radius, quarter,
                           3 * quarter, inner);
        g.setColour(color);
        g.fillPath(path);
    };
    fill(look.inside, 0);
    // A ring as wide as the line: with a line of 1 and a radius of 4 it begins at 0.75 of the
    // radius. A line wider than the radius fills all.
    fill(look.edge, std::max(0.0f, 1 - line / radius));
}

void PortPictures::draw(juce::Graphics& g, const juce::AffineTransform& transform,
                        juce::Point<double> middle, double radius, const Look& look) {
    const float scale = transform.mat00;
    const juce::Point<float> place((float)middle.x * scale, (float)middle.y * scale);
    const float size = (float)radius * scale, line = look.line * scale;
    if (!g.getClipBounds().toFloat().expanded(size + 2).contains(place))
        return; // boxes may lie beyond all numbers of pixels
    constexpr float largest = 40;
    if (size > largest || g.getInternalContext().getPhysicalPixelScaleFactor() != 1) {
        fill_port(g, place, size, line, look);
        return;
    }
    // Places between pixels are told apart by eighths.
    constexpr int parts = 8;
    const int x = (int)std::floor(place.x), y = (int)std::floor(place.y);
    // This can be 8, as for 10.95, where 7.6 is rounded up. The middle then lies one pixel
    // further, for which the margin has room.
    const int fx = (int)std::lround((place.x - (float)x) * parts);
    const int fy = (int)std::lround((place.y - (float)y) * parts);
    const int margin = (int)std::ceil(size) + 1;
    juce::Image& picture =
        pictures[{fx, fy, (int)std::lround(size * 16), (int)std::lround(line * 16),
                  (int)look.inside.getARGB(), (int)look.edge.getARGB(), margin}];
    if (picture.isNull()) {
        constexpr size_t most = 1000; // after many zooms and colours
        if (pictures.size() > most) {
            // This also ends the entry that `picture` refers to, so it must not be used any more.
            pictures.clear();
            fill_port(g, place, size, line, look);
            return;
        }
        picture = juce::Image(juce::Image::ARGB, 2 * margin + 1, 2 * margin + 1, true,
                              juce::SoftwareImageType());
        juce::Graphics inside(picture);
        fill_port(inside, {(float)margin + (float)fx / parts, (float)margin + (float)fy / parts},
                  size, line, look);
    }
    g.setOpacity(1);
    g.drawImageAt(picture, x - margin, y - margin);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
