/*
 * Drags a handle of the frame around selected boxes, to move them, to scale them or to change the
 * room between them. At the start it notes the corners of cords that run between the boxes and
 * hands the boxes to a mover that remembers their first rectangles. Each movement is then worked
 * out from the first frame and not from the last one, after which the frame is updated and the new
 * values are shown. The release records the changes before it closes the undo step, while
 * cancelling puts boxes and frame back.
 */
#include "view/gestures/ScaleBoxes.h"

#include "graphics/readabletext.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/beforechange.h"
#include "ui/windows/jclue.h"
#include "view/boxes/BoxScalingComponent.h"
#include "view/gestures/SizeBoxes.h"
#include "zub/atom.h"
#include "zub/jbox.h"
#include "zub/jpatchercontroller.h"
#include "zub/preferences.h"
#include "zub/sysmem.h"
#include "zub/translation.h"

#include <cstdio>

ScaleBoxes::ScaleBoxes(PatcherComponent& patcherComponent, const juce::MouseEvent& press,
                       BoxScalingComponent* frame, int handle)
    : Drag(patcherComponent, press), step(patcherComponent, "Scale"_sym), overlay(frame),
      mode(handle), first(frame->getFrame()) {
}

ScaleBoxes::~ScaleBoxes() {
    // Without a drag no handle was grabbed and no values were shown, so there is nothing to clear.
    if (!dragging)
        return;
    if (bubble)
        delete bubble.getComponent();
    else
        jclue_clear();
    if (overlay)
        overlay->setGrabbed(SIZE_NONE);
}

void ScaleBoxes::begin(const juce::MouseEvent&) {
    if (!canvas || !overlay)
        return;
    // The name has to be set before the first movement, which opens the step.
    if (overlay->getScaleMode() == BoxScalingComponent::OPEN_SPACE)
        step.setName("Move"_sym);
    const std::vector<_jbox*> boxes = overlay->getBoxes();
    std::vector<atom> atoms(boxes.size());
    for (size_t i = 0; i < boxes.size(); ++i)
        atom_setobj(&atoms[i], boxes[i]);
    long count = 0;
    atom* lines = nullptr;
    jpatcher_getfullyconnectedlines(canvas->getPatcher(), (long)atoms.size(), atoms.data(), &count,
                                    &lines);
    for (long i = 0; i < count; ++i) {
        auto* const line = (_jpatchline*)atom_getobj(lines + i);
        // Copies the corners, since scale overwrites the real ones but counts from these each
        // time.
        cords.push_back({line, {line->trail->points, line->trail->points + line->trail->count}});
    }
    if (lines)
        sysmem_freeptr(lines);
    overlay->setGrabbed(mode);
    moved.emplace(*canvas, boxes, step);
}

void ScaleBoxes::moveTo(juce::Point<double> place, const juce::MouseEvent& event) {
    if (!canvas || !overlay || !moved)
        return;
    const double dx = place.x - start.x, dy = place.y - start.y;
    const bool space = overlay->getScaleMode() == BoxScalingComponent::OPEN_SPACE;
    // Ctrl turns it round: the boxes, or only the room between them.
    const bool sizes = event.mods.isCommandDown() ==
                       (overlay->getScaleMode() == BoxScalingComponent::SCALE_SPACING);
    if (space || mode == SIZE_MOVE) {
        moved->moveBy(dx, dy);
        // Here the frame is set by hand: it moves with its boxes or grows with the drag, but never
        // below zero. A width of 100 dragged by -150 becomes 0.
        if (canvas && overlay && space)
            overlay->setFrame(mode == SIZE_MOVE
                                  ? _rect{first.x + dx, first.y + dy, first.width, first.height}
                                  : _rect{first.x, first.y, std::max(0.0, first.width + dx),
                                          std::max(0.0, first.height + dy)});
    } else {
        const DraggedEdges edges(mode);
        // Only the edges that belong to the handle follow the mouse. With a frame from 100 to 300,
        // pulling the left edge by 10 gives 110 to 300, a scale of 0.95.
        double left = first.x + (edges.left ? dx : 0), top = first.y + (edges.top ? dy : 0);
        double right = first.x + first.width + (edges.right ? dx : 0);
        double bottom = first.y + first.height + (edges.bottom ? dy : 0);
        if (event.mods.isShiftDown())
            constrainAspectRatio(mode, left, top, right, bottom, first);
        scale(left, top, right, bottom, sizes);
    }
    // The boxes have just been changed, and whoever heard of it may have removed the canvas or the
    // frame.
    if (!canvas || !overlay)
        return;
    overlay->updateComponentBounds();
    tell(sizes);
}

// A frame without width or height keeps its scale in that direction.
void ScaleBoxes::scale(double left, double top, double right, double bottom, bool sizes) {
    // Dragging past the opposite edge stops at 0 and doesn't mirror the boxes. A frame from 100 to
    // 300 pulled out to 400 gives 1.5, so a box at 140 goes to 160.
    const double wide = first.width > 0 ? std::max(0.0, (right - left) / first.width) : 1;
    const double high = first.height > 0 ? std::max(0.0, (bottom - top) / first.height) : 1;
    const auto scaled = [&](double x, double y) {
        return _pt{(x - first.x) * wide + left, (y - first.y) * high + top};
    };
    symbol* const layout =
        canvas->getPresentation() ? "presentation_rect"_sym : "patching_rect"_sym;
    moved->place(
        [&](_jbox* box, const _rect& was) {
            const _pt corner = scaled(was.x, was.y);
            _rect next{corner.x, corner.y, was.width, was.height};
            // Its corner is scaled in any case. The size stays when only the room changes or when
            // the box can't grow.
            if (!sizes || box->nogrow)
                return next;
            const _pt end = scaled(was.x + was.width, was.y + was.height);
            next.width = end.x - corner.x;
            // growy alone makes the box square, and growboth leaves the height free. Other boxes
            // keep their proportions: 50 by 20 at a new width of 75 becomes 30 high.
            next.height = box->growy && !box->growboth  ? next.width
                          : box->growy || box->growboth ? end.y - corner.y
                                                        : was.height * next.width / was.width;
            return next;
        },
        sizes);
    for (size_t i = 0; i < cords.size() && canvas; ++i) {
        _jpatchline* const line = cords[i].line;
        // If corners were added or removed since the start, the noted ones no longer match by
        // index, and the cord is left alone.
        if (!line || layout != "patching_rect"_sym || cords[i].first.empty() ||
            line->trail->count != (long)cords[i].first.size())
            continue;
        // Must come before the corners are overwritten, so that the step can bring the old ones
        // back.
        edits_keepcorners(line);
        for (size_t k = 0; k < cords[i].first.size(); ++k)
            line->trail->points[k] = scaled(cords[i].first[k].x, cords[i].first[k].y);
        jpatchline_notifychanged(line);
    }
}

// At the frame, or in the clue window.
void ScaleBoxes::tell(bool sizes) {
    const _rect& now = overlay->getFrame();
    char values[200];
    // Percentages compare with the first frame: 300 instead of 200 shows as 150.0%. A direction
    // without extent shows 100, as scale leaves it unchanged.
    if (mode == SIZE_MOVE)
        snprintf(values, sizeof values, "Δx=%.0f Δy=%.0f", now.x - first.x, now.y - first.y);
    else
        snprintf(values, sizeof values, "%s=%.1f%% %s=%.1f%%", str_tr("width"),
                 first.width > 0 ? now.width / first.width * 100 : 100, str_tr("height"),
                 first.height > 0 ? now.height / first.height * 100 : 100);
    if (preferences_getlong("layoutbubbles") && canvas->isShowing()) {
        const char* const what = mode == SIZE_MOVE ? "move" : sizes ? "scale" : "scale spacing";
        const juce::Rectangle<int> target(
            canvas->canvasToScreen(now.x, now.y),
            canvas->canvasToScreen(now.x + now.width, now.y + now.height));
        // Made once per gesture and only moved afterwards. It takes neither keys nor clicks, so it
        // can't get in the way of the drag.
        if (!bubble) {
            bubble = new MyBubbleMessageComponent;
            bubble->addToDesktop(juce::ComponentPeer::windowIsTemporary |
                                 juce::ComponentPeer::windowIgnoresKeyPresses |
                                 juce::ComponentPeer::windowIgnoresMouseClicks);
        }
        bubble->showAt(target.expanded(10),
                       readable_text(str_tr(what)) + ": " + readable_text(values));
        return;
    }
    jclue_writetext(0,
                    str_tr(mode == SIZE_MOVE ? "Move Objects"
                           : sizes           ? "Scale Objects"
                                             : "Scale Object Spacing"),
                    values);
}

void ScaleBoxes::drop(const juce::MouseEvent&) {
    // Destroying the mover lets lagging boxes catch up and records the changes, so it has to
    // happen while the step is still open.
    moved.reset();
    step.close();
}

void ScaleBoxes::cancel() {
    // The mover counts as finished after this, so destroying it later records nothing.
    if (moved)
        moved->takeBack();
    if (overlay && dragging)
        overlay->setFrame(first);
}

void ScaleBoxes::forget(const void* object) {
    // The entry stays without its cord, and scale passes over it. The mover keeps pointers of its
    // own and has to hear of the deletion too.
    for (Corners& cord : cords)
        if (cord.line == object)
            cord.line = nullptr;
    if (moved)
        moved->forget(object);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
