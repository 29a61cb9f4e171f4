// What boxes need to know while their patcher is written to a file.
#pragma once

#include "zub/path.h"

#ifdef __cplusplus
extern "C" {
#endif

// The folder of that file, in "jsave" and "appendtodictionary": names of files can be written as
// they are found from there. 0 when the box is described for something else, such as the clipboard
// or undo, and names have to hold everywhere. Main thread.
t_pathid jpatcher_getsavefolder(void);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
