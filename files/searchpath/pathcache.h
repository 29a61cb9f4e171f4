// The index of files along the search path, beyond what path.h declares.
#pragma once

#include "zub/path.h"

#include <vector>

// For locatefile_extended_flags, beside those in path.h: only what lies in the project's folder.
constexpr long LOCATE_PROJECTFOLDER = 16;

// The folders of all files of this name, in the order of the search path. Some may have gone.
std::vector<t_pathid> pathcache_foldersof(pathcache_fast* cache, const char* name);

extern "C" {
// Reads a folder again. Its files keep their place among files of the same name.
long pathcache_rereadfolder(pathcache_fast* cache, t_pathid id);

// Reads those folders again from which files were gone when somebody looked: a folder around them
// may have been away for a moment.
void pathcache_rereadmissed(pathcache_fast* cache);

// What its watch says a second after something changed in a folder: tells whoever uses the index.
void pathcache_folderchanged(pathcache_fast* cache, t_pathid id);

// Its files come after all others of their names.
void pathcache_movelast(pathcache_fast* cache, t_pathid id);

// Calls function(data, name of the file, its folder) for all of them, in no order.
void pathcache_eachfile(pathcache_fast* cache,
                        void (*function)(void* data, const char* name, t_pathid folder),
                        void* data);

extern char g_zub_enablepathcache;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
