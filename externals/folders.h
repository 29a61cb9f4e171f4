// Folders that people name, and what is in them. Main thread.
#pragma once

#include "zub.h"

#include <stdbool.h>
#include <string.h>

enum { FOLDERS_TYPE = 0x666f6c64 }; // "fold"

// By path name, or found beside the patcher and along the search path.
static inline bool folders_find(const char* name, t_pathid* id) {
    char found[PATH_NAME_SIZE];
    if (!*name)
        return false;
    if (!path_frompathname(name, id, found) && !*found)
        return true;
    uint32_t fold = FOLDERS_TYPE, type;
    t_pathid around;
    strncpy_zero(found, name, sizeof found);
    return !locatefile_extended(found, &around, &type, &fold, 1) &&
           !path_getpath(around, found, id);
}
