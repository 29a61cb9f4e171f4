// Where new boxes go: beside others, and onto the cords of what was selected.

#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/boxsets/boxesinarea.h"
#include "patcher/editing/boxset.h"
#include "patcher/editing/newobjects.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/boxlists.h"
#include "zub/desktop.h"
#include "zub/jpatchline.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/preferences.h"

#include <algorithm>

// Avoiding others.

constexpr double farthest = 500;

// Moves the boxes as one group to the right, until their common frame meets no other box. They
// keep their places if that would take more than 500.
long jpatchercontroller_movetoavoidcollision(void* controller, long count, const atom* boxes,
                                             void* view) {
    auto* const x = (jpatchercontroller*)controller;
    _jpatcher* const patcher = x->patcher;
    symbol* const name =
        patcherview_get_presentation(view) ? "presentation_rect"_sym : "patching_rect"_sym;
    _rect probe{};
    jpatcher_boxspan(patcher, view, count, boxes, &probe);
    // Leaves a margin of 3 on the four sides, hence 6 more in width and height.
    probe = {probe.x - 3, probe.y - 3, probe.width + 6, probe.height + 6};
    const double start = probe.x;

    // Only those that may be in the way.
    const BoxSet moved(patcher, count, boxes);
    // The frame only ever moves right, so the area is widened to that side alone, by the farthest
    // move allowed.
    std::vector<_jbox*> others =
        boxesinarea_find(patcher, name == "presentation_rect"_sym,
                         {probe.x, probe.y, probe.width + farthest, probe.height});
    std::erase_if(others,
                  [&](_jbox* box) { return moved.has(box) || jbox_hiddenforview(box, view); });

    // A turn finds the rightmost edge of the boxes in the way and moves the frame there, until
    // nothing pushes it further. With the frame at 97, a box that ends at 150 moves it to 150, and
    // one from 140 to 200 then to 200. The group moves by 103, from 100 to 203, which keeps the
    // margin of 3. The edge can only grow, so the loop ends.
    for (double edge = start;; probe.x = edge) {
        for (_jbox* box : others) {
            _rect rect;
            if (jbox_intersectsrect(box, name, &probe) && !jbox_get_rect_for_sym(box, name, &rect))
                edge = std::max(edge, rect.x + rect.width);
        }
        if (edge <= probe.x)
            break;
        // Nothing has been moved yet, so giving up leaves the boxes where they were.
        if (edge - start > farthest)
            return KERR_NONE;
    }
    if (probe.x > start)
        jpatchercontroller_moveboxes(x, count, boxes, name, probe.x - start, 0);
    return KERR_NONE;
}

// Connecting to what was selected.

long jpatchercontroller_doconnectobj(void*, void* patcher, void* from, long outlet, void* to,
                                     long inlet, long flag, long color, long hidden) {
    return jpatcher_connectobj((_jpatcher*)patcher, (_jbox*)from, outlet, (_jbox*)to, inlet,
                               (void*)flag, color, hidden);
}

static void connect(jpatchercontroller* x, _jbox* from, long outlet, _jbox* to, long inlet) {
    jpatchercontroller_doconnectobj(x, x->patcher, from, outlet, to, inlet, 1, 0, 0);
}

// The ports end up one above the other.
static void connect_at_mouse(jpatchercontroller* x, _jbox* made, _jbox* selected, double gap) {
    // The half of the selected box in which the mouse lies decides the side. With its top at 100
    // and a height of 20, a mouse at 105 puts the new box above, its first outlet going to the
    // nearest inlet. At 115 it goes below, and the nearest outlet feeds its first inlet.
    int screenx = 0, screeny = 0;
    _pt mouse{};
    jmouse_getposition_global(&screenx, &screeny);
    patcherview_screen_to_canvas(x->view, screenx, screeny, &mouse.x, &mouse.y);
    _rect rect{}, other{}, port{}, otherport{};
    jbox_get_rect_for_view(made, x->view, &rect);
    jbox_get_rect_for_view(selected, x->view, &other);
    const bool above = mouse.y < other.y + other.height / 2;
    atom a;
    atom_setobj(&a, selected);
    _jbox* found = nullptr;
    int64_t index = 0;
    (above ? jpatcher_nearestinlet : jpatcher_nearestoutlet)(x->patcher, x->view, 1, &a, &found,
                                                             &index, mouse.x, mouse.y);
    // Without a port to connect to, the new box stays where it is.
    if (!found)
        return;
    // Above, the height decides where the top goes: a box that has none yet would otherwise reach
    // into the selected one. Below, it plays no part.
    if (above && rect.height == 0)
        rect.height = 25;
    rect.y = above ? other.y - rect.height - gap : other.y + other.height + gap;
    // Ports are placed relative to their boxes. If the selected box is at 100 with its port at 40,
    // and the new port is at 5, the new box goes to 135 and both ports lie at 140.
    jbox_ioplacement(selected, x->view, index, &otherport, nullptr, !above);
    jbox_ioplacement(made, x->view, 0, &port, nullptr, above);
    rect.x = other.x + otherport.x - port.x;
    // Only the height snaps to the grid, since moving x would put the ports out of line again.
    if (object_attr_getlong(x->view, "gridsnap"_sym))
        jpatcher_snappointtogrid(x->patcher, nullptr, &rect.y);
    jbox_set_rect_for_view(made, x->view, &rect);
    if (above)
        connect(x, made, 0, selected, index);
    else
        connect(x, selected, index, made, 0);
}

// The cord becomes two.
static void splice(jpatchercontroller* x, _jbox* made, const atom* cord) {
    // A box without ports, as a comment, leaves the cord alone.
    if (!jbox_get_bogus(made) && (jbox_numinlets(made) < 1 || jbox_numoutlets(made) < 1))
        return;
    auto* const line = (_jpatchline*)object_from_atom(x, cord);
    if (!line || !line->box1 || !line->box2)
        return;
    // What is needed of the cord is read before it is removed below, as the line can't be used
    // after that.
    _jbox *const from = line->box1, *const to = line->box2;
    const long outlet = line->outletnum, inlet = line->inletnum;
    const long watchpoint = line->wiretap_id, flags = line->wiretap_flags;
    _dictionary* const looks = jpatchline_getformatting(line);
    // The new box goes halfway between the tops of the two others, at 150 for 100 and 200. Its x
    // is left to the alignment below.
    _rect rect = made->patching_rect;
    rect.y = (from->patching_rect.y + to->patching_rect.y) / 2;
    jbox_set_patching_rect(made, &rect);
    jpatchercontroller_removelines(x, 1, cord);
    jpatcher_connectobj_withlineformat(x->patcher, from, outlet, made, 0, looks);
    jpatcher_connectobj_withlineformat(x->patcher, made, 0, to, inlet, looks);
    object_free(looks);
    // The watchpoint can go on in one of the two cords only: the upper one, from the old outlet
    // into the new box.
    pass_watchpoint(x, jpatcher_getpatchline(x->patcher, from, outlet, made, 0), watchpoint, flags);
    atom boxes[3];
    atom_setobj(boxes, from);
    atom_setobj(boxes + 1, made);
    atom_setobj(boxes + 2, to);
    // The count of 2 covers the sender and the new box only, so the receiver isn't part of the
    // alignment. All three are then distributed.
    jpatchercontroller_alignconnections_imp(x, 2, boxes);
    jpatchercontroller_distribute(x, "patching_rect"_sym, "distribute_vertically"_sym, 3, boxes);
}

// Connects the box at the head of the log of new objects to the selection. One selected box gets a
// cord to it, even if cords are selected as well. A single cord without boxes is spliced. With
// several boxes, several cords alone, or nothing selected, nothing happens.
void jpatchercontroller_autoconnectnewobjects(void* controller) {
    auto* const x = (jpatchercontroller*)controller;
    const _linklist* const log = x->patcher->newobjectslog;
    auto* const made = (_jbox*)(log && log->head ? log->head->thing : nullptr);
    if (!made || !x->view || x->selectedboxcount > 1 ||
        x->selectedboxcount + x->selectedlinecount == 0)
        return;
    if (x->selectedboxcount == 0) {
        if (x->selectedlinecount == 1)
            splice(x, made, x->selectedlines);
        return;
    }
    _jbox* const selected = jpatcher_boxfromatom(x->patcher, x->selectedboxes);
    // The new box may be the selected one itself, and it mustn't be connected to itself.
    if (!selected || selected == made)
        return;
    double gap = 0;
    jpatcher_get_gridsize(x->patcher, nullptr, &gap);
    // The gap is one step of the grid but at most 10: a grid of 15 gives 10, a grid of 5 gives 5.
    if (preferences_getlong("autoconnectusesmouseposition"))
        return connect_at_mouse(x, made, selected, std::min(gap, 10.0));
    // Here the box isn't moved. The higher of the two sends from its first outlet to the other's
    // first inlet, and at equal height the selected one sends.
    _rect rect{}, other{};
    jbox_get_rect_for_view(made, x->view, &rect);
    jbox_get_rect_for_view(selected, x->view, &other);
    if (rect.y < other.y)
        connect(x, made, 0, selected, 0);
    else
        connect(x, selected, 0, made, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
