// Which objects the user works with: lists of names, the newest first, for each name space of
// classes and each kind of box. "recent" keeps 20, every other list, such as "favorite", all. They
// survive restarts. Main thread.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

void objectcollection_addobject(symbol* name_space, symbol* list, void* x); // its class
void objectcollection_addtext(symbol* name_space, symbol* kind, symbol* list, const char* text);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
