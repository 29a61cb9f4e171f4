// Which files objects have written since the program began: what another one
// wrote there is no work of somebody else.
#include "files/paths/filestamp.h"
#include "zub/objectfiles.h"

#include <map>
#include <string>

static auto& s_written = *new std::map<std::string, FileStamp>; // by path names

static std::string whole_name(const char* name, t_pathid folder) {
    char whole[PATH_NAME_SIZE];
    return path_topathname(folder, name, whole) ? "" : whole;
}

void objectfiles_waswritten(const char* name, t_pathid folder) {
    if (const std::string whole = whole_name(name, folder); !whole.empty())
        s_written[whole] = filestamp(name, folder);
}

long objectfiles_isours(const char* name, t_pathid folder) {
    const auto found = s_written.find(whole_name(name, folder));
    return found != s_written.end() && found->second && found->second == filestamp(name, folder);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
