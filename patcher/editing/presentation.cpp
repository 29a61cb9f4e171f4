// Puts boxes into the presentation, the second layout of a patcher, and takes them out.

#include "kernel/object/symbol_literal.h"
#include "patcher/editing/controller.h"
#include "zub/atom.h"

// Both messages open a transaction that lasts until they return, then set one attribute on the
// given boxes through present(), with 1 to add and 0 to remove, and return its result. The table
// at the end ties them to their handlers.
static long present(jpatchercontroller* x, long on, long count, const atom* boxes) {
    atom value;
    atom_setlong(&value, on);
    return jpatchercontroller_setattr(x, count, boxes, "presentation"_sym, KEEP_INHERITANCE, 1,
                                      &value);
}

static long addtopresentation(jpatchercontroller* x, symbol* message, long count, atom* boxes) {
    const Transaction step(x, jpatchercontroller_begintransaction_command, message);
    return present(x, 1, count, boxes);
}

static long removefrompresentation(jpatchercontroller* x, symbol* message, long count,
                                   atom* boxes) {
    const Transaction step(x, jpatchercontroller_begintransaction_command, message);
    // This goes before the attribute is cleared, so that what is saved are the rects from before
    // the change.
    if (step)
        jpatchercontroller_saveboxrects(x, "presentation_rect"_sym, count, boxes);
    return present(x, 0, count, boxes);
}

const editmessage presentation_edits[] = {
    {"addtopresentation", addtopresentation},
    {"removefrompresentation", removefrompresentation},
    {},
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
