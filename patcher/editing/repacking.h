// What undo and redo of packing and unpacking know of the boxes that cross.
#pragma once

#include "patcher/editing/boxrecords.h"
#include "patcher/editing/encapsulation.h"

// The first such message behind the one with which the boxes of that subpatcher cross. With null
// that one itself.
invocation* find_behind(const _linklist* list, symbol* crossing, const symbol* holder,
                        symbol* message);

Record present_record(_jbox* box);
// Of the boxes that a subpatcher was made with, in the message that made it.
_dictionary* content_of(const invocation* made, symbol* holder);

// Whether the steps on the other side may have set it, whatever took the place of the box since.
bool is_setting(_jbox* box, _dictionary* made, symbol* key);

// Whether the boxes of these records hold the same, whatever their settings.
bool is_sameobject(_dictionary* a, _dictionary* b);

// The record from which the box is made on the other side takes what its object keeps, where that
// has changed since it was `made` here. All else is as the steps on that side know it. `ids` are
// those of boxes here, and there.
void renew(_dictionary* record, _jbox* box, _dictionary* made, const BoxIds& ids);

// What was edited in a subpatcher since its boxes went in comes out with them when this step runs.
// Earlier steps know nothing of it: what undo has to leave behind for them comes back as a step of
// its own, else null.
undoable_command* bring_out_edits(jpatchercontroller* x, undoable_command* step, bool undo);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
