// Hides boxes and cords while their patcher is locked, and lets clicks pass through boxes.

#include "kernel/object/symbol_literal.h"
#include "patcher/editing/controller.h"
#include "zub/atom.h"

// Sets one switch attribute on the given objects, inside a transaction named after the edit's
// message. The four edits differ just in attribute and value: "hidden" or "ignoreclick", 1 or 0.
// The table at the end ties each to the message that calls it.
static long set_switch(jpatchercontroller* x, symbol* message, symbol* attribute, long on,
                       long count, const atom* objects) {
    // Must stand before the attribute is set and live until the return value is computed, so that
    // the change falls inside the transaction.
    const Transaction step(x, jpatchercontroller_begintransaction_command, message);
    atom value;
    atom_setlong(&value, on);
    return jpatchercontroller_setattr(x, count, objects, attribute, KEEP_INHERITANCE, 1, &value);
}

static long hide(jpatchercontroller* x, symbol* message, long count, atom* objects) {
    return set_switch(x, message, "hidden"_sym, 1, count, objects);
}

static long show(jpatchercontroller* x, symbol* message, long count, atom* objects) {
    return set_switch(x, message, "hidden"_sym, 0, count, objects);
}

static long ignoreclick(jpatchercontroller* x, symbol* message, long count, atom* boxes) {
    return set_switch(x, message, "ignoreclick"_sym, 1, count, boxes);
}

static long respondtoclick(jpatchercontroller* x, symbol* message, long count, atom* boxes) {
    return set_switch(x, message, "ignoreclick"_sym, 0, count, boxes);
}

const editmessage hiding_edits[] = {
    {"hide", hide},
    {"show", show},
    {"ignoreclick", ignoreclick},
    {"respondtoclick", respondtoclick},
    {},
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
