// Values that a patcher gives to all patchers inside it.
//
// Main thread. The values go with their patcher.
#pragma once

#include "zub/base.h"

extern "C" {
// For the patcher -1 the value holds everywhere.
long patcher_setdefault(void* patcher, symbol* key, long argc, atom* argv);
// The nearest value around a patcher. `atoms` has to hold them. -1 when there is none.
long patcher_getdefault(void* patcher, symbol* key, long* argc, atom* atoms);
long patcher_removedefault(void* patcher, symbol* key);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
