// When files come to lie elsewhere.
#pragma once

#include "patcher/saving/parts.h"
#include "zub/path.h"

#include <map>
#include <string>
#include <vector>

struct _dictionary;
struct _jbox;
struct _jpatcher;
struct symbol;

// Warns at the box that its patcher file won't be found by its name when the box is made again.
void warn_unlessfound(_jbox* box, const char* filename);

// The files that the objects of a document use, each with its folder where that is known.
using UsedFiles = std::map<symbol*, t_pathid>;
UsedFiles used_files(_jpatcher* x);

// What patchers without a file write by name lies in the user's folder, where they find it. One
// that gets its first file takes along what it has written so and still names in its text, unless
// there is such a file. What it only reads there stays where others find it, too.
void written_comealong(_jpatcher* x, const std::string& text, t_pathid folder);

// The patcher was saved to this folder, as `written`, and used these files before. What lay beside
// its old file, or in the collective that it came in, may not lie there: files that are named
// without a folder join the single files of the search path, as patchers do, and it warns of what
// is left.
void patcher_keepfindable(_jpatcher* x, const UsedFiles& files, const std::string& written,
                          t_pathid folder, t_pathid before);

// The patcher whose file holds `x`, and beside which that finds other files: it may be a part of
// the document.
_jpatcher* owner_of_file(_jpatcher* x);

// What boxes find without its folder, as it lies beside their file or in the search path.
struct FilesBeside {
    std::vector<Part> parts;
    std::map<std::string, std::string>
        others; // by the names that the boxes use, with their folders
};
// `copies`: the boxes as they are written.
FilesBeside files_beside(_jpatcher* x, long count, const atom* boxes, _dictionary* copies);
FilesBeside files_beside(_jpatcher* x, _dictionary* copies); // all that are in it
// Copies of the boxes need them from files in this folder, too, or from new patchers, for 0.
// Returns a warning about those that they won't find there, or "". Boxes that are made at once give
// their own.
std::string files_stayfindable(const FilesBeside& files, t_pathid folder);

// As jpatcher_filename: its own file, or a copy of that. Nobody has read it again, so one that was
// newer still is.
void jpatcher_filemoved(_jpatcher* x, const char* filename, short path);

// Files of the document lie in other folders now. Objects that remember where theirs was look for
// it there. What they hold and play stays.
void jpatcher_filesmoved(_jpatcher* x);

// The collective that a device came in is gone, and what it held lies in folders now.
void jpatcher_leavevolume(_jpatcher* x, t_pathid volume);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
