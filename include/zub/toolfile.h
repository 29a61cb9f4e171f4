// Files that are read and written byte by byte. Free them with object_free.
#pragma once

#include "zub/sysmem.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct toolfile toolfile;

// With a type, four characters, makes and empties the file for writing; with 0 opens it for
// reading. Null when that fails.
toolfile* toolfile_new(const char* name, short path, uint32_t type);
toolfile* toolfile_fromhandle(sysmem_handle bytes, uint64_t size);   // reads the caller's memory
long toolfile_getc(toolfile* file);                                  // -1 at the end
long toolfile_fread(toolfile* file, void* bytes, long count);        // the number read
long toolfile_putc(toolfile* file, long byte);                       // 0 or -1
long toolfile_fwrite(toolfile* file, const void* bytes, long count); // the number written

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
