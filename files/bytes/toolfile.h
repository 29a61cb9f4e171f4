// Files that are read and written byte by byte, and the object class "obfile". One caller at a
// time.
#pragma once

#include "zub/toolfile.h"

extern "C" {
uint64_t toolfile_length(toolfile* file);
long toolfile_flush(toolfile* file); // 0 or -1
long toolfile_seek(toolfile* file, uint64_t position);
long toolfile_error(toolfile* file);         // -1 once a write has failed
sysmem_handle toolfile_burp(toolfile* file); // reads on from memory; null when there is too little
void toolfile_freedata(toolfile* file);
long toolfile_check(toolfile* file, long version); // 0 for a version that can be read
void toolfile_initclass();                         // making the first one does it, too
void obfile_init();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
