// Where folders are. A folder is known by its device, inode and date of birth, and found by its
// path, which is checked at each use: when the folder was renamed or replaced, the place follows.
//
// Any thread. Paths are those of the operating system, without links in them.
#pragma once

#include "zub/path.h"

#include <atomic>
#include <string>

struct folderstanding;

struct folderplace {
    std::atomic<const folderstanding*> standing; // path and identity; old ones are never freed
    std::atomic<t_pathid> id;                    // 0 until the folder is registered
};

// The place of an existing folder, however its path is written; null when there is none.
folderplace* place_offolder(const std::string& path);
folderplace* place_ofrealpath(const std::string& path); // of a path that has no links in it
// Where the folder is now; empty when it is gone.
std::string place_getpath(folderplace* place);
// Where it was when last seen, without asking the disk.
const std::string& place_lastpath(const folderplace* place);
// What a path leads to that was written down before a folder on its way was renamed, unless
// something else is there now. The same path when that isn't known, or nothing is there.
std::string place_followpath(const std::string& path);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
