// Zooming and scrolling a canvas: by the wheel, by commands, and to what must be seen.
#include "kernel/object/symbol_literal.h"
#include "view/canvas/PatcherComponent.h"
#include "view/canvas/modifiers.h"
#include "view/patcherview.h"
#include "view/workof.h"
#include "zub/attr.h"
#include "zub/jbox.h"
#include "zub/preferences.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <utility>

// A run of steps belongs to what got the first: scrolling past a slider must not turn it.
void PatcherComponent::wheel(const juce::MouseEvent& e, const juce::MouseWheelDetails& details) {
    typedef void (*wheelmethod)(void*, void*, _pt, long, double, double);
    constexpr juce::uint32 pause = 250;
    if (e.mods.isCommandDown()) {
        // The exponential makes equal turns up and down cancel out: with a preference of 100, a
        // delta of 0.5 multiplies by about 1.65 and -0.5 by about 0.61, which gives 1 again.
        zoomAt(e, std::exp(details.deltaY * preferences_getfloat("wheelzoomfactor") / 100));
        return;
    }
    const juce::uint32 now = juce::Time::getMillisecondCounter();
    // Each step that gets here renews the time, so a run lasts as long as its gaps stay below 250
    // ms. The unsigned difference stays right when the counter wraps.
    const bool goesOn = now - std::exchange(lastWheel, now) < pause;
    const Target target = targetAt(e);
    _jbox* const box = target.kind == HIT_CONTENTS ? target.box : nullptr;
    const method direct = box ? zgetfn(box, "mousewheeldirect"_sym) : nullptr;
    const auto turn = box ? (wheelmethod)zgetfn(box, "mousewheel"_sym) : nullptr;
    const void* const found = direct || turn ? box : nullptr;
    if (!goesOn)
        wheelTarget = found;
    // Null means that the run scrolls the canvas, even over a box that takes the wheel. A run that
    // began on a box and has left it is swallowed until a pause ends it. The stored pointer is
    // only compared, never followed.
    if (!wheelTarget || wheelTarget != found) {
        if (!wheelTarget) {
            juce::MouseWheelDetails d = details;
            if (e.mods.isShiftDown() && d.deltaX == 0)
                std::swap(d.deltaX, d.deltaY);
            viewport.useMouseWheelMoveIfNeeded(
                e.withNewPosition(e.position).getEventRelativeTo(&viewport), d);
        }
        return;
    }
    const WorkOf work(box);
    if (direct)
        direct(box, view, &e, &details);
    else
        turn(box, view, pointInBox(box, e), zub_modifiers_from_juce_modifier_keys(e.mods, 0),
             details.deltaX, details.deltaY);
}

// The point under the mouse stays there.
void PatcherComponent::zoomAt(const juce::MouseEvent& event, double factor) {
    // The limits give way to a zoom that is already outside them: at 8, a step up stays at 8
    // instead of falling to 4, and a step down by 0.9 goes to 7.2.
    constexpr double least = 0.25, most = 4;
    const juce::Point<double> place = positionOf(event);
    const juce::Point<float> seen = viewport.getLocalPoint(event.eventComponent, event.position);
    const double now = getZoomFactor();
    const double next = std::clamp(now * factor, std::min(least, now), std::max(most, now));
    // Setting the attribute may end with this component deleted.
    const juce::WeakReference<juce::Component> alive(this);
    object_attr_setfloat(view, "zoomfactor"_sym, next);
    // The zoom is read again, as it now is. With canvas point 100 under a mouse 50 pixels from the
    // left edge, zoom 2 puts that edge at 75.
    if (alive)
        scrollTo(place.x - seen.x / getZoomFactor(), place.y - seen.y / getZoomFactor(), false);
}

// Keeps the centre in place. From zoom 1 to 2, a view 400 wide at 100 has its centre at 300 and a
// ratio of 0.5, so its new left edge is 200. The ratio needs the old zoom, and scrollTo the new
// one.
void PatcherComponent::zoomTo(double factor) {
    const _rect seen = getVisibleCanvasRect();
    const _pt centre = {seen.x + seen.width / 2, seen.y + seen.height / 2};
    const double ratio = zoomController.getZoomFactor() / factor;
    const juce::Rectangle<int> before = viewport.getViewArea();
    zoomController.ZoomTo(factor);
    contentBoundsChanged();
    scrollTo(centre.x - seen.width * ratio / 2, centre.y - seen.height * ratio / 2, false);
    if (viewport.getViewArea() == before) // the same pixels show other places
        viewport.visibleAreaChanged(before);
}

// The constraint comes last and also holds for an animated scroll: the viewport then answers with
// the goal, so the goal is corrected and not the place passed on the way.
void PatcherComponent::scrollTo(double x, double y, bool animate) {
    constexpr int animationtime = 200;
    const juce::Point<int> corner = zoomController.canvasToWorld(x, y) - area.getPosition();
    viewport.setViewPosition(corner.x, corner.y, animate ? animationtime : 0);
    viewport.constrainVisibleArea();
}

// Only the remembered step scrolls back, and only once, because taking the corner clears the
// record. Zero stands for no step.
void PatcherComponent::stepTakenBack(long number) {
    if (!number || scrolled.step != number)
        return;
    const _pt corner = std::exchange(scrolled, {}).corner;
    contentBoundsChanged(); // without the room that was made on the way
    scrollTo(corner.x, corner.y, false);
}

void PatcherComponent::scrollToShow(const _rect& rect, bool animate) {
    const _rect seen = getVisibleCanvasRect();
    // Works on one axis and returns the seen position itself when no move is needed, so the exact
    // comparison below is enough. In a view from 0 to 400, something 50 long at 500 gives 150, and
    // at 100 it gives 0.
    const auto nearest = [](double from, double size, double seenfrom, double seensize) {
        if (size > seensize) { // half a view of it is enough
            // Negative when nothing of it is in view. With 400 seen from 0, something 1000 long at
            // 100 shows 300 and stays; at 300 it shows 100, and the view goes to its start.
            const double part =
                std::min(from + size, seenfrom + seensize) - std::max(from, seenfrom);
            return part >= seensize / 2 ? seenfrom : from;
        }
        if (from < seenfrom)
            return from;
        return std::max(seenfrom, from + size - seensize);
    };
    const double x = nearest(rect.x, rect.width, seen.x, seen.width);
    const double y = nearest(rect.y, rect.height, seen.y, seen.height);
    if (x != seen.x || y != seen.y)
        scrollTo(x, y, animate);
}

void PatcherComponent::scrollBy(int dx, int dy) {
    viewport.juce::Viewport::setViewPosition(viewport.getViewPositionX() + dx,
                                             viewport.getViewPositionY() + dy);
}

void PatcherComponent::showCanvasRect(const _rect& rect) {
    const int width = viewport.getMaximumVisibleWidth();
    // An empty rectangle or a viewport without width would give no usable factor; then it only
    // scrolls.
    if (rect.width > 0 && rect.height > 0 && width > 0) {
        // The smaller ratio lets both sides fit: 400 by 200 in a view of 800 by 600 gives 2, not
        // 3.
        const double factor =
            std::min(width / rect.width, viewport.getMaximumVisibleHeight() / rect.height);
        object_attr_setfloat(view, "zoomfactor"_sym, factor);
    }
    scrollTo(rect.x, rect.y, false);
}

void PatcherComponent::updateOffset(double dx, double dy) {
    view->minimumviewspan = {dx, dy, getWidth() / getZoomFactor(), getHeight() / getZoomFactor()};
    // From here on constrainVisibleArea does nothing, until the constraint is switched on again.
    viewport.setConstrainViewPosition(false);
    contentBoundsChanged();
    scrollTo(dx, dy, false);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
