/*
 * Reads a folder from disk once, in the constructor, into a sorted list that the searches then go
 * through without asking the disk. A path id is turned into a path first, and the path serves from
 * there on, until id() asks for an id. An empty path, or one that can't be opened, leaves `there`
 * false and the list empty.
 */
#include "files/paths/listedfolder.h"

#include "files/paths/diskname.h"
#include "files/paths/pathobject.h"

#include <algorithm>
#include <cstring>
#include <dirent.h>

diskfolder::diskfolder(t_pathid id) {
    pathobject record;
    // Only negative ids are looked up; 0 and positive ones leave the path empty.
    if (id < 0 && !pathobject_frompath(&record, id))
        path = pathobject_diskpath(&record);
}

listedfolder::listedfolder(const diskfolder& folder) : diskfolder(folder) {
    DIR* const directory = path.empty() ? nullptr : opendir(path.c_str());
    if (!directory)
        return;
    there = true;
    while (const dirent* found = readdir(directory)) {
        const char* const name = found->d_name;
        if (!strcmp(name, ".") || !strcmp(name, ".."))
            continue;
        const bool link = found->d_type == DT_LNK,
                   inner = !link && entry_isfolder(dirfd(directory), found, false);
        // Sockets, pipes and devices are left out. An unknown type is kept, since some file
        // systems report none.
        if (link || inner || found->d_type == DT_REG || found->d_type == DT_UNKNOWN)
            entries.push_back({system_name(name), inner && !package_suffix(name), link});
    }
    closedir(directory);
    std::sort(entries.begin(), entries.end(), [](const folderentry& a, const folderentry& b) {
        return entry_isbefore(a.name.c_str(), b.name.c_str());
    });
}

bool listedfolder::holds(const std::string& name) const {
    return std::any_of(entries.begin(), entries.end(),
                       [&](const folderentry& each) { return each.name == name; });
}

bool listedfolder::holdsfiles() const {
    return std::any_of(entries.begin(), entries.end(),
                       [](const folderentry& each) { return !each.folder; });
}

std::string listedfolder::pathof(const folderentry& entry) const {
    return disk_join(path, disk_name(entry.name));
}

t_pathid listedfolder::id() const {
    return pathid_fromdiskpath(path);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
