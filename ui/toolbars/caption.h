// A text that appears beside something while the mouse rests on it. An object of the class
// "caption" shows one at a time:
//
//     object_method(caption, "show"_sym, object, &area, text, nullptr, nullptr, placement, 0);
//     object_method(caption, "hide"_sym);
//
// The area is on the screen, and the text stays within the object's "windowrect". Colours may be
// null.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

enum CaptionPlacement { CAPTION_ABOVE, CAPTION_BELOW, CAPTION_RIGHT, CAPTION_LEFT };

class ToolbarCaptionContainer {
public:
    virtual ~ToolbarCaptionContainer() = default;
    virtual void hideCaption() = 0; // and deletes it
};

class ToolbarCaptionComponent : public juce::Component, private juce::Timer {
public:
    ToolbarCaptionComponent(ToolbarCaptionContainer& container, const juce::String& text,
                            juce::Rectangle<int> item, int placement, juce::Rectangle<int> window,
                            juce::Colour textColour, juce::Colour backgroundColour, bool edges);

    void show(bool now); // else after half a second

    void paint(juce::Graphics& g) override;

private:
    void timerCallback() override; // waits for the mouse to leave

    ToolbarCaptionContainer& holder;
    const juce::String text;
    const juce::Rectangle<int> area;
    const juce::Colour textColour, backgroundColour;
    const bool edges;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ToolbarCaptionComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
