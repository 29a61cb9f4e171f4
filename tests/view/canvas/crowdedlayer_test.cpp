/*
 * Puts the same coloured patches into a CrowdedLayer and into a plain component, changes both
 * alike at random, and compares the pixels they paint. A Pair holds the two twins of a patch, and
 * whatever is done to one is done to the other, so order, bounds and visibility agree on both
 * sides. After each round a small part of the two is painted and compared, and at the end the
 * whole area.
 */
#include "view/canvas/CrowdedLayer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <vector>

namespace {

class Patch : public juce::Component {
public:
    explicit Patch(juce::Colour colourToShow) : colour(colourToShow) {}
    void paint(juce::Graphics& g) override { g.fillAll(colour); }

private:
    const juce::Colour colour;
};

// The same components in a layer and in a component of the framework.
struct Pair {
    Patch here, there;
    explicit Pair(juce::Colour colour) : here(colour), there(colour) {}
    template <class Change> void both(Change change) {
        change(here);
        change(there);
    }
};

std::vector<juce::uint8> picture(juce::Component& parent, juce::Rectangle<int> part) {
    juce::Image image(juce::Image::ARGB, 300, 300, true);
    {
        juce::Graphics g(image);
        // The clip stands for the part of a window that needs painting. What lies outside it stays
        // transparent in both pictures.
        g.reduceClipRegion(part);
        parent.paintEntireComponent(g, true);
    }
    const juce::Image::BitmapData pixels(image, juce::Image::BitmapData::readOnly);
    return {pixels.data, pixels.getLinePointer(299) + 300 * pixels.pixelStride};
}

} // namespace

TEST(CrowdedLayer, PaintsWhatTheFrameworkWould) {
    const unsigned seed = std::random_device()();
    // A failure prints the seed, and with it the same run can be repeated.
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    const auto below = [&](int n) { return (int)(random() % (unsigned)n); };
    juce::Component whole, bare; // whole: a layer paints itself where its parent asks for it
    CrowdedLayer layer;
    whole.addAndMakeVisible(layer);
    for (juce::Component* const c : {&whole, (juce::Component*)&layer, &bare})
        c->setBounds(0, 0, 300, 300);
    std::vector<std::unique_ptr<Pair>> all;
    const auto place = [&](Pair& pair) {
        // Corners run from -20 to 279 and sides from 0 to 39, so some patches hang over an edge
        // and some are empty.
        const juce::Rectangle<int> area(below(300) - 20, below(300) - 20, below(40), below(40));
        pair.both([&](Patch& c) { c.setBounds(area); });
    };
    const auto add = [&] {
        // The patches let 40 percent through, so a wrong order changes the colour where they
        // overlap.
        all.push_back(std::make_unique<Pair>(juce::Colour((juce::uint32)random()).withAlpha(0.6f)));
        // With n patches this gives -1 to n - 1, and the framework takes -1 as the very front.
        const int order = below((int)all.size() + 1) - 1;
        layer.addAndMakeVisible(all.back()->here, order);
        bare.addAndMakeVisible(all.back()->there, order);
        place(*all.back());
    };
    for (int i = 0; i < 200; ++i)
        add();
    for (int round = 0; round < 200; ++round) {
        const int kind = below(6);
        for (int n = below(5) ? 1 + below(3) : 80; n > 0; --n) { // one moves, or many
            const size_t chosen = (size_t)below((int)all.size());
            Pair& pair = *all[chosen];
            // Kind 1 removes a patch only while more than 50 are left. Otherwise it ends in the
            // last branch and moves one, as kinds 4 and 5 do.
            if (kind == 0)
                add();
            else if (kind == 1 && all.size() > 50)
                all.erase(all.begin() + (long)chosen);
            else if (kind == 2)
                pair.both([](Patch& c) { c.toFront(false); });
            else if (kind == 3)
                pair.both([](Patch& c) { c.setVisible(!c.isVisible()); });
            else
                place(pair);
        }
        const juce::Rectangle<int> part(below(250), below(250), 1 + below(50), 1 + below(50));
        ASSERT_TRUE(picture(whole, part) == picture(bare, part)) << "round " << round;
    }
    ASSERT_TRUE(picture(whole, {300, 300}) == picture(bare, {300, 300}));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
