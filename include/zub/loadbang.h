// Patchers that wait for their loadbang. They are linked through their "getnextloadbang" and
// "setnextloadbang" messages; the newest is served first. Main thread.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

void loadbang_queueobject(void* patcher);
void loadbang_dequeue(void); // serves and removes all of them

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
