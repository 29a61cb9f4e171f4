// Fields of a patcher, for all who need few of them and no record (patcher.h).
#pragma once

#include "patcher/functions.h"

extern "C" {
_linklist* jpatcher_boxlist(const _jpatcher* x); // from the bottom of the stack to the top; or null
_linklist* jpatcher_linelist(const _jpatcher* x); // or null
symbol* jpatcher_classnamespace(const _jpatcher* x);
long jpatcher_folder(const _jpatcher* x); // of its file: a path identifier; 0 without a file
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
