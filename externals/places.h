// Files and folders that people name. Main thread.
#pragma once

#include "zub.h"

#include <stdbool.h>
#include <string.h>

enum { PLACES_FOLDER = 0x666f6c64 }; // "fold"

// By path name, or found beside the patcher of `x` and along the search path.
static inline bool places_findfolder(void* x, const char* name, t_pathid* id) {
    char found[PATH_NAME_SIZE];
    if (!*name)
        return false;
    if (!path_frompathname(name, id, found) && !*found)
        return true;
    uint32_t fold = PLACES_FOLDER, type;
    t_pathid around;
    strncpy_zero(found, name, sizeof found);
    return !locatefile_forobject(x, found, &around, &type, &fold, 1) &&
           !path_getpath(around, found, id);
}

// A file, where the patcher of `x` finds files. `found` has room for a path name.
static inline bool places_findfile(void* x, symbol* name, char* found, t_pathid* folder) {
    uint32_t type = 0;
    strncpy_zero(found, name->name, PATH_NAME_SIZE);
    return !locatefile_forobject(x, found, folder, &type, NULL, 0);
}

// Whether the path name `whole` lies in the folder, and then the name from there.
static inline const char* places_within(t_pathid folder, const char* whole) {
    char around[PATH_NAME_SIZE];
    if (!folder || path_topathname(folder, "", around))
        return NULL;
    size_t length = strlen(around);
    if (length && around[length - 1] == '/')
        --length;
    return !strncmp(whole, around, length) && whole[length] == '/' && whole[length + 1]
               ? whole + length + 1
               : NULL;
}

// A name that still leads there from other patchers, for what was found in `folder`: whole when it
// lies beside this patcher, else the same. `type`: PLACES_FOLDER, or 0 for files.
static inline symbol* places_lasting(symbol* name, t_pathid folder, const char* file,
                                     uint32_t type) {
    char found[PATH_NAME_SIZE], whole[PATH_NAME_SIZE], other[PATH_NAME_SIZE];
    t_pathid id;
    uint32_t any;
    if (strchr("/~", *name->name) || strchr(name->name, ':') ||
        path_topathname(folder, file, found) ||
        path_nameconform(found, whole, PATH_STYLE_SLASH, PATH_TYPE_BOOT))
        return name;
    strncpy_zero(other, name->name, sizeof other);
    if (places_within(path_getdefault(), found) ||
        locatefile_extended_flags(other, &id, &any, &type, type != 0, LOCATE_NO_DEFAULT))
        return gensym(whole);
    if (type == PLACES_FOLDER)
        return name;
    char first[PATH_NAME_SIZE]; // of that name: it may be another file
    return path_topathname(id, other, first) || strcmp(first, found) ? gensym(whole) : name;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
