// The data of named tables. The table objects themselves come from a plug-in.
//
// Any thread, as far as the table allows it.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// Where the table keeps its numbers, and how many there are. -1, and both as they were, when no
// table has that name.
long table_get(symbol* name, long*** handle, long* size);
// Its numbers changed: whoever shows them hears it soon, on the main thread. Any thread. -1 without
// a table.
long table_dirty(symbol* name);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
