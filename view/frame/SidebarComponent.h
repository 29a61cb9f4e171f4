// The column between the canvas and the right toolbar: a page, which is the view of another
// patcher, and the divider that one drags.
#pragma once

#include "view/frame/PatcherFrameComponent.h"

class SidebarComponent : public juce::Component {
public:
    static constexpr int dividerWidth = 5;
    static constexpr int minimumWidth = 240; // without the divider

    SidebarComponent(PatcherFrameComponent& frame, int firstWidth);
    ~SidebarComponent() override;

    // The former page is hidden and belongs to its owner again. Null: none.
    void setPage(_patcherview* page);
    _patcherview* getPage() const; // null, too, once it is gone

    int getWantedWidth() const { return wantedWidth; } // without the divider
    void setWantedWidth(int width) { wantedWidth = width; }

    void resized() override;
    void paint(juce::Graphics& g) override;
    void childrenChanged() override;

private:
    class Divider;

    PatcherFrameComponent& owner;
    SafePointer<PatcherFrameComponent> page;
    std::unique_ptr<juce::Component> divider;
    int wantedWidth;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(SidebarComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
