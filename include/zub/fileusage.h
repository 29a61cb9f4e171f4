// What a patcher has to bring along when it goes to somebody else: its objects report the files
// that they use.
//
// Whoever gathers the files calls an object's "fileusage" with the object and a collector, which
// these functions take. Main thread.
#pragma once

#include "zub/atomarray.h"

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

// With folder 0 the file is looked for along the search path. Flags are 0 for most.
void fileusage_addfile(void* collector, long flags, const char* name, short path);
void fileusage_addfiletype(void* collector, long flags, const char* name, short path,
                           uint32_t type); // framework only
// The collector looks these two up itself.
void fileusage_addfilename(void* collector, long flags, const char* name);
void fileusage_addpathname(void* collector, long flags, const char* pathname);
void fileusage_addfolder(void* collector, short path, long flags);
void fileusage_copyfolder(void* collector, const char* name, long flags);
void fileusage_makefolder(void* collector, const char* name);
// The folders with these names (an array of symbols) of a package, or all of it.
void fileusage_addpackage(void* collector, const char* name, _atomarray* subfolders);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
