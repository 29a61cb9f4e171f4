// The values with which objects begin: those of their class, and those that a patcher gives to all
// patchers inside it.
//
// Main thread.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// The dictionary from which objects of the class are made, and a copy of it.
int class_buildprototype(zubclass* c);
void* class_cloneprototype(zubclass* c);

// For the patcher -1 the value holds everywhere.
long patcher_setdefault(void* patcher, symbol* key, long argc, atom* argv);
// The nearest value around a patcher. `atoms` has to hold them. -1 when there is none.
long patcher_getdefault(void* patcher, symbol* key, long* argc, atom* atoms);
long patcher_removedefault(void* patcher, symbol* key);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
