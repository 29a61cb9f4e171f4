// What is written about classes and their messages. Main thread.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// A dictionary that stays the system's, or null: nothing is known.
void* object_refpage_get_class_info(void* x);
void* object_refpage_get_class_info_fromclassname(symbol* classname); // of a box

// Whether documentation leaves the message out: 1 or 0. `method` is the class's record of it
// (class_getmethod_object).
enum {
    REFPAGE_WITH_WRAPPERS = 0x200,  // messages of the multichannel wrapper count as documented
    REFPAGE_WITH_SNAPSHOTS = 0x400, // as do those of snapshots
};
long object_refpage_method_is_undocumented(void* x, void* method, long flags);
long object_refpage_method_is_groupreference(void* x, void* method); // stands for several

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
