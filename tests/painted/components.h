// What stands in a window, a line for each component that is seen: "kind x y width height 'what it
// says' sum", below its parent. The sum is that of its drawing.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <string>
#include <vector>

struct ShownComponent {
    juce::String line;
    juce::Rectangle<int> area; // on the screen
    juce::StringArray steps;   // of its drawing
    bool isStale = false;      // see repaints.h
};

std::vector<ShownComponent> shown_in(juce::Component& window);

// The lines, with the steps of each drawing below in place of its sum, for stored results
// (tests/support/stored.h). The component has to be visible, but needs no window.
std::string drawing_of(juce::Component& component);

// Where all in there lies: less than the above, and told sooner.
juce::String layout_of(const juce::Component& window);

juce::String kind_of(const juce::Component& c); // its class, without namespaces
juce::Component* find_kind(juce::Component& in, const juce::String& kind); // the first, or null

// The place on the screen where a window says exactly this, drawn or as a hint: the first from the
// front. The window comes along; null: nowhere.
juce::Component* find_text(const juce::String& text, juce::Point<int>& place);

std::vector<juce::Component*> shown_windows(); // the front one first, without shadows

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
