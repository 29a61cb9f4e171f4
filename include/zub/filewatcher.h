// Tells an object when a file or folder changes: one second after the last of several changes, the
// owner's method "filechanged" is called with the owner, the file's name (empty for a folder) and
// the path identifier.
//
// Main thread. Free a watcher with object_free.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct filewatcher filewatcher;

// Without a name it watches the folder. It starts with filewatcher_start.
filewatcher* filewatcher_new(void* owner, short path, const char* name);
long filewatcher_start(filewatcher* x);        // -1 when it can't be watched
long filewatcher_start_result(filewatcher* x); // the same
void filewatcher_stop(filewatcher* x);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
