// The old binary form of message buffers. One file at a time is read or written.
#pragma once

#include "files/bytes/toolfile.h"

extern "C" {
extern int16_t g_zub_file_error; // of the last file
toolfile* bf_chktype(const char* name, short path, long* newform);
long bf_newformat(const char* name, short path, long* newform); // not 0 when it can't be read
void* bf_fastload(const char* name, short path, long binary, long argc, const atom* argv);
long bf_openfromtoolfile(toolfile* file, long binary);
long bf_getatom(atom* out); // -1 at the end
void bf_closeread();
long bf_opentowrite(const char* name, short path, long binary);
void bf_putatom(const atom* value);
long bf_closewrite();

// The same steps for single values, and for a file in memory.
long bf_getlong(long size);
symbol* bf_getsym();
void bf_putint32(long sized, long small, int32_t value);
void* bf_singlefast(sysmem_handle bytes, long length, long argc, const atom* argv);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
