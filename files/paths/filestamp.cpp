#include "files/paths/filestamp.h"

#include "zub/path.h"

#include <sys/stat.h>

FileStamp filestamp(const char* name, short path) {
    char place[PATH_NAME_SIZE] = "";
    struct stat found {};
    if (path_toabsolutesystempath(path, name, place) || stat(place, &found))
        return {};
    return {found.st_size, found.st_mtim.tv_sec, found.st_mtim.tv_nsec};
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
