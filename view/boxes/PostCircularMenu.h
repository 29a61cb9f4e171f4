// The menus of a box on an unlocked canvas: that of the round button at its left edge, and those of
// its inlets. The interface file lists their commands ("modifymenu", "boxinletmenu"). Some commands
// bring entries of their own, which the view names when the menu opens (boxmenulists.cpp).
//
// Showing one handles events until it is closed: box, canvas and view may be gone afterwards.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class BoxComponent;
class PatcherComponent;

class PostCircularMenu {
public:
    // Also selects the box. Without a point on the screen it opens around the box's left edge.
    static void show(BoxComponent& box, PatcherComponent& canvas,
                     const juce::Point<int>* mouse = nullptr);
    static void showInletMenu(BoxComponent& box, void* view, long inlet);

    static bool isPointOverButton(BoxComponent& box, const juce::MouseEvent& event);
    // In the square at `offset` from the origin.
    static void paintLogoCircle(juce::Graphics& g, float offset, float size, bool mouseOver,
                                bool highlighted);
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
