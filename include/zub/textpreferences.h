// The folder of the settings, and files of messages in it, which are sent when they are read.
//
// Any thread may ask where folders are; all else is for the main thread.
#pragma once

#include "zub/binbuf.h"
#include "zub/path.h"

#ifdef __cplusplus
extern "C" {
#endif

// Null for the program's own folder. 0 or an error code, also when it is missing and not created.
long preferences_path(const char* name, long create, t_pathid* id);
long preferences_subpath(const char* name, t_pathid parent, long create, t_pathid* id);

// Messages are built from letters and values as by binbuf_vinsert, and go to the object "zub". Only
// those of textpreferences_addraw name their receiver themselves.
binbuf* textpreferences_open(void);
void textpreferences_add(binbuf* buffer, const char* letters, ...);
void textpreferences_addraw(binbuf* buffer, const char* letters, ...);
void textpreferences_addoption(binbuf* buffer, const char* letters, ...);
void textpreferences_addrect(binbuf* buffer, const char* name, short x, short y, short width,
                             short height);
// Frees the buffer. Posts an error when the file can't be written; an older one stays then.
long textpreferences_close(binbuf* buffer, const char* name, t_pathid id);
// Runs the file's messages. -1 when it is missing; a caller that then wants defaults (`deflt`) is
// told that there are none any more.
long textpreferences_read(const char* name, t_pathid id, long deflt);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
