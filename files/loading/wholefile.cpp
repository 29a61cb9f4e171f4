/*
 * Opens a file, copies its whole content into a handle and closes it again; a null name or a
 * failed open gives null.
 */
#include "files/loading/wholefile.h"

#include "zub/sysfile.h"

sysmem_handle wholefile_read(const char* name, t_pathid folder) {
    sysfile* file = nullptr;
    if (!name || path_opensysfile(name, folder, &file, SYSFILE_READ) || !file)
        return nullptr;
    sysmem_handle bytes = nullptr;
    sysfile_readtohandle(file, &bytes);
    sysfile_close(file);
    return bytes;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
