#include "view/canvas/CrowdedLayer.h"

#include <algorithm>

// The framework asks it to paint the layer, instead of going through all components.
class CrowdedLayer::Painter : public juce::CachedComponentImage {
public:
    explicit Painter(CrowdedLayer& painted) : layer(painted) {}

    // Whoever is painted may change the layer.
    void paint(juce::Graphics& g) override {
        const juce::Rectangle<int> area = g.getClipBounds();
        for (int i = -1; (i = layer.nextWithin(area, i + 1)) >= 0;) {
            juce::Component& child = *layer.getChildComponent(i);
            if (!child.isVisible())
                continue;
            const juce::Graphics::ScopedSaveState saved(g);
            if (!child.isPaintingUnclipped() && !g.reduceClipRegion(child.getBounds()))
                continue;
            g.setOrigin(child.getPosition());
            child.paintEntireComponent(g, false);
        }
    }
    bool invalidateAll() override { return true; } // nothing is kept
    bool invalidate(const juce::Rectangle<int>&) override { return true; }
    void releaseResources() override {}

private:
    CrowdedLayer& layer;
};

CrowdedLayer::CrowdedLayer() {
    setCachedComponentImage(new Painter(*this));
}

int CrowdedLayer::placeOf(const juce::Component* component) const {
    const juce::Array<juce::Component*>& all = getChildren();
    if (!component || all.isEmpty())
        return -1;
    for (const int end : {0, all.size() - 1})
        if (all[end] == component)
            return lastPlace = end;
    int up = std::min(lastPlace, all.size()), down = up - 1;
    for (; up < all.size() || down >= 0; ++up, --down)
        for (const int place : {up, down})
            if (all[place] == component)
                return lastPlace = place;
    return -1;
}

void CrowdedLayer::takeOut(juce::Component& component) {
    if (!component.hasKeyboardFocus(true))
        removeChildComponent(placeOf(&component));
}

void CrowdedLayer::childBoundsChanged(juce::Component* child) {
    constexpr int many = 50; // for which it takes longer to search than to begin anew
    if (areas.empty())
        return;
    const int place = ++moves < many ? placeOf(child) : -1;
    if (place < 0 || (int)areas.size() != getNumChildComponents())
        return areas.clear();
    const juce::Rectangle<int> area = child->getBounds();
    juce::Rectangle<int>& all = joined[(size_t)(place / together)];
    areas[(size_t)place] = area;
    all = all.getUnion(area);
}

void CrowdedLayer::measure() {
    areas.clear();
    joined.clear();
    moves = 0;
    for (const juce::Component* const child : getChildren()) {
        if (areas.size() % together == 0)
            joined.emplace_back();
        areas.push_back(child->getBounds());
        joined.back() = joined.back().getUnion(areas.back());
    }
}

// The lowest component from there on that reaches into the area, or -1.
int CrowdedLayer::nextWithin(juce::Rectangle<int> area, int from) {
    if ((int)areas.size() != getNumChildComponents())
        measure();
    for (size_t i = (size_t)from; i < areas.size();) {
        if (i % together == 0 && !joined[i / together].intersects(area))
            i += together;
        else if (areas[i].intersects(area))
            return (int)i;
        else
            ++i;
    }
    return -1;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
