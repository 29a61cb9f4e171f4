// Copying, replacing and deleting on disk. What replaces something is made under another name first
// and then swapped in: when the disk is full, the old file or folder is still there.
//
// Any thread. Paths are those of the operating system. Links are copied, replaced and deleted
// themselves, never what they lead to. Results are 0 or an error code.
#pragma once

#include <atomic>
#include <functional>
#include <string>

struct stat;

// A fresh hidden name in the folder of `path`.
std::string disk_besidename(const std::string& path);

// Replaces the content of a file, which may be missing. It keeps its mode and tags, and a link to
// it still leads there. `write` fills the new file and returns 0 or an error code.
long disk_replacecontent(const std::string& path, const std::function<long(int)>& write);

// Hears of files that the program made or wrote anew, by their paths on disk. Any thread.
extern std::atomic<void (*)(const char* path)> g_file_saved;

// Copies or moves one item, a folder with all it holds. A file replaces one of that name.
long disk_copyitem(const std::string& from, const std::string& to);
long disk_moveitem(const std::string& from, const std::string& to);

// Makes a folder and lets `fill` fill it, then puts it at `path`, in place of what is there.
long disk_replacefolder(const std::string& path,
                        const std::function<long(const std::string&)>& fill);

// Copies what a folder holds into another one. `wanted` is asked for each item, with its path below
// the folder.
using disk_filter = std::function<bool(const std::string& below, bool folder)>;
long disk_copycontents(const std::string& from, const std::string& to, const disk_filter& wanted,
                       const std::string& below = "");

// A file, or a folder with all it holds.
long disk_delete(const std::string& path);

// Whether a path is the folder or lies in it. Both without links.
bool disk_isinside(const std::string& path, const std::string& folder);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
