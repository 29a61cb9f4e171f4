// What the kernel alone uses of the linked list.
#pragma once

#include "zub/linklist.h"

extern "C" {
// Makes the class once; the object system registers it.
void linklist_initclass();
extern zubclass* linklist_class;

// By this type listhold picks the lock: 0 takes the list's own word lock, 1 a systhread_rwlock,
// anything else none.
_linklist* linklist_new_locktype(long locktype);
// At lock type 0, listhold takes no lock while `readonly` is set, so such a list must not change
// while others use it.
_linklist* linklist_new_readonly(long readonly);
void linklist_free(_linklist* x);

long linklist_makeatomarray(_linklist* x, long max, atom* atoms);
long linklist_findfirst_hashkey(_linklist* x, void** entry, void* key);
long linklist_issorted(_linklist* x, method cmpfn);
// During a walk elem_remove leaves an element linked and counted, with a null thing, unless the
// only walk stands on it.
long linklist_isiterating(_linklist* x);
linklistelem* linklist_objptr2nodeptr(_linklist* x, void* p);

long linklist_append_nolock(_linklist* x, void* o);
long linklist_append_unique(_linklist* x, void* o);
linklistelem* linklist_insertptr_nolock(_linklist* x, void* o, linklistelem* before);
long linklist_deleteptr(_linklist* x, linklistelem* p);
long linklist_removenode(_linklist* x, linklistelem* p);
long linklist_removenode_nolock(_linklist* x, linklistelem* p);
long linklist_funall_imp(_linklist* x, method fun, void* arg, long stop);

// KFLAG_REF or KFLAG_DATA on an element keeps list_empty from releasing its thing.
long linklist_objptrflags(_linklist* x, void* p, long flags);
long linklist_getobjptrflags(_linklist* x, void* p);

void linklist_lock_new(_linklist* x);
void linklist_lock_read(_linklist* x);
void linklist_unlock_read(_linklist* x);
void linklist_lock_write(_linklist* x);
void linklist_unlock_write(_linklist* x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
