/*
 * Moves, places or scales a set of boxes as one change, counted from the rectangles and font sizes
 * noted at construction. The first change opens the undo step, and the end either records each box
 * that differs from its first rectangle or puts the boxes back. A move passes over boxes that no
 * view shows and notes that some lag, so the end must catch up before it records. Setting a box
 * can delete boxes, cords or the canvas, so deletions have to be reported here and the loops test
 * again at each round.
 */
#include "view/gestures/MovedBoxes.h"

#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/rects.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/functions.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/jbox.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cmath>
#include <utility>

MovedBoxes::MovedBoxes(PatcherComponent& patcherComponent, const std::vector<_jbox*>& all,
                       UndoStep& undoStep)
    : canvas(&patcherComponent), step(undoStep),
      layout(patcherComponent.getPresentation() ? "presentation_rect"_sym : "patching_rect"_sym) {
    for (_jbox* box : all) {
        if (patcherComponent.getPresentation() && !box->presentation)
            continue; // selected with its group: it has no place there
        // The index is taken before the box is appended, so it is the place that the box is about
        // to get.
        places[box] = boxes.size();
        Box& moved = boxes.emplace_back(Box{box, {}, box->fontsize, false});
        jbox_getrect(box, layout, &moved.first);
    }
    // In the presentation layout the list of cords stays empty, and the cord loops in apply do
    // nothing.
    if (layout == "patching_rect"_sym)
        collectCords();
}

MovedBoxes::~MovedBoxes() {
    finish();
}

void MovedBoxes::collectCords() {
    std::vector<atom> atoms(boxes.size());
    for (size_t i = 0; i < boxes.size(); ++i)
        atom_setobj(&atoms[i], boxes[i].box);
    long count = 0;
    atom* lines = nullptr;
    jpatcher_getsemiconnectedlines(canvas->getPatcher(), (long)atoms.size(), atoms.data(), &count,
                                   &lines);
    const auto index_of = [this](const _jbox* box) {
        const auto found = places.find(box);
        return found == places.end() ? -1 : (int)found->second;
    };
    std::vector<std::pair<const void*, size_t>> found;
    for (long i = 0; i < count; ++i) {
        auto* const line = (_jpatchline*)atom_getobj(lines + i);
        // For a cord from moved box 3 to a box that stays, start is 3, end is -1, and the
        // rectangle kept is that of the box that stays.
        Cord cord{line, index_of(line->box1), index_of(line->box2), {}, {}};
        if (cord.start >= 0 && cord.end >= 0)
            jpatchline_getbounds(line, &cord.first);
        else if (const _jbox* const stays = cord.start >= 0 ? line->box2 : line->box1)
            cord.first = stays->patching_rect;
        found.emplace_back(line, cords.size());
        cords.push_back(cord);
    }
    // Boxes and cords share this map, but each index counts in its own vector: 2 can mean the
    // third box or the third cord. forget tells them apart by the pointer.
    places.insert(found.begin(), found.end());
    sysmem_freeptr(lines);
}

const _rect* MovedBoxes::getFirst(const _jbox* box) const {
    const auto found = places.find(box);
    return found == places.end() ? nullptr : &boxes[found->second].first;
}

std::vector<_rect> MovedBoxes::getSeen() const {
    std::vector<_rect> seen;
    const _linklist* const views = jpatcher_viewlist(canvas->getPatcher());
    // Other views of the patcher count too, if they show the same layout as this canvas.
    for (const linklistelem* e = views ? views->head : nullptr; e; e = e->next)
        if (const auto* const view = (const _patcherview*)e->thing;
            view && view->canvas && view->canvas->getPresentation() == canvas->getPresentation()) {
            constexpr double margin = 20; // for ports, rings and curves
            const _rect r = view->canvas->getVisibleCanvasRect();
            seen.push_back(
                {r.x - margin, r.y - margin, r.width + 2 * margin, r.height + 2 * margin});
        }
    return seen;
}

void MovedBoxes::begin() {
    // Called ahead of the changes but acts once, so a gesture that never moves leaves the step
    // unopened.
    if (std::exchange(begun, true))
        return;
    step.open();
    if (canvas)
        canvas->setMovingBoxes(true);
}

void MovedBoxes::update(Box& moved, _rect rect) {
    _jbox* const box = moved.box;
    _rect now{};
    jbox_getrect(box, layout, &now);
    if (!same(now, rect))
        jbox_set_rect_for_sym(box, layout, &rect);
}

static bool touches(const std::vector<_rect>& seen, const _rect& r) {
    // Edges that just meet count as touching.
    return std::any_of(seen.begin(), seen.end(), [&r](const _rect& s) {
        return r.x <= s.x + s.width && s.x <= r.x + r.width && r.y <= s.y + s.height &&
               s.y <= r.y + r.height;
    });
}

static _rect moved_by(_rect r, double dx, double dy) {
    r.x += dx;
    r.y += dy;
    return r;
}

void MovedBoxes::apply(double dx, double dy, bool all) {
    const std::vector<_rect> seen = getSeen();
    for (Cord& cord : cords) {
        if (!cord.line || all)
            continue;
        const auto ends = {cord.start, cord.end};
        // Covers where the cord was at first and where it goes, so a cord that crosses the view
        // brings its boxes along even if both are out of sight. Bounds from x 0 to 100, moved by
        // 500, reach from 0 to 600.
        _rect reach = cord.first;
        if (cord.start >= 0 && cord.end >= 0)
            reach = around(cord.first, moved_by(cord.first, dx, dy));
        else
            for (const int end : ends)
                if (end >= 0)
                    reach = around(around(reach, boxes[(size_t)end].first),
                                   moved_by(boxes[(size_t)end].first, dx, dy));
        if (touches(seen, reach))
            for (const int end : ends)
                if (end >= 0)
                    boxes[(size_t)end].wanted = true;
    }
    behind = false;
    _jpatcher* const patcher = canvas->getPatcher();
    const ObjectWatch there(patcher);
    jpatcher_beginbulkupdate(patcher);
    // Whoever hears of a move may free boxes, the canvas or the patcher.
    for (size_t i = 0; i < boxes.size() && canvas && !over; ++i) {
        Box& moved = boxes[i];
        if (!moved.box)
            continue;
        _rect now{};
        jbox_getrect(moved.box, layout, &now);
        const _rect next{moved.first.x + dx, moved.first.y + dy, now.width, now.height};
        // The place a box leaves counts as much as the one it goes to: in a view from 0 to 100, a
        // box at 50 that moves by 500 must still be set, or it would go on showing at 50.
        if (all || std::exchange(moved.wanted, false) || touches(seen, now) || touches(seen, next))
            update(moved, next);
        else
            behind = true;
    }
    for (size_t i = 0; i < cords.size() && canvas && !over; ++i) {
        Cord& cord = cords[i];
        if (!cord.line || cord.start < 0 || cord.end < 0 || !cord.line->trail->count)
            continue;
        // Corners are shifted, not set, so only the part not yet applied may be added: after 20, a
        // move to 30 in total shifts them by 10.
        const _pt further{dx - cord.done.x, dy - cord.done.y};
        cord.done = {dx, dy};
        if (further.x != 0 || further.y != 0)
            jpatchline_offsetmidpoints(cord.line, further.x, further.y);
    }
    if (there)
        jpatcher_finishbulkupdate(patcher);
}

void MovedBoxes::moveBy(double dx, double dy) {
    // The same distance is worked off again while boxes lag, since a scroll may have brought some
    // into sight.
    if (!canvas || over || (dx == distance.x && dy == distance.y && !behind))
        return;
    begin();
    distance = {dx, dy};
    apply(dx, dy, false);
}

// From the first font and size each time: rounding would add up.
void MovedBoxes::scale(Box& moved, const _rect& rect) {
    _jbox* const box = moved.box;
    // A call may delete the box. forget then clears moved.box, so that is tested between the calls
    // and not the local copy.
    if (box->fontsize != moved.fontsize)
        jbox_set_fontsize(box, moved.fontsize);
    if (moved.box)
        jbox_putrect(box, layout, moved.first);
    if (moved.box)
        jbox_setrect_scalefontsize(box, layout, &rect);
}

void MovedBoxes::place(const std::function<_rect(_jbox*, const _rect&)>& wanted, bool fonts) {
    if (!canvas || over)
        return;
    begin();
    _jpatcher* const patcher = canvas->getPatcher();
    const ObjectWatch there(patcher);
    jpatcher_beginbulkupdate(patcher);
    for (size_t i = 0; i < boxes.size() && canvas && !over; ++i)
        if (_jbox* const box = boxes[i].box) {
            const _rect next = wanted(box, boxes[i].first);
            const bool scales = box->textfield && !box->growy && !box->growboth && !box->nogrow;
            // A box whose font differs from its first goes through scale even without fonts: if 12
            // has grown to 18 and the user then turns to spacing alone, this starts again from 12.
            if (scales && (fonts || box->fontsize != boxes[i].fontsize))
                scale(boxes[i], next);
            else
                update(boxes[i], next);
        }
    if (there)
        jpatcher_finishbulkupdate(patcher);
}

void MovedBoxes::finish() {
    if (over)
        return;
    // Has to come before over is set, because apply leaves its loops once it is.
    if (behind && canvas)
        apply(distance.x, distance.y, true);
    over = true;
    void* const controller = begun ? step.getController() : nullptr;
    for (size_t i = 0; i < boxes.size() && controller; ++i) {
        const Box& moved = boxes[i];
        _rect now{};
        if (!moved.box)
            continue;
        jbox_getrect(moved.box, layout, &now);
        if (!same(now, moved.first))
            jpatchercontroller_finishmoveorsizebox(controller, moved.box, layout, &moved.first,
                                                   moved.fontsize);
    }
    if (begun && canvas)
        canvas->setMovingBoxes(false);
}

// The step brings back the corners of cords: it has recorded nothing else yet.
void MovedBoxes::takeBack() {
    // With over set first, the finish in the destructor returns at once and records nothing of
    // what was taken back.
    if (std::exchange(over, true) || !begun)
        return;
    if (step.getController()) {
        // The moves of boxes are recorded only in finish, so the step can't undo them and they are
        // put back by hand.
        for (size_t i = 0; i < boxes.size(); ++i)
            if (_jbox* const box = boxes[i].box) {
                if (box->fontsize != boxes[i].fontsize)
                    jbox_set_fontsize(box, boxes[i].fontsize);
                if (boxes[i].box)
                    jbox_putrect(box, layout, boxes[i].first);
            }
        step.takeBack();
    }
    if (canvas)
        canvas->setMovingBoxes(false);
}

void MovedBoxes::forget(const void* object) {
    const auto found = places.find(object);
    if (found == places.end())
        return;
    // The entry is emptied and not removed, because cords and the map hold indices into these
    // vectors.
    const size_t place = found->second;
    if (place < boxes.size() && boxes[place].box == object)
        boxes[place].box = nullptr;
    else
        cords[place].line = nullptr;
    places.erase(found);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
