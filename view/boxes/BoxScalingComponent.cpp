/*
 * Draws a frame with eight handles around some boxes, or at a free point, and tells which handle a
 * place on the canvas hits. It moves no box itself: sizingModeForPosition() says what lies under
 * the mouse, and setGrabbed() shows what is held. The frame is measured from the boxes in
 * getBoundsCanvasRelative(), so after a change of the boxes it is right only once the bounds were
 * updated. In OPEN_SPACE the frame is set from outside instead, and the boxes are those that
 * selectObjectsBelowAndToTheRight() has found.
 */
#include "view/boxes/BoxScalingComponent.h"

#include "graphics/context.h"
#include "patcher/patcher.h"
#include "view/boxes/BoxSizingComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "zub/atom.h"
#include "zub/boxlists.h"
#include "zub/jbox.h"
#include "zub/linklist.h"

#include <algorithm>
#include <cmath>
#include <utility>

// In canvas units. Half a handle, 3, stands out beyond the frame, so the margin of 6 leaves room
// for it within the component.
constexpr double margin = 6, handle_size = 6;

BoxScalingComponent::BoxScalingComponent(PatcherComponent& patcherComponent, Mode scaleMode,
                                         const std::vector<_jbox*>& scaled, _pt corner, bool add)
    : ZoomableComponent(patcherComponent.getZoomController()), canvas(patcherComponent),
      mode(scaleMode), grabbed(SIZE_NONE) {
    setInterceptsMouseClicks(false, false);
    if (mode == OPEN_SPACE) {
        constexpr double side = 20;
        frame = {corner.x, corner.y, side, side};
    } else {
        boxes = scaled.empty() ? canvas.getSelection() : scaled;
    }
    if (add) {
        (mode == OPEN_SPACE ? canvas.getPatchingToolsLayer() : canvas.getHideWhenDraggingLayer())
            .addAndMakeVisible(this);
        updateComponentBounds();
    }
}

void BoxScalingComponent::updateBoxes(const std::vector<_jbox*>& scaled) {
    if (mode == OPEN_SPACE)
        return;
    boxes = scaled;
    // With an empty list the frame isn't measured again, so it would otherwise keep the place of
    // the former boxes.
    frame = {};
    if (getParentComponent())
        updateComponentBounds();
}

void BoxScalingComponent::selectObjectsBelowAndToTheRight() {
    boxes.clear();
    std::vector<symbol*> ids;
    for (const linklistelem* e = canvas.getPatcher()->boxes->head; e; e = e->next) {
        auto* const box = (_jbox*)e->thing;
        // Boxes that can't be seen in the presentation, or that lie in a locked background, stay
        // where they are.
        if (!box || (canvas.getPresentation() && !box->presentation) ||
            (canvas.getPatcher()->bglocked && box->background))
            continue;
        const _rect& r = canvas.getPresentation() ? box->presentation_rect : box->patching_rect;
        // A box still counts if the point lies within its first two thirds. One at x 100 with a
        // width of 50 is taken up to x 133, and the same must hold for y.
        if (frame.x <= r.x + 0.66 * r.width && frame.y <= r.y + 0.66 * r.height) {
            boxes.push_back(box);
            ids.push_back(box->id);
        }
    }
    canvas.selectIds(ids);
}

// The pointer is only compared and not read. The frame stays as it is until the bounds are next
// updated.
void BoxScalingComponent::forget(const void* box) {
    std::erase(boxes, box);
}

void BoxScalingComponent::setFrame(const _rect& rect) {
    frame = rect;
    updateComponentBounds();
}

void BoxScalingComponent::setWantsRectangles(bool wants) {
    if (std::exchange(rectangles, wants) != wants)
        repaint();
}

void BoxScalingComponent::setGrabbed(int sizingMode) {
    grabbed = sizingMode;
    // The grabbed handle is seen while all others are hidden.
    juce::Component& hidden = canvas.getHideWhenDraggingLayer();
    // Only a frame that lies in the hidden layer is lifted out, and `lifted` remembers this, so
    // that letting go doesn't move a frame that was elsewhere.
    if (grabbed != SIZE_NONE && getParentComponent() == &hidden) {
        canvas.getPatchingToolsLayer().addAndMakeVisible(this);
        lifted = true;
    } else if (grabbed == SIZE_NONE && std::exchange(lifted, false)) {
        hidden.addAndMakeVisible(this);
    }
    repaint();
}

_rect BoxScalingComponent::getRectangleBounds(int sizingMode) const {
    constexpr double half = handle_size / 2;
    const double w = frame.width, h = frame.height;
    // In the order of SizingMode, which is the index into this array: clockwise from the top left
    // corner.
    const _pt middles[] = {
        {0, 0}, {w / 2, 0}, {w, 0}, {w, std::nearbyint(h / 2)}, {w, h}, {std::nearbyint(w / 2), h},
        {0, h}, {0, h / 2},
    };
    if (sizingMode == SIZE_MOVE)
        return {0, 0, w, h};
    if (sizingMode < 0 || sizingMode >= SIZE_MOVE)
        return {};
    const _pt& middle = middles[sizingMode];
    return {middle.x - half, middle.y - half, handle_size, handle_size};
}

int BoxScalingComponent::sizingModeForPosition(double x, double y) const {
    const _pt place{x - frame.x, y - frame.y};
    // The handles come before the inside because they overlap it. In a frame of 100 by 50 at (200,
    // 100), the place (199, 99) becomes (-1, -1) and hits the top left handle, which reaches from
    // -3 to 3; (195, 95) misses it but is within the margin and moves the frame.
    for (int i = SIZE_TOPLEFT; rectangles && i <= SIZE_LEFT; ++i)
        if (jgraphics_ptinrect(place, getRectangleBounds(i)))
            return i;
    const bool inside = place.x >= -margin && place.y >= -margin &&
                        place.x < frame.width + margin && place.y < frame.height + margin;
    return mayMove && inside ? SIZE_MOVE : SIZE_NONE;
}

void BoxScalingComponent::getBoundsCanvasRelative(double& x, double& y, double& width,
                                                  double& height) {
    if (mode != OPEN_SPACE && !boxes.empty()) {
        std::vector<atom> atoms(boxes.size());
        for (size_t i = 0; i < boxes.size(); ++i)
            atom_setobj(&atoms[i], boxes[i]);
        jpatcher_boxspan(canvas.getPatcher(), canvas.getView(), (long)atoms.size(), atoms.data(),
                         &frame);
    }
    x = frame.x - margin;
    y = frame.y - margin;
    width = frame.width + 2 * margin;
    height = frame.height + 2 * margin;
}

void BoxScalingComponent::paint(juce::Graphics& g, const juce::AffineTransform& transform) {
    const juce::Colour outline = colour ? *colour
                                        : juce_color_from_jrgba(canvas.getPatcher()->editingbgcolor)
                                              .contrasting(0.75f)
                                              .withAlpha(0.75f);
    // The component begins one margin outside of the frame, so the frame's corner has to be moved
    // in by as much before scaling.
    const auto shift =
        juce::AffineTransform::translation((float)margin - 0.5f, (float)margin - 0.5f)
            .followedBy(transform);
    g.setColour(outline);
    // Edge by edge and no further than one sees: boxes may lie anywhere.
    const juce::Rectangle<float> seen = g.getClipBounds().toFloat().expanded(2);
    // At least one pixel, so that the outline doesn't vanish when zoomed out.
    const float line = std::max(1.0f, (float)canvas.getZoomFactor());
    const auto draw = [&](const _rect& r) {
        juce::Rectangle<float> where =
            juce::Rectangle<float>((float)r.x, (float)r.y, (float)r.width, (float)r.height)
                .transformedBy(shift);
        // Each call cuts its strip off what is left, so no corner is painted twice, which would
        // show in a translucent colour.
        for (const auto& edge : {where.removeFromTop(line), where.removeFromBottom(line),
                                 where.removeFromLeft(line), where.removeFromRight(line)})
            g.fillRect(edge.getIntersection(seen));
    };
    // While a handle is held only that one is drawn. With SIZE_MOVE, which is no handle, nothing
    // is drawn at all.
    const bool alone = grabbed != SIZE_NONE && mode != OPEN_SPACE;
    for (int i = SIZE_TOPLEFT; rectangles && i <= SIZE_LEFT; ++i)
        if (!alone || i == grabbed)
            draw(getRectangleBounds(i));
    if (!alone)
        draw({0, 0, frame.width, frame.height});
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
