// The snippets that patchers offer to paste, in a menu for each folder that holds some.
#pragma once

#include "zub/base.h"

#include <cstdint>

extern "C" {
// Makes the list of a context menu anew when snippets have changed since it was last made.
void pastefrom_refresh(symbol* menu);
// The file of a chosen item. -1 when there is none.
long pastefrom_getfile(long item, uint32_t* type, char* name, short* folder);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
