// While this lives, boxes that an edit makes anew go on with what they were doing, as a metro does
// that is packed or comes back by undo. Their objects write that into the box's record
// ("appendprogress") and take it up again ("takeprogress"); files and copies don't hold it.
// Patchers with a file of their own are read from it anew, but keep their unsaved edits: all their
// boxes go on, and show what they showed.
//
// One has to live while the records are written, too. Main thread.
#pragma once

#include "kernel/object/owned.h"
#include "patcher/boxes/boxmode.h"
#include "zub/base.h"

struct _dictionary;
struct _jbox;
struct _jpatcher;

using GoingOn = BoxMode<struct GoingOnKind>;

// An entry of the record, unless the object has nothing to go on with. Does nothing while no
// GoingOn, WithEdits or Copying lives.
void save_progress(object* x, _dictionary* d, symbol* name);
void take_progress(object* x, _dictionary* d, symbol* name);

// An object that runs on when its text is typed anew does so in the next box of its kind, too, with
// the settings of the new object. Null: it is none of these.
Owned<_dictionary> progress_of(_jbox* box);
void go_on(_jbox* box, _dictionary* progress); // changes the record

// While this lives, records of copied boxes hold what the patcher around them keeps of the
// parameters in their files. All other records hold that anyway, except those of files.
using Copying = BoxMode<struct CopyingKind>;

// The contents of a patcher that differs from its file, and those in place of what has just been
// read from there: nobody was asked whether the edits may go. False when there are none.
bool save_edits(_jpatcher* x, _dictionary* d);
void take_edits(_jpatcher* x, _dictionary* d);

// While this lives, records hold those edits and nothing else of the above: boxes that are cut take
// them along, and begin anew.
using WithEdits = BoxMode<struct WithEditsKind>;

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
