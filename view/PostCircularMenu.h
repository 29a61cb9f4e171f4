// The menus of a box: that of the round button at its left edge, and those of its inlets.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class BoxComponent;
class PatcherComponent;

class PostCircularMenu {
public:
    // Both run the event loop: the box and the canvas may be gone afterwards.
    static void show(BoxComponent&, PatcherComponent&) {}
    static void showInletMenu(BoxComponent&, void* /*view*/, long /*inlet*/) {}

    static bool isPointOverButton(BoxComponent&, const juce::MouseEvent&) { return false; }
    // In the square at `offset` from the origin.
    static void paintLogoCircle(juce::Graphics&, float /*offset*/, float /*size*/,
                                bool /*mouseOver*/, bool /*highlighted*/) {}
};
