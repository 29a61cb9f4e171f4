// The files of devices: patchers that a host application runs, as an audio effect, a MIDI effect or
// an instrument. Such a file is a row of chunks: what kind it is, a text about it, and the patcher.
// The patcher is JSON, or a whole collective with all that it needs: then the device is frozen.
//
// Main thread. Results are 0 or -1, unless a comment says otherwise.
#pragma once

#include "zub/path.h"

#ifdef __cplusplus
extern "C" {
#endif

struct _hashtab;

// The next chunk with that tag (0: any), as a new memory handle. Tags are four characters, the
// first one on top.
long loader_loadkdev_nextblock_oftype(sysfile* file, uint32_t* tag, uint32_t* length,
                                      sysmem_handle* data);
// The patcher in the file, as a new memory handle. -1 after an error that names the file.
long loader_loadkdev_tohandle(const char* name, short path, sysmem_handle* data);

// The patcher that is made of such data, which stay the caller's; or null. The prototype holds
// values for the patcher and all in it, and may be null.
void* lowload_jpatcher_fromkdev_data(const char* name, const void* data, long size,
                                     struct _hashtab* prototype);

// 'mmmm' for "midi" and "m", 'iiii' for "instrument" and "i". All else is an audio effect, 'aaaa'.
uint32_t devicefile_kind(const symbol* name);
// Replaces a file, or makes it. 0 or an error code, and then the old file stays.
long devicefile_write(const char* name, short path, uint32_t kind, const char* annotation,
                      const void* patcher, uint64_t size);

// A new project with what the patcher of a device needs.
struct _project* project_newfromdevicepatcher(const char* name, void* patcher);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
