// Atom lists: their text, their comparison and the memory that they need.
//
// Functions that hand back atoms take the address of a count and of an atom pointer. When both are
// set, the caller supplies the atoms and the count is their number; else the atoms are allocated,
// and the caller frees them with sysmem_freeptr.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

const char* atom_string(const atom* a);        // until the thread's next call
long atom_equal(const atom* a, const atom* b); // two objects are never equal
// `text` must have room for all of it. The length counts the blank behind the last atom, which is
// cut off again.
long atoms_totext(char* text, long ac, const atom* av);

// `alloc`, which may be null, is set to 1 when the atoms were allocated, else to 0.
long atom_alloc(long* ac, atom** av, char* alloc);
long atom_alloc_array(long minsize, long* ac, atom** av, char* alloc);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
