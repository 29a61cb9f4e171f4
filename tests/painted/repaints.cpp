/*
 * Compares a component with how it was at an earlier call and leaves out whatever a repaint was
 * asked for in between. A Repaints sits in the window's cached-image slot and collects the
 * invalidated areas, once for every part in looks and once for the last picture. have_seen and
 * stale_pixels put it there at need, whereas mark_stale only reads it and changes nothing until
 * have_seen was called for the part. Each of the two records starts collecting afresh when its own
 * function stores a new look.
 */
#include "tests/painted/repaints.h"

#include <algorithm>
#include <cstring>
#include <map>

namespace {

// Hears what of a window is to be painted, and lets it paint as ever.
class Repaints : public juce::CachedComponentImage {
public:
    struct Look {
        juce::StringArray lines;
        juce::RectangleList<int> painted; // since then
    };

    explicit Repaints(juce::Component& component) : window(component) {}

    void paint(juce::Graphics& g) override { window.paintEntireComponent(g, false); }
    bool invalidateAll() override { return invalidate(window.getLocalBounds()); }
    // JUCE goes on with the repaint only when this returns true; false would keep the window from
    // being painted. The areas are in the window's coordinates.
    bool invalidate(const juce::Rectangle<int>& area) override {
        for (auto& [part, look] : looks)
            look.painted.add(area);
        picture.painted.add(area);
        return true;
    }
    void releaseResources() override {}

    // The keys are only compared, not followed, since the component behind one may have been
    // deleted.
    std::map<const juce::Component*, Look> looks; // of parts that may be gone

    struct {
        // Becomes null when the component is deleted, so that a new one at the same address does
        // not pass for it.
        juce::Component::SafePointer<juce::Component> part;
        juce::Image image;
        juce::RectangleList<int> painted;
    } picture; // the last one

private:
    juce::Component& window;
};

// "kind x y width height"
juce::String place_of(const juce::String& line) {
    return juce::StringArray::fromTokens(line.trimStart(), " ", "").joinIntoString(" ", 0, 5);
}

} // namespace

static Repaints& repaints_of(const juce::Component& part) {
    juce::Component* const window = part.getTopLevelComponent();
    auto* heard = dynamic_cast<Repaints*>(window->getCachedComponentImage());
    if (!heard)
        window->setCachedComponentImage(heard = new Repaints(*window)); // which owns it
    return *heard;
}

void mark_stale(juce::Component& part, std::vector<ShownComponent>& shown) {
    juce::Component* const window = part.getTopLevelComponent();
    auto* const heard = dynamic_cast<Repaints*>(window->getCachedComponentImage());
    const auto before = heard ? heard->looks.find(&part) : decltype(heard->looks.find(&part))();
    if (!heard || before == heard->looks.end())
        return;
    const auto& [lines, painted] = before->second;
    // A line is stale when its end changed in place: "label 4 15 60 20 Save" after "label 4 15 60
    // 20 Open" counts unless a repaint touched its area. At x 5 it would find no old place and not
    // count.
    for (ShownComponent& each : shown)
        // Others are new, or were in a group.
        each.isStale =
            !lines.contains(each.line) &&
            !painted.intersectsRectangle(window->getLocalArea(nullptr, each.area)) &&
            std::any_of(lines.begin(), lines.end(), [place = place_of(each.line)](const auto& old) {
                return place_of(old) == place;
            });
}

void have_seen(juce::Component& part, const std::vector<ShownComponent>& shown) {
    Repaints::Look& look = repaints_of(part).looks[&part] = {};
    for (const ShownComponent& each : shown)
        look.lines.add(each.line);
}

juce::Rectangle<int> stale_pixels(juce::Component& part) {
    auto& [known, before, painted] = repaints_of(part).picture;
    const juce::Image now = part.createComponentSnapshot(part.getLocalBounds());
    juce::Rectangle<int> stale;
    if (known == &part && before.getBounds() == now.getBounds()) {
        juce::Image::BitmapData old(before, juce::Image::BitmapData::readWrite);
        const juce::Image::BitmapData all(now, juce::Image::BitmapData::readOnly);
        const auto pixels = [&all](int width) { return (size_t)(width * all.pixelStride); };
        // What was to be painted is copied from the new picture into the old one, so those pixels
        // compare equal and only the unasked changes are left. The intersection keeps the copy
        // inside both pictures, whose bounds are equal here.
        for (const juce::Rectangle<int>& each : painted) {
            const juce::Rectangle<int> area =
                part.getLocalArea(part.getTopLevelComponent(), each).getIntersection(now.getBounds());
            for (int y = area.getY(); y < area.getBottom(); ++y)
                memcpy(old.getPixelPointer(area.getX(), y), all.getPixelPointer(area.getX(), y),
                       pixels(area.getWidth()));
        }
        for (int y = 0; y < all.height; ++y) {
            if (!memcmp(old.getLinePointer(y), all.getLinePointer(y), pixels(all.width)))
                continue;
            for (int x = 0; x < all.width; ++x)
                if (memcmp(old.getPixelPointer(x, y), all.getPixelPointer(x, y), pixels(1)))
                    stale = stale.isEmpty() ? juce::Rectangle<int>(x, y, 1, 1)
                                            : stale.getUnion({x, y, 1, 1});
        }
    }
    known = &part;
    before = now;
    painted.clear();
    return stale;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
