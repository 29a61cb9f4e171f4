// Attributes: what few objects need beside "zub/attr.h" and "zub/object_attr.h".
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// The setter of attributes that are set by calling a method.
int attr_typedfun_set(void* target, void* attribute, long count, atom* atoms);
long object_attr_setinvisible(void* x, symbol* name, long invisible); // in the inspector

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
