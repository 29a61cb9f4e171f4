// Patchers that are built and changed by messages. "script" names boxes by their scripting names,
// which it looks up in the patcher itself: "script connect osc 0 out 0".
//
// Nothing here is recorded for undo. Main thread. Functions that return a long answer 0, or -1 when
// nothing was done.
#pragma once

#include "zub/boxpath.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"

extern "C" {
void jpatcher_script(_jpatcher* x, symbol* selector, long count, atom* atoms);

// An end of a cord is given as box and number of the port: source and outlet, destination and
// inlet.
long jpatcher_disconnect(_jpatcher* x, symbol* selector, long count, atom* atoms);
long jpatcher_sendpatchline(_jpatcher* x, symbol* selector, long count, atom* atoms);
// The cord between two objects. When none arrives at that inlet, another one that leaves the same
// outlet; or null.
_jpatchline* jpatcher_linefromobjects(_jpatcher* x, void* from, void* to, long outlet, long inlet);

// Gives a box the name, which another box loses.
void jpatcher_forceboxname(_jpatcher* x, _jbox* box, symbol* name);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
