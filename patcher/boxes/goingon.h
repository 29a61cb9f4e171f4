// While this lives, boxes that an edit makes anew go on with what they were doing, as a metro does
// that is packed or comes back by undo. Their objects write that into the box's record
// ("appendprogress") and take it up again ("takeprogress"); files and copies don't hold it.
// Patchers with a file of their own are read from it anew, but keep their unsaved edits: all their
// boxes go on, and show what they showed.
//
// One has to live while the records are written, too. Main thread.
#pragma once

#include "zub/loader.h"

struct _dictionary;
struct _jpatcher;

// An entry of the record, unless the object has nothing to go on with. Does nothing while no
// GoingOn, WithEdits or Copying lives.
void save_progress(object* x, _dictionary* d, symbol* name);
void take_progress(object* x, _dictionary* d, symbol* name);

// While this lives, records of copied boxes hold what the patcher around them keeps of the
// parameters in their files. All other records hold that anyway, except those of files.
class Copying {
public:
    Copying() { ++count; }
    ~Copying() { --count; }
    Copying(const Copying&) = delete;

    static bool isOn() { return count > 0 && !g_loader_depth; }

private:
    static inline int count = 0;
};

// The contents of a patcher that differs from its file, and those in place of what has just been
// read from there: nobody was asked whether the edits may go. False when there are none.
bool save_edits(_jpatcher* x, _dictionary* d);
void take_edits(_jpatcher* x, _dictionary* d);

class GoingOn {
public:
    explicit GoingOn(bool on = true) : goes(on) { count += goes; }
    ~GoingOn() { count -= goes; }
    GoingOn(const GoingOn&) = delete;

    static bool isOn() { return count > 0 && !g_loader_depth; }

private:
    static inline int count = 0;
    const bool goes;
};

// While this lives, records hold those edits and nothing else of the above: boxes that are cut take
// them along, and begin anew.
class WithEdits {
public:
    WithEdits() { ++count; }
    ~WithEdits() { --count; }
    WithEdits(const WithEdits&) = delete;

    static bool isOn() { return count > 0 && !g_loader_depth; }

private:
    static inline int count = 0;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
