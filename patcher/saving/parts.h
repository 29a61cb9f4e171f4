// Patchers with files of their own inside others, which name them without their folder: they are
// found also from where their boxes are taken.
#pragma once

#include "zub/binbuf.h"
#include "zub/fileformat.h"
#include "zub/path.h"

#include <functional>
#include <vector>

struct _jbox;
struct _jpatcher;

// Whether there is such a file on disk: a collective that is open now may be closed the next time.
// `kinds` is one of the lists in zub/fileformat.h, 0 for all files.
bool is_ondisk(const char* filename, long kinds = 0, t_pathid* folder = nullptr);
// The text of the box begins with the whole name of a patcher's file.
bool names_place(const _jbox* box);

struct Part {
    t_pathid folder;
    symbol* name;
    _jbox* box; // while the patcher around it stays; or null
};
std::vector<Part> parts_of(_jpatcher* x);
std::vector<Part> parts_of(long count, const atom* boxes);

// They are needed from files in this folder, too, or from new patchers, for 0. Those that wouldn't
// be found there join the single files of the search path. Warns when another file of that name
// would take the part's place. `kinds` as above.
void parts_stayfindable(const std::vector<Part>& parts, t_pathid folder,
                        long kinds = TYPELIST_PATCHERS);

// The patcher has another folder than before: boxes that missed their object, patcher, text, sound
// or picture take what is found from there. (A dict goes on with what it has.)
void boxes_lookagain(_jpatcher* x, t_pathid before);
// Files that boxes of the patcher missed may have come, or come back.
void boxes_lookforfiles(_jpatcher* x);
// The same soon, for files that the patcher finds once `change` has run.
void boxes_lookagainafter(_jpatcher* x, const std::function<void()>& change);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
