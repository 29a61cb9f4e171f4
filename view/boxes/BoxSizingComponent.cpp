/*
 * Places and draws the small square handles of a selected box and picks the mouse cursor for each
 * way of sizing. The place is worked out in canvas units by getBoundsCanvasRelativeForBox(), which
 * is static and so also works without a handle. A handle listens to its box and updates its bounds
 * when the box moves or changes its size. It holds the box by reference and unregisters in its
 * destructor, so the box must outlive it.
 */
#include "view/boxes/BoxSizingComponent.h"

#include "view/boxes/BoxComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "zub/jbox.h"

juce::MouseCursor cursorForSizing(int mode) {
    using Cursor = juce::MouseCursor;
    switch (mode) {
    case SIZE_TOP:
    case SIZE_BOTTOM:
        return Cursor::UpDownResizeCursor;
    case SIZE_LEFT:
    case SIZE_RIGHT:
        return Cursor::LeftRightResizeCursor;
    case SIZE_TOPRIGHT:
    case SIZE_BOTTOMLEFT:
        return Cursor::BottomLeftCornerResizeCursor;
    case SIZE_TOPLEFT:
    case SIZE_BOTTOMRIGHT:
        return Cursor::BottomRightCornerResizeCursor;
    case SIZE_MOVE:
        return Cursor::DraggingHandCursor;
    default:
        return Cursor::NormalCursor;
    }
}

BoxSizingComponent::BoxSizingComponent(PatcherComponent& patcherComponent,
                                       BoxComponent& boxComponent, SizingMode edges,
                                       SizingMode place)
    : ZoomableComponent(patcherComponent.getZoomController()), canvas(patcherComponent),
      box(boxComponent), behaviour(edges), position(place) {
    // Clicks pass through to what lies below; the canvas asks isHitBy() instead.
    setInterceptsMouseClicks(false, false);
    canvas.getHideWhenDraggingLayer().addAndMakeVisible(this);
    updateComponentBounds();
    box.addComponentListener(this);
}

BoxSizingComponent::~BoxSizingComponent() {
    box.removeComponentListener(this);
}

bool BoxSizingComponent::isHitBy(juce::Point<int> place) const {
    constexpr int around = 3;
    return getBounds().expanded(around).contains(place);
}

double BoxSizingComponent::getSquareSize(double zoom) {
    constexpr double side = 8, least = 2; // canvas units; pixels
    // A handle shrinks with the zoom down to 2 pixels and no further. At a zoom of 0.1 the usual 8
    // units would be 0.8 pixels, so it gets 2 / 0.1 = 20 units.
    return side * zoom < least ? least / zoom : side;
}

void BoxSizingComponent::getBoundsCanvasRelativeForBox(PatcherComponent& canvas, BoxComponent& box,
                                                       SizingMode position, double& x, double& y,
                                                       double& width, double& height) {
    const double side = getSquareSize(canvas.getZoomFactor());
    double left, top, w, h;
    box.getBoundsCanvasRelative(left, top, w, h);
    const double margin = BoxComponent::getMargin();
    _jboxdrawparams params{};
    jbox_getdrawparams((_jbox*)box.getObject(), canvas.getView(), &params);
    const double line = params.bordersize / 2;
    // The bounds of the component include a margin on each side, but the handles belong on the box
    // itself.
    left += margin;
    top += margin;
    w -= 2 * margin;
    h -= 2 * margin;
    // Puts the middle of the handle on the middle of the border line. For a box from 100 with a
    // width of 60 and a border of 2, the left gives 101, the right 159 and the centre 130.
    const auto along = [line](double from, double length, int where) {
        return where < 0 ? from + line : where > 0 ? from + length - line : from + length / 2;
    };
    // These comparisons rely on the clockwise order of SizingMode and hold for the eight handles
    // only, not for SIZE_MOVE or SIZE_NONE.
    const bool atLeft = position == SIZE_TOPLEFT || position >= SIZE_BOTTOMLEFT;
    const bool atRight = position >= SIZE_TOPRIGHT && position <= SIZE_BOTTOMRIGHT;
    const bool atTop = position <= SIZE_TOPRIGHT;
    const bool atBottom = position >= SIZE_BOTTOMRIGHT && position <= SIZE_BOTTOMLEFT;
    x = along(left, w, atRight - atLeft) - side / 2;
    y = along(top, h, atBottom - atTop) - side / 2;
    width = height = side;
}

void BoxSizingComponent::getBoundsCanvasRelative(double& x, double& y, double& width,
                                                 double& height) {
    getBoundsCanvasRelativeForBox(canvas, box, position, x, y, width, height);
}

void BoxSizingComponent::paint(juce::Graphics& g, const juce::AffineTransform&) {
    // Taken from the component's own pixels, which already follow the zoom, so the transform isn't
    // needed.
    const juce::Rectangle<float> square = getLocalBounds().toFloat().reduced(0.5f);
    g.setColour(juce::Colours::white.withAlpha(0.7f));
    g.fillRect(square);
    g.setColour(juce::Colours::black.withAlpha(canvas.getPresentation() ? 1.0f : 0.5f));
    g.drawRect(square, 1);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
