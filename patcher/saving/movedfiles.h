// When files come to lie elsewhere.
#pragma once

#include "zub/path.h"

#include <vector>

struct _jbox;
struct _jpatcher;

// Warns at the box that its patcher file won't be found by its name when the box is made again.
void warn_unlessfound(_jbox* box, const char* filename);

// Patchers with files of their own inside others, which name them without their folder.
struct Part {
    t_pathid folder;
    symbol* name;
    _jbox* box; // while the patcher around it stays
};
std::vector<Part> parts_of(_jpatcher* x);
std::vector<Part> parts_of(long count, const atom* boxes);

// They are needed from files in this folder, too. Those that wouldn't be found there join the
// single files of the search path. Warns when another file of that name would take the part's
// place.
void parts_stayfindable(const std::vector<Part>& parts, t_pathid folder);

// The patcher has a folder now: boxes whose object was missing are made anew when it can be found.
void boxes_lookagain(_jpatcher* x);

// The collective that a device came in is gone, and what it held lies in folders now.
void jpatcher_leavevolume(_jpatcher* x, t_pathid volume);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
