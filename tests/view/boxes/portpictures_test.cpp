/*
 * Draws half rings twice, once through PortPictures and once directly as filled paths, and demands
 * that the two images nearly agree. One PortPictures object serves all combinations of scale,
 * place, radius and look, so a picture kept for one of them would show up as a difference if it
 * were used for another. The images are compared by the largest difference found in a pixel, not
 * by an average, so a single wrong pixel is enough to fail.
 */
#include "view/boxes/PortPictures.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>

static int difference(const juce::Image& a, const juce::Image& b) {
    int most = 0;
    for (int y = 0; y < a.getHeight(); ++y)
        for (int x = 0; x < a.getWidth(); ++x) {
            const juce::Colour p = a.getPixelAt(x, y), q = b.getPixelAt(x, y);
            const int alpha = std::abs(p.getAlpha() - q.getAlpha());
            // Red is weighted by alpha, as the colour of an almost transparent pixel can't be
            // seen. Red 255 against red 0, both at alpha 2, counts as 255 * 2 / 255 = 2 and not as
            // 255.
            const int red = std::abs(p.getRed() * p.getAlpha() - q.getRed() * q.getAlpha()) / 255;
            most = std::max({most, alpha, red});
        }
    return most;
}

static void fill_half(juce::Graphics& g, juce::Point<float> middle, float radius, float inner,
                      juce::Colour color) {
    // JUCE counts these angles clockwise from the top, so a quarter to three quarters of a turn is
    // the lower half.
    constexpr float quarter = juce::MathConstants<float>::halfPi;
    juce::Path path;
    path.addPieSegment(middle.x - radius, middle.y - radius, 2 * radius, 2 * radius, quarter,
                       3 * quarter, inner);
    g.setColour(color);
    g.fillPath(path);
}

// The second one of each comes from the picture that was kept.
TEST(PortPictures, LookLikePortsThatAreDrawnByThemselves) {
    const PortPictures::Look looks[] = {{juce::Colours::red, {}},
                                        {{}, juce::Colours::red, 1},
                                        {juce::Colours::blue, juce::Colours::red, 2}};
    PortPictures pictures;
    for (const float scale : {0.25f, 1.0f, 2.5f})
        for (const double x : {20.0, 20.3, 20.6, 20.99})
            for (const double radius : {3.5, 6.0, 18.0})
                for (const PortPictures::Look& look : looks) {
                    SCOPED_TRACE(testing::Message()
                                 << scale << " " << x << " " << radius << " " << (&look - looks));
                    const juce::Point<float> middle((float)x * scale, 10 * scale);
                    const float size = (float)radius * scale;
                    // The largest case still fits: 20.99 * 2.5 + 18 * 2.5 is about 97 of 110
                    // across, and 25 + 45 = 70 of 80 down.
                    juce::Image wanted(juce::Image::ARGB, 110, 80, true, juce::SoftwareImageType());
                    {
                        juce::Graphics g(wanted);
                        fill_half(g, middle, size, 0, look.inside);
                        // The path wants the hole as a share of the radius. The scale cancels out:
                        // a line of 2 at radius 6 leaves 1 - 2 / 6, about 0.67. The limit of 0 is
                        // for lines wider than the radius.
                        fill_half(g, middle, size, std::max(0.0f, 1 - look.line * scale / size),
                                  look.edge);
                    }
                    for (int i = 0; i < 2; ++i) {
                        juce::Image image(juce::Image::ARGB, 110, 80, true,
                                          juce::SoftwareImageType());
                        juce::Graphics g(image);
                        g.setOpacity(0.5f); // which must not matter
                        pictures.draw(g, juce::AffineTransform::scale(scale), {x, 10}, radius,
                                      look);
                        // An edge that is off by an eighth of a pixel changes the cover of a pixel
                        // by about 255 / 8 = 32, which is still below 40.
                        EXPECT_LT(difference(image, wanted), 40); // places are told by eighths
                    }
                }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
