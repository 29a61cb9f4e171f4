// Numbered folders, as the File Preferences window edits them: of an owner, such as a project, who
// answers messages of these names, or without one, of the search path. The first slot is 1.
//
// Main thread.
#pragma once

#include "zub/base.h"
#include "zub/sysmem.h"

enum {
    PATHSLOT_SUBFOLDERS = 1,   // these are searched, too
    PATHSLOT_EMBEDDED = 0x100, // collectives get the files
};

extern "C" {
symbol* pathslot_getname(void* owner, long slot);
void pathslot_setname(void* owner, long slot, symbol* name);
symbol* pathslot_getpath(void* owner, long slot); // "<none>" for an empty one
void pathslot_setpath(void* owner, long slot, symbol* path);
long pathslot_getflags(void* owner, long slot);
void pathslot_setflags(void* owner, long slot, long flags);
bool pathslot_isreadonly(void* owner, long slot);
long pathslot_getprefsize(void* owner);
// Without a path the slot is empty, without a name it gets one.
void pathslot_addslot(void* owner, long slot, symbol* path, long flags, symbol* name, long save);
void pathslot_removeslot(void* owner, long slot); // does nothing without an owner
sysmem_handle pathslot_listpaths(void* owner);    // the caller's text, or null
// No slot of the search path has this folder any more, or none as before: it isn't searched, unless
// something else wants it.
void pathslot_left(const symbol* path);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
