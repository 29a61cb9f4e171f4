// A box that was cut is the same one where it is pasted first, within a document. Undo brings it
// back to where it was cut, and redo to where it was pasted, with all that came since.
//
// Both steps say so: "movedboxes" with a name for the move, and where they were pasted also with
// their ids before and since. Main thread.
#pragma once

#include "patcher/editing/boxrecords.h"
#include "patcher/editing/encapsulation.h"

void movedboxes_cut(jpatchercontroller* x, symbol* move);
void movedboxes_pasted(jpatchercontroller* x, symbol* move, const BoxIds& ids);

// Undo or redo is about to remove boxes, which `before` made. The other step gets what has changed
// since, and `cords` that came. These may be null. `maker` has the boxes as they are now.
void movedboxes_renew(jpatchercontroller* x, const undoable_command* running,
                      const invocation* maker, const BoxesWithCords& before,
                      const invocation* cords);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
