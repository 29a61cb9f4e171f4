// The record behind a file handle, for those who open files.
#pragma once

#include "zub/sysfile.h"

enum {
    SYSFILE_WINDOW = 0x1,
    SYSFILE_KEEP_OPEN = 0x10, // sysfile_close leaves the file open
    SYSFILE_HANDLE = 0x20,
    SYSFILE_BLOCK = 0x40,
};

struct sysfile {
    int32_t descriptor; // -1 for memory
    uint32_t flags;
    uint64_t start;       // of the window
    uint64_t length;      // of the window or the memory
    uint64_t position;    // from the start of the window
    sysmem_handle memory; // null for a file
    void* owner;
};

extern "C" {
sysfile* sysfile_new(int descriptor); // takes the descriptor; null when memory runs out
// sysfile_readtextfile without the conversion to UTF-8.
long sysfile_readtextfile_low(sysfile* file, sysmem_handle text, uint64_t max, long flags);
// sysfile_writetextfile with the code of the error.
long sysfile_writetextfile_low(sysfile* file, sysmem_handle text, long flags);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
