/*
 * Draws a content drawable through up to two clips and with one opacity. Painting first cuts the
 * context down to the path of the outline, then to a picture made from the mask, and draws the
 * content last, if anything of the clip is left. The path is worked out once, when the layer is
 * built; the mask's picture is made anew in each paint, for the scale and the part that are seen
 * then.
 */
#include "ui/LayerDrawing.h"

#include <cmath>
#include <utility>

static std::unique_ptr<juce::Drawable> copy_of(const std::unique_ptr<juce::Drawable>& from) {
    return from ? from->createCopy() : nullptr;
}

// The content must not be null, as it is used without a check from here on. The path reads the
// outline member, not the moved-from argument, so it has to stay declared after it in the class.
LayerDrawing::LayerDrawing(std::unique_ptr<juce::Drawable> whatIsDrawn,
                           std::unique_ptr<juce::Drawable> clip,
                           std::unique_ptr<juce::Drawable> mask, bool byOpacity, float opacity)
    : content(std::move(whatIsDrawn)), outline(std::move(clip)), shade(std::move(mask)),
      veiled(byOpacity), alpha(opacity),
      edge(outline ? outline->getOutlineAsPath() : juce::Path()) {
    setBoundsToEnclose(getDrawableBounds());
}

std::unique_ptr<juce::Drawable> LayerDrawing::createCopy() const {
    return std::make_unique<LayerDrawing>(copy_of(content), copy_of(outline), copy_of(shade),
                                          veiled, alpha);
}

juce::Path LayerDrawing::getOutlineAsPath() const {
    return content->getOutlineAsPath();
}

// The content's own transform is included, as drawing the content applies it too.
juce::Rectangle<float> LayerDrawing::getDrawableBounds() const {
    return content->getDrawableBounds().transformedBy(content->getTransform());
}

bool LayerDrawing::replaceColour(juce::Colour from, juce::Colour to) {
    return content->replaceColour(from, to);
}

// False when nothing is left to draw. Only what is seen gets a picture, in the pixels of the
// screen.
bool LayerDrawing::clipToMask(juce::Graphics& g) const {
    const float scale = g.getInternalContext().getPhysicalPixelScaleFactor();
    const juce::Rectangle<float> seen =
        g.getClipBounds().toFloat().getIntersection(getDrawableBounds().expanded(1));
    // Rounded outwards to whole pixels: 10.3 to 20.6 at scale 2 becomes 20 to 42, a picture 22
    // wide.
    const juce::Rectangle<int> pixels = (seen * scale).getSmallestIntegerContainer();
    constexpr int largest = 1 << 14;
    // With a side above 16384 pixels the layer isn't drawn at all, and no picture is allocated.
    if (pixels.isEmpty() || pixels.getWidth() > largest || pixels.getHeight() > largest)
        return false;
    juce::Image picture(juce::Image::ARGB, pixels.getWidth(), pixels.getHeight(), true,
                        juce::SoftwareImageType());
    // From the drawing to the picture: scaled to pixels, then moved so that the seen part starts
    // at (0, 0). Its inverse puts the finished mask back in place.
    const auto place = juce::AffineTransform::scale(scale).translated(-pixels.getPosition());
    {
        // The inner block ends this context, and with it the drawing, before the pixels are read.
        juce::Graphics inside(picture);
        shade->draw(inside, 1, place);
    }
    const juce::Image::BitmapData data(picture, juce::Image::BitmapData::readWrite);
    for (int y = 0; y < data.height; ++y)
        for (int x = 0; x < data.width; ++x) {
            // Colours in this format are already multiplied by their alpha. The weights add up to
            // 256, so opaque white gives 255 and half-opaque white, stored as 128, gives 128.
            auto* const pixel = (juce::PixelARGB*)data.getPixelPointer(x, y);
            // Its light, which the opacity is already part of.
            const int light =
                veiled
                    ? pixel->getAlpha()
                    : (pixel->getRed() * 54 + pixel->getGreen() * 183 + pixel->getBlue() * 19) >> 8;
            pixel->setARGB((juce::uint8)light, 0, 0, 0);
        }
    g.reduceClipRegion(picture, place.inverted());
    return !g.isClipEmpty();
}

void LayerDrawing::paint(juce::Graphics& g) {
    // The path and the mask are in the drawing's coordinates, not the component's, so this has to
    // come before both clips.
    transformContextToCorrectOrigin(g);
    if (outline && !g.reduceClipRegion(edge))
        return;
    // Clipping to the path first also keeps the mask's picture small, since that is sized by what
    // is left of the clip.
    if (!shade || clipToMask(g))
        content->draw(g, alpha);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
