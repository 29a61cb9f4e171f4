// Finds boxes in a patcher and in those inside it. Main thread.
#pragma once

#include "zub/base.h"

struct _jpatcher;

enum { // where to look, and how
    FIND_CLASS = 1,
    FIND_TEXT = 2,
    FIND_NAME = 4, // the scripting name
    FIND_CASE = 0x10000,
    FIND_WHOLE = 0x20000, // the whole class, text or name; else a part of it will do
};

extern "C" {
// `ids` get the boxes of the patcher itself, `pairs` the id of each patcher inside it that has
// some, and their number: two atoms for each of the `patchercount`. The caller frees both with
// sysmem_freeptr. -1 when an argument is missing.
long jpatcher_find(_jpatcher* x, const char* text, long flags, long* count, atom** ids,
                   long* patchercount, atom** pairs);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
