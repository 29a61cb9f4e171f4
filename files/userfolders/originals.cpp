#include "files/userfolders/originals.h"

#include "files/paths/diskname.h"
#include "files/paths/disktree.h"
#include "files/paths/pathobject.h"
#include "platform/bundle.h"

#include <fstream>
#include <string>

// Installing writes it: after the sum of a file's content comes its path below the place.
constexpr char LIST[] = "share/zub/installed";
constexpr size_t SUM = 64;

static bool is_listed(const std::string& place, std::string_view file) {
    std::ifstream list(disk_join(place, LIST));
    for (std::string line; std::getline(list, line);)
        if (line.size() > SUM && std::string_view(line).substr(SUM + 1) == file)
            return true;
    return false;
}

bool disk_isoriginal(const std::string& name) {
    const std::string path = disk_realpath(name);
    const std::string program = bundle_folder(bundle_main());
    if (program.ends_with(".app") && disk_isinside(path, program))
        return true;
    for (size_t end = path.rfind('/'); end && end != std::string::npos;
         end = path.rfind('/', end - 1))
        if (is_listed(path.substr(0, end), std::string_view(path).substr(end + 1)))
            return true;
    return false;
}

bool path_isoriginal(t_pathid folder, const char* name) {
    pathobject record;
    return folder && !pathobject_frompath(&record, folder) &&
           disk_isoriginal(pathobject_itempath(&record, name));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
