/*
 * Takes a file's size and time of last change from stat; a name that can't be resolved, or a
 * failed stat, gives the default stamp, which tests false.
 */
#include "files/paths/filestamp.h"

#include "zub/path.h"

#include <sys/stat.h>

FileStamp filestamp(const char* name, short path) {
    char place[PATH_NAME_SIZE] = "";
    return path_toabsolutesystempath(path, name, place) ? FileStamp() : filestamp(place);
}

FileStamp filestamp(const std::string& diskpath) {
    struct stat found {};
    if (stat(diskpath.c_str(), &found))
        return {};
    return {found.st_size, found.st_mtim.tv_sec, found.st_mtim.tv_nsec};
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
