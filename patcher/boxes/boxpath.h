// Names that find a box from the top patcher on, and what a box has inside.
#pragma once

#include "zub/base.h"
#include "zub/boxpath.h"
#include "zub/jpatcher.h"

#include <string>

struct _jbox;
struct _dictionary;

extern "C" {
long jbox_containsbpatcher(_jbox* box);
long jbox_containsvsttilde(_jbox* box);
long jbox_containszubtilde(_jbox* box);
// Makes an object that controls an inlet, above the box and joined to it: for one of the inlet's
// messages, or for an attribute. One step of undo.
void jbox_quickref_makeobject(_jbox* box, void* view, long inlet, symbol* selector);
void jbox_append_boxview_attributes(_jbox* box, _dictionary* d); // of a patcher shown in the box
}

// What the paths of all boxes in the patcher begin with: "obj-3::", or nothing in a document.
std::string boxpath_start(_jpatcher* x);

// The patcher in the box of that path, from `top` on; `top` itself for an empty one.
_jpatcher* patcher_at(_jpatcher* top, std::string path);

// Whether the path leads to a box, or into one, whose object or file is missing.
bool boxpath_ismissing(_jpatcher* top, std::string path);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
