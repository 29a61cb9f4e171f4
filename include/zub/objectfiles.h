// Files that objects ask for by name.
#pragma once

#include "zub/eventcontext.h"
#include "zub/path.h"

#ifdef __cplusplus
extern "C" {
#endif

// As locatefile_extended, but always where the patcher of `x` finds its files. Without it nobody
// knows whose project counts when the message came from a key or a menu. Main thread.
static inline short locatefile_forobject(void* x, char* name, t_pathid* folder, uint32_t* type,
                                         const uint32_t* types, short count) {
    eventcontext_watch(x);
    const short missing = locatefile_extended(name, folder, type, types, count);
    eventcontext_unwatch();
    return missing;
}

void* onecopy_fileload(const char* name, t_pathid id); // an open document again, or a new one

// The folder of a file of the interface, in the user's language if there is one. 0 or an error
// code.
long translation_getinterfacepath(const char* name, t_pathid* id);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
