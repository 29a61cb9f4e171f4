// What packages bring: files in folders that have the same name in each of them. Main thread.
#pragma once

#include "zub/dictionary.h"
#include "zub/linklist.h"
#include "zub/path.h"

#ifdef __cplusplus
extern "C" {
#endif

// A new list of identifiers: the folders of that name in the enabled packages ("." for the packages
// themselves). First comes `extra` when it identifies a folder, which a negative number does; for 1
// it is the program's own.
_linklist* packages_createsubpathlist(const char* name, long extra);

typedef struct packageentry {
    symbol* filename;
    symbol* name; // without extension
    t_pathid path;
} packageentry;
// The files with an extension (".json") in the folders of that name, as a new list of folders and a
// new dictionary of entries by name. Either result may be null.
long packages_getsubpathcontents(const char* name, const char* extension, long extra,
                                 _linklist** folders, _dictionary** contents);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
