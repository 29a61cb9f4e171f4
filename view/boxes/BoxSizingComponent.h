// A handle at a corner or an edge of a selected box. The canvas finds out when it is pressed.
#pragma once

#include "view/canvas/ZoomableComponent.h"

class BoxComponent;
class PatcherComponent;

enum SizingMode {
    SIZE_TOPLEFT,
    SIZE_TOP,
    SIZE_TOPRIGHT,
    SIZE_RIGHT,
    SIZE_BOTTOMRIGHT,
    SIZE_BOTTOM,
    SIZE_BOTTOMLEFT,
    SIZE_LEFT,
    SIZE_MOVE, // inside of a frame
    SIZE_NONE,
};

juce::MouseCursor cursorForSizing(int mode);

class BoxSizingComponent : public ZoomableComponent, private juce::ComponentListener {
public:
    // It moves the edges of `behaviour` and sits at `position`, which can be another corner.
    BoxSizingComponent(PatcherComponent& patcherComponent, BoxComponent& boxComponent,
                       SizingMode behaviour, SizingMode position);
    ~BoxSizingComponent() override;

    BoxComponent& getBoxComponent() const { return box; }
    SizingMode getBehaviour() const { return behaviour; }
    bool isHitBy(juce::Point<int> place) const; // in the reference component; also a bit beside it

    static double getSquareSize(double zoom); // in canvas units
    static void getBoundsCanvasRelativeForBox(PatcherComponent& canvas, BoxComponent& box,
                                              SizingMode position, double& x, double& y,
                                              double& width, double& height);

    using ZoomableComponent::paint;
    void paint(juce::Graphics& g, const juce::AffineTransform& transform) override;
    void getBoundsCanvasRelative(double& x, double& y, double& width, double& height) override;

private:
    void componentMovedOrResized(Component&, bool, bool) override { updateComponentBounds(); }

    PatcherComponent& canvas;
    BoxComponent& box;
    const SizingMode behaviour, position;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(BoxSizingComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
