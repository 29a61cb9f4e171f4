// Files and folders that people name. Main thread.
#pragma once

#include "zub.h"

#include <stdbool.h>
#include <string.h>

enum { PLACES_FOLDER = 0x666f6c64 }; // "fold"

// By path name, or found beside the patcher and along the search path.
static inline bool places_findfolder(const char* name, t_pathid* id) {
    char found[PATH_NAME_SIZE];
    if (!*name)
        return false;
    if (!path_frompathname(name, id, found) && !*found)
        return true;
    uint32_t fold = PLACES_FOLDER, type;
    t_pathid around;
    strncpy_zero(found, name, sizeof found);
    return !locatefile_extended(found, &around, &type, &fold, 1) &&
           !path_getpath(around, found, id);
}

// How a patcher saves a path name, so that it holds on other machines, too: what lies in the
// patcher's folder is named from there, what lies in the user's home folder begins with "~/". Other
// names stay as they are.
static inline symbol* places_tosave(void* box, symbol* name) {
    char file[PATH_NAME_SIZE], whole[PATH_NAME_SIZE], around[PATH_NAME_SIZE];
    t_pathid id;
    if (path_frompathname(name->name, &id, file) || path_topathname(id, file, whole))
        return name;
    symbol* folder = jpatcher_getpathname(jpatcher_get_toppatcher(jbox_get_patcher(box)));
    size_t length = strlen(folder->name);
    if (length && !path_frompathname(folder->name, &id, file) &&
        !path_topathname(id, file, around)) {
        length = strlen(around);
        if (length && around[length - 1] == '/')
            --length;
        if (!strncmp(whole, around, length) && whole[length] == '/' && whole[length + 1])
            return gensym(whole + length + 1);
    }
    return path_nameconform(whole, around, PATH_STYLE_SLASH, PATH_TYPE_TILDE) || !*around
               ? name
               : gensym(around);
}
