// What patchers and boxes are called in menus, lists and the help. Texts are cut to fit. Main
// thread.
#pragma once

#include "zub/base.h"

struct _jbox;
struct _jpatcher;

extern "C" {
enum { DESCRIPTION_SIZE = 512 }; // what callers provide for the first two
void jpatcher_namestring(_jpatcher* x, char* text);
void jpatcher_helpname(_jpatcher* x, char* text); // of the help file that there is
symbol* jpatcher_getmenuclassname(_jpatcher* x, symbol** name);
// What kind of patcher lies in its box; empty for a document.
void jpatcher_getdescription(_jpatcher* x, char* text, long size);

// The name of the help for what the box shows. In the name space "box" that is its object's, in
// others the first word of its text. `displayname` is empty unless the object gives one.
void jbox_get_helpname_for_namespace(_jbox* box, symbol* name_space, char* name, char* displayname,
                                     long size);

// The description of a box as people read it, also where nothing was typed yet.
const char* jbox_getshownname(_jbox* box);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
