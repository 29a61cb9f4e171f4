// Small functions that older object code uses: questions about boxes and patchers, the time, and
// the version of the system.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

long ispatcher(void* x);
long isnewex(void* x); // an object box
long isbpatcher(void* x);
long newex_knows(void* box, symbol* selector); // -1 when the object in the box understands it

// The subpatcher at *index, which moves on; null after the last one.
void* object_subpatcher(void* x, long* index, void* argument);
// Calls fn(patcher, argument) once for every open patcher. When it answers other than 0, the rest of
// that window's patchers are left out.
long patcher_eachdo(method fn, void* argument);

void* newobject(messlist* table); // without calling the constructor
void* newinstance(symbol* classname, short argc, atom* argv);

long getschedtime(void); // milliseconds on the thread's scheduler
long gettime(void);      // the same
long getexttime(void);   // 0
double gettime_forobject(void* x);
short defvolume(void); // the default folder
short zubversion(void);

long evnum_get(void);  // serial number of the thread's event context
void evnum_incr(void); // does nothing

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
