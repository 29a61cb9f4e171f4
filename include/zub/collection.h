// Collections: named sets of files that the user groups in the file browser. Main thread. Results
// are 0 or -1.
#pragma once

#include "zub/path.h"

struct _dictionary;

#ifdef __cplusplus
extern "C" {
#endif

typedef struct collectionlist collectionlist;

// Where they are kept: flags.
enum { COLLECTIONS_USER = 1, COLLECTIONS_FACTORY = 2, COLLECTIONS_PACKAGES = 4 };

long collection_getallnames(_atomarray** names, long flags); // -1 and null when there are none

// The user's own.
long collection_deletenamed(symbol* name);
long collection_renamenamed(symbol* name, symbol* newname);
long collection_updatefromdictionary(struct _dictionary* d);

long collectionlist_read(const char* file, t_pathid path, collectionlist** list);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
