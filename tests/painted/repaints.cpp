#include "tests/painted/repaints.h"

#include <algorithm>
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
    bool invalidate(const juce::Rectangle<int>& area) override {
        for (auto& [part, look] : looks)
            look.painted.add(area);
        return true;
    }
    void releaseResources() override {}

    std::map<const juce::Component*, Look> looks; // of parts that may be gone

private:
    juce::Component& window;
};

// "kind x y width height"
juce::String place_of(const juce::String& line) {
    return juce::StringArray::fromTokens(line.trimStart(), " ", "").joinIntoString(" ", 0, 5);
}

} // namespace

void mark_stale(juce::Component& part, std::vector<ShownComponent>& shown) {
    juce::Component* const window = part.getTopLevelComponent();
    auto* const heard = dynamic_cast<Repaints*>(window->getCachedComponentImage());
    const auto before = heard ? heard->looks.find(&part) : decltype(heard->looks.find(&part))();
    if (!heard || before == heard->looks.end())
        return;
    const auto& [lines, painted] = before->second;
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
    juce::Component* const window = part.getTopLevelComponent();
    auto* heard = dynamic_cast<Repaints*>(window->getCachedComponentImage());
    if (!heard)
        window->setCachedComponentImage(heard = new Repaints(*window)); // which owns it
    Repaints::Look& look = heard->looks[&part] = {};
    for (const ShownComponent& each : shown)
        look.lines.add(each.line);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
