// The folders in which the patchers of collectives write. Each collective has its own, also beside
// another one of the same name, and keeps it when it is moved.

#include "files/paths/diskname.h"
#include "files/paths/pathfiles.h"
#include "files/paths/pathobject.h"
#include "files/types/filetype.h"
#include "zub/objectfiles.h"

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <system_error>
#include <unistd.h>

namespace fs = std::filesystem;

// In each folder: where the collective lies that it belongs to.
constexpr char owner_file[] = ".collective";

static std::string owner_of(const fs::path& folder) {
    std::ifstream in(folder / owner_file);
    return {std::istreambuf_iterator<char>(in), {}};
}

static std::string diskpath(t_pathid folder, const char* name) {
    pathobject record;
    if (pathobject_frompath(&record, folder))
        return "";
    const std::string found = disk_realpath(pathobject_finditem(&record, name));
    return found.empty() ? pathobject_itempath(&record, name) : found;
}

// Its own by now, else the first that no other collective has.
static std::string choose_folder(const fs::path& all, const std::string& name,
                                 const std::string& owner) {
    if (!owner.empty() && owner_of(all / name) == owner)
        return name;
    std::error_code code;
    for (fs::directory_iterator each(all, code), end; !code && each != end; each.increment(code))
        if (!owner.empty() && owner_of(each->path()) == owner)
            return each->path().filename();
    for (int i = 1;; ++i) {
        const std::string tried = i > 1 ? name + " " + std::to_string(i) : name;
        const std::string other = owner_of(all / tried);
        if (other.empty() || !fs::exists(other, code)) // that was moved, or is gone
            return tried;
    }
}

t_pathid collective_ownfolder(t_pathid volume, long make) {
    char name[PATH_NAME_SIZE];
    t_pathid place = 0, folder = path_userdocfolder();
    if (volume <= 0 || !folder || path_collpathnamefrompath(volume, &place, name))
        return 0;
    for (const char* const each : {path_userzubfoldername(), "Collectives"})
        if (make ? path_createfolder(folder, each, &folder) : path_getpath(folder, each, &folder))
            return 0;
    const std::string owner = diskpath(place, name);
    const fs::path all = diskpath(folder, "");
    const std::string own = choose_folder(all, fs::path(disk_name(name)).stem(), owner);
    if (!make)
        return pathid_fromdiskpath(all / own);
    if (path_createfolder(folder, system_name(own).c_str(), &folder))
        return 0;
    if (owner_of(all / own) != owner)
        path_replacecontent(owner_file, folder, filetype("TEXT"), [&](int file) {
            return write(file, owner.data(), owner.size()) == (ssize_t)owner.size() ? 0L : -1L;
        });
    return folder;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
