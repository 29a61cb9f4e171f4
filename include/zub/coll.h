// The rows of named lists. The coll objects themselves come from a plug-in: all that have one name
// share a record, which is bound to the name's symbol.
#pragma once

#include "zub/linklist.h"
#include "zub/systhread.h"

#ifdef __cplusplus
extern "C" {
#endif

enum { COLLROW_LONG = 1, COLLROW_SYMBOL = 2 };

typedef struct collrow {
    int64_t count; // of the atoms
    int16_t kind;  // of the key
    int64_t index; // the key of a COLLROW_LONG
    symbol* key;   // the key of a COLLROW_SYMBOL
    atom atoms[1];
} collrow;

// An object of the class "colldata".
typedef struct colldata {
    object ob;
    symbol* name;
    _linklist* rows;       // in their order. Read them, but store only through a coll
    systhread_mutex* lock; // held while the rows are read or changed. Send nothing under it
} colldata;

ZUB_STATIC_ASSERT(offsetof(collrow, atoms) == 32);
ZUB_STATIC_ASSERT(offsetof(colldata, rows) == 40);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
