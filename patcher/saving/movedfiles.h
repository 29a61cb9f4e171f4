// When files come to lie elsewhere.
#pragma once

#include "zub/path.h"

#include <map>
#include <string>

struct _jbox;
struct _jpatcher;
struct symbol;

// Warns at the box that its patcher file won't be found by its name when the box is made again.
void warn_unlessfound(_jbox* box, const char* filename);

// The files that the objects of a document use, each with its folder where that is known.
using UsedFiles = std::map<symbol*, t_pathid>;
UsedFiles used_files(_jpatcher* x);

// The patcher was saved to this folder, as `written`, and used these files before. What lay beside
// its old file, or in the collective that it came in, may not lie there: files that are named
// without a folder join the single files of the search path, as patchers do, and it warns of what
// is left.
void patcher_keepfindable(_jpatcher* x, const UsedFiles& files, const std::string& written,
                          t_pathid folder, t_pathid before);

// The collective that a device came in is gone, and what it held lies in folders now.
void jpatcher_leavevolume(_jpatcher* x, t_pathid volume);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
