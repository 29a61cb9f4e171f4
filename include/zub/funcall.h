// Calls a function with the values of atoms as its arguments: doubles for floats, words for the
// rest. Up to four atoms may mix both, up to eight may be without floats; other combinations are
// reported on the console and give null. Any thread.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// The selector is only named in the error message.
void* funcall(method function, symbol* selector, long count, atom* atoms);
void* ob_funcall(method function, void* target, symbol* selector, long count, atom* atoms);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
