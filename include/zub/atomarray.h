// A list of atoms held by an object: the value of every list in a dictionary and of every JSON
// array.
//
// No lock: the owner guards it. With flag 1 the array owns the objects in its atoms and frees them
// when it is freed itself, never when atoms are replaced or removed.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct _atomarray {
    object ob;
    int64_t ac;
    atom* av; // null when empty
    uint64_t flags;
} _atomarray;

ZUB_STATIC_ASSERT(sizeof(_atomarray) == 56);

enum { ATOMARRAY_FLAG_FREECHILDREN = 1 };

_atomarray* atomarray_new(long ac, atom* av);
long atomarray_setatoms(_atomarray* x, long ac, atom* av);   // setting no atoms gives KERR_GENERIC
long atomarray_getatoms(_atomarray* x, long* ac, atom** av); // its own atoms, until the next change
long atomarray_copyatoms(_atomarray* x, long* ac, atom** av);
long atomarray_getindex(_atomarray* x, long index, atom* av);
long atomarray_getsize(_atomarray* x);
_atomarray* atomarray_duplicate(_atomarray* x); // shares the objects
_atomarray* atomarray_clone(_atomarray* x);     // clones them
void atomarray_appendatom(_atomarray* x, atom* a);
void atomarray_appendatoms(_atomarray* x, long ac, atom* av);
void atomarray_chuckindex(_atomarray* x, long index);
void atomarray_clear(_atomarray* x);
void atomarray_funall(_atomarray* x, method fun, void* arg); // fun (pointer to atom, argument)
void atomarray_flags(_atomarray* x, long flags);
long atomarray_getflags(_atomarray* x);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
