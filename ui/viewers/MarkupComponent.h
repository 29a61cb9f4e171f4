// The text of a markup box in one view.
#pragma once

#include "ui/widgets/HypertextComponent.h"

struct _markup;

class MarkupComponent : public juce::Component, private HypertextComponent::Listener {
public:
    MarkupComponent(_markup* shownBox, void* inView, bool scrolls); // both outlive it
    ~MarkupComponent() override;

    void setBorderSize(int size);
    void setBackgroundColor(juce::Colour colour);
    HypertextComponent& getLayout() { return *text; }
    void scrollToTop();

    void paint(juce::Graphics& g) override;
    void resized() override;

private:
    void linkClicked(HypertextComponent*, juce::String& target) override;

    _markup* const box;
    void* const view;
    std::unique_ptr<juce::Viewport> viewport; // null: the text isn't scrolled
    std::unique_ptr<HypertextComponent> text;
    int border = 2;
    juce::Colour background;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(MarkupComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
