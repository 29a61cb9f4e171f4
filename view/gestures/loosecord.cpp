/*
 * Makes a cord that hangs from one port, lets a gesture pull its free end, and finally joins it to
 * a second box. Until then the free end is a corner in the cord's trail.
 */
#include "view/gestures/loosecord.h"

#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/fields.h"
#include "zub/atom.h"
#include "zub/jbox.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/object.h"

constexpr double usual_threshold = 6; // within which corners line up

_jpatchline* new_loose_cord(_jbox* box, long port, bool isoutlet, _pt end, _dictionary* looks) {
    atom atoms[5];
    atom_setobj(atoms, box->patcher);
    atom_setobj(atoms + 1, nullptr);
    atom_setlong(atoms + 2, -1);
    // The atoms are the patcher, then box and port of the outlet side, then of the inlet side. An
    // outlet needs the first three. An inlet needs five, with null and -1 for the outlet.
    atom* const own = isoutlet ? atoms + 1 : atoms + 3;
    atom_setobj(own, box);
    atom_setlong(own + 1, port);
    auto* const line =
        (_jpatchline*)object_new_typed("nobox"_sym, "jpatchline"_sym, isoutlet ? 3 : 5, atoms);
    if (!line)
        return nullptr;
    line->straightthresh = 0; // or the end would jump aside
    if (looks)
        jpatchline_applyformatting(line, looks);
    jpatchline_insertsegment(line, 0, end.x, end.y);
    return line;
}

void move_loose_end(_jpatchline* line, _pt end) {
    // From an outlet the free end is the last corner, from an inlet the first.
    jpatchline_setmidpoint(line, line->box1 ? line->trail->count - 1 : 0, end.x, end.y);
}

bool connect_loose_cord(void* controller, _jpatchline* line, _jbox* box, long port) {
    line->straightthresh = usual_threshold;
    // Read beforehand, as the line may be gone after the call. It is freed only if the patcher
    // lives and still lists it.
    auto* const patcher = line->patcher;
    const ObjectWatch there(patcher);
    if (!jpatchercontroller_completeconnection(controller, line, box, port))
        return true;
    if (there && linklist_objptr2index(jpatcher_linelist(patcher), line) >= 0)
        object_free(line);
    return false;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
