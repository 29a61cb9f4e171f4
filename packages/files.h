// Files and folders of packages, collections, collectives and projects. Their names often come from
// somebody else's archive, and their folders hold work that nobody wants to lose.
#pragma once

#include "zub/path.h"

#include <functional>
#include <string>
#include <string_view>

// Whether a name from outside may become a file in a folder of ours: one that isn't empty, "." or
// "..", and that holds no separator.
bool is_plainname(const char* name);

// Whether a word of a text may be the name of a file: it has a suffix.
bool names_file(std::string_view word);

// A name that nothing in the folder has: the given one, or else "verse 2.wav", "verse 3.wav".
std::string free_filename(t_pathid folder, const std::string& name);
std::string free_name(const std::string& name,
                      const std::function<bool(const std::string&)>& taken);

// Files have dates in UTC, collectives and project files store local ones. 0 is no date and stays.
uint64_t date_tolocal(uint64_t utc);
uint64_t date_toutc(uint64_t local);

// All that lies in a folder and below it, in the order of names; a folder comes before what it
// holds. Links are items like others and never followed, so the walk may move, copy and delete.
// Bundles such as plug-ins are items, too.
struct folderitem {
    t_pathid folder; // that holds it
    const char* name;
    uint32_t type;  // 'fold' for a folder
    t_pathid inner; // the folder itself; 0 for everything else, and when it can't be had
};
enum class walk { on, past, end }; // past: not into this folder
// False when `visit` ended the walk, or when there is no such folder.
bool walk_folder(t_pathid folder, const std::function<walk(const folderitem&)>& visit);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
