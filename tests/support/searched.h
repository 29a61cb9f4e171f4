// A folder whose files are found by their names, as long as this lives.
#pragma once

#include "files/searchpath/searchpath.h"

class Searched {
public:
    explicit Searched(t_pathid folder) : id(folder) {
        if (!path_getcache())
            path_buildcache();
        path_build(&s_pathlist_search, id, 1);
    }
    ~Searched() { path_remove(&s_pathlist_search, id, 1); }
    Searched(const Searched&) = delete;

private:
    const t_pathid id;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
