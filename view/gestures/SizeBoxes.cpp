/*
 * Turns the pull on a handle into new rectangles for the selected boxes that can grow. begin()
 * gathers them and sets up snapping. moveTo() works out the rectangle of the pressed box, snaps
 * it, and passes the change of its width and height to all of them through resized(). Every move
 * is measured from the first rectangles and not from the last ones, so rounding doesn't add up.
 */
#include "view/gestures/SizeBoxes.h"

#include "kernel/object/symbol_literal.h"
#include "zub/jbox.h"

#include <algorithm>
#include <cmath>

// The range tests rely on the handle constants running clockwise from the top left. A corner lies
// in two ranges and so moves two edges. The left side closes the circle, which is why its three
// handles are named one by one.
DraggedEdges::DraggedEdges(int handle)
    : left(handle == SIZE_TOPLEFT || handle == SIZE_LEFT || handle == SIZE_BOTTOMLEFT),
      top(handle <= SIZE_TOPRIGHT), right(handle >= SIZE_TOPRIGHT && handle <= SIZE_BOTTOMRIGHT),
      bottom(handle >= SIZE_BOTTOMRIGHT && handle <= SIZE_BOTTOMLEFT) {
}

void constrainAspectRatio(int handle, double& left, double& top, double& right, double& bottom,
                          const _rect& first) {
    // An empty rectangle has no ratio and would make the divisions below divide by zero.
    if (first.width <= 0 || first.height <= 0)
        return;
    const DraggedEdges edges(handle);
    const double wide = (right - left) / first.width, high = (bottom - top) / first.height;
    const bool sideways = edges.left || edges.right, upright = edges.top || edges.bottom;
    // A side handle scales by its own axis, a corner by the axis that moved farther from 1. From
    // 100 x 50 to 150 x 60 the factors are 1.5 and 1.2, so 1.5 wins and the result is 150 x 75.
    const double factor =
        sideways && (!upright || std::abs(wide - 1) >= std::abs(high - 1)) ? wide : high;
    const double width = first.width * factor, height = first.height * factor;
    if (edges.left)
        left = right - width;
    else
        right = left + width;
    if (edges.top)
        top = bottom - height;
    else
        bottom = top + height;
}

SizeBoxes::SizeBoxes(PatcherComponent& patcherComponent, const juce::MouseEvent& press,
                     _jbox* pressed, int handle)
    : Drag(patcherComponent, press), step(patcherComponent, "Size Objects"_sym), box(pressed),
      mode(handle), edges(handle) {
}

void SizeBoxes::begin(const juce::MouseEvent&) {
    if (!canvas || !box)
        return;
    std::vector<_jbox*> all = canvas->getSelection();
    std::erase_if(all, [](const _jbox* each) { return each->nogrow; });
    // Unless the pressed box is selected and can grow, `moved` stays empty and moveTo() does
    // nothing.
    if (std::find(all.begin(), all.end(), box) == all.end())
        return;
    if (all.size() == 1)
        step.setName("Size Object"_sym);
    moved.emplace(*canvas, all, step);
    // No leader is given, so only edges of other boxes catch. Boxes that change size themselves
    // are left out as targets.
    snapping.emplace(*canvas, nullptr,
                     [this](const _jbox* b) { return moved->getFirst(b) != nullptr; });
}

// The edge that isn't dragged stays where it is, whatever size the box takes.
static _rect resized(_jbox* box, symbol* layout, const _rect& first, const DraggedEdges& edges,
                     const _rect& change) {
    // Kept before the size is limited. With x 10, width 100 and the left edge dragged, a width of
    // 80 puts x at 110 - 80 = 30.
    const double far = first.x + first.width, low = first.y + first.height;
    _rect r{first.x, first.y, std::max(1.0, first.width + change.width),
            std::max(1.0, first.height + change.height)};
    // With growy alone the box becomes square, and the width decides unless only the top or bottom
    // is dragged. With neither flag the height stays.
    if (box->growy && !box->growboth)
        (edges.left || edges.right ? r.height : r.width) =
            edges.left || edges.right ? r.width : r.height;
    else if (!box->growboth)
        r.height = first.height;
    jbox_checksize(box, layout, &r);
    if (edges.left)
        r.x = far - r.width;
    if (edges.top)
        r.y = low - r.height;
    return r;
}

void SizeBoxes::moveTo(juce::Point<double> place, const juce::MouseEvent& event) {
    const _rect* const first = moved && box ? moved->getFirst(box) : nullptr;
    if (!first)
        return;
    const double dx = place.x - start.x, dy = place.y - start.y;
    double left = first->x + (edges.left ? dx : 0), top = first->y + (edges.top ? dy : 0);
    double right = first->x + first->width + (edges.right ? dx : 0);
    double bottom = first->y + first->height + (edges.bottom ? dy : 0);
    _rect wanted{left, top, right - left, bottom - top};
    if (event.mods.isCommandDown())
        snapping->letGo();
    else
        snapping->correctSize(edges.left, edges.top, edges.right, edges.bottom, wanted);
    // Comes after snapping, so the ratio has the last word and may take an edge off the line it
    // caught.
    if (event.mods.isShiftDown()) {
        left = wanted.x;
        top = wanted.y;
        right = left + wanted.width;
        bottom = top + wanted.height;
        constrainAspectRatio(mode, left, top, right, bottom, *first);
        wanted = {left, top, right - left, bottom - top};
    }
    // A distance, not a factor: if the pressed box goes from 100 to 130 wide, one of 40 is asked
    // to become 70.
    const _rect change{0, 0, wanted.width - first->width, wanted.height - first->height};
    symbol* const layout =
        canvas->getPresentation() ? "presentation_rect"_sym : "patching_rect"_sym;
    moved->place(
        [&](_jbox* each, const _rect& its) { return resized(each, layout, its, edges, change); });
}

void SizeBoxes::viewMoved() {
    if (snapping)
        snapping->collect();
}

void SizeBoxes::drop(const juce::MouseEvent&) {
    // Goes first, as its filter looks into `moved`.
    snapping.reset();
    moved.reset();
    step.close();
}

void SizeBoxes::cancel() {
    snapping.reset();
    if (moved)
        moved->takeBack();
}

void SizeBoxes::forget(const void* object) {
    if (box == object)
        box = nullptr;
    if (moved)
        moved->forget(object);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
