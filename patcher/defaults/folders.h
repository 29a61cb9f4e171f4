// Folders with files that the program and its packages bring, such as templates. Main thread.
#pragma once

#include "kernel/upcalls.h"
#include "zub/fileformat.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/path.h"

#include <vector>

// Of enabled packages; with `extra`, first the program's own.
inline std::vector<t_pathid> package_folders(const char* name, long extra) {
    std::vector<t_pathid> folders;
    if (_linklist* const list = g_upcalls.packages_createsubpathlist(name, extra)) {
        for (const linklistelem* e = list->head; e; e = e->next)
            folders.push_back((t_pathid)(intptr_t)e->thing);
        object_free(list);
    }
    return folders;
}

// Calls act(name, type, id) for files (id 0) and subfolders, sorted by name.
template <class Act> void each_entry(t_pathid folder, Act act) {
    folderstate* const state = path_openfolder(folder);
    uint32_t type = 0;
    char name[FILE_NAME_SIZE];
    while (state && path_foldernextfile(state, &type, name, 0)) {
        t_pathid inner = 0;
        if (path_namesfolder(folder, name, 0))
            path_getpath(folder, name, &inner);
        act((const char*)name, type, inner);
    }
    if (state)
        path_closefolder(state);
}

inline std::vector<uint32_t> patcher_types() {
    uint32_t types[TYPELIST_MOST];
    short count = 0;
    typelist_make(types, TYPELIST_PATCHERS, &count);
    return {types, types + count};
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
