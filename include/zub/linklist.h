// The ordered list of pointers that holds most collections of the system: boxes, cords, undo steps,
// the slots of hash tables and the order of dictionaries.
//
// Any thread: a list locks itself, unless it is read-only, which means "takes no locks", not "can't
// be changed". What happens to the held pointers when they leave the list or the list is freed is
// the choice of the free flags (KFLAG_OBJ, KFLAG_REF, KFLAG_DATA, KFLAG_MEMORY).
//
// Callbacks return whole words. Those of linklist_funall, linklist_funall_break, linklist_prune and
// linklist_methodall run without the lock and may change the list, also by deleting any element.
// Tests and comparisons run with the lock held and must leave the list alone.
#pragma once

#include "zub/base.h"
#include "zub/words.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct linklistelem {
    void* thing; // null: emptied by a removal during a walk, skipped by walks
    struct linklistelem* next;
    struct linklistelem* prev;
    uint64_t flags;  // KFLAG_REF or KFLAG_DATA: not released, whatever the list's flags say
    int64_t removed; // 1 while the element waits for the end of the walks
} linklistelem;

typedef struct _linklist {
    object ob;
    int64_t count;
    linklistelem* head;
    linklistelem* tail;
    int64_t readonly;
    void* lock;
    linklistelem* cache; // reached last by linklist_next, _prev or _last; lookups try it first
    uint64_t flags;
    linklistelem* iterating; // whose pointer the innermost walk hands to its callback
    int32_t iterations;      // walks that are running
    int64_t sweep;           // elements wait for the end of the walks
    int64_t locktype;        // 0 mutex, 1 reader/writer lock, else none
} _linklist;

ZUB_STATIC_ASSERT(sizeof(linklistelem) == 40);
ZUB_STATIC_ASSERT(sizeof(_linklist) == 120);

_linklist* linklist_new(void);
void linklist_chuck(_linklist* x); // frees the list and leaves what it holds alone

long linklist_getsize(_linklist* x);
void* linklist_getindex(_linklist* x, long index);
long linklist_objptr2index(_linklist* x, void* p);         // -1: absent
long linklist_makearray(_linklist* x, void** a, long max); // number copied; -1 when empty
long linklist_last(_linklist* x, void** item);
long linklist_next(_linklist* x, void* p, void** next);
long linklist_prev(_linklist* x, void* p, void** prev);

// Test: (pointer, argument). The index of the first match, or -1 and a null item.
long linklist_findfirst(_linklist* x, void** o, method cmpfn, void* cmpdata);
// The new list in `out`, null without a match, belongs to the caller.
void linklist_findall(_linklist* x, _linklist** out, method cmpfn, void* cmpdata);
long linklist_match(void* a, void* b);

// Insertion gives -1 or null when memory runs out or the reference is absent.
long linklist_append(_linklist* x, void* o); // the new count
// The new index; at the end of a list that isn't empty, one less.
long linklist_insertindex(_linklist* x, void* o, long index);
// Before the first element for which cmpfn (new pointer, held pointer) answers non-zero.
long linklist_insert_sorted(_linklist* x, void* o, method cmpfn);
linklistelem* linklist_insertbeforeobjptr(_linklist* x, void* o, void* objptr);
linklistelem* linklist_insertafterobjptr(_linklist* x, void* o, void* objptr);
linklistelem* linklist_moveafterobjptr(_linklist* x, void* o, void* objptr);
linklistelem* linklist_movebeforeobjptr(_linklist* x, void* o, void* objptr);

void linklist_reverse(_linklist* x);
void linklist_rotate(_linklist* x, long n);
void linklist_shuffle(_linklist* x);
void linklist_swap(_linklist* x, long a, long b);
// cmpfn (a, b) answers non-zero when a must stay ahead of b; stable when equals do.
void linklist_sort(_linklist* x, method cmpfn);
long linklist_substitute(_linklist* x, void* p, void* newp);

// "delete" releases the held pointer as the flags say, "chuck" never does. Of an element that a
// running walk still needs they release or drop the pointer, too, but return -1: the element
// itself goes at the end of the walk.
long linklist_deleteindex(_linklist* x, long index);
long linklist_chuckindex(_linklist* x, long index);
long linklist_deleteobject(_linklist* x, void* o);
long linklist_chuckobject(_linklist* x, void* o);
long linklist_chuckptr(_linklist* x, linklistelem* p);
void linklist_clear(_linklist* x); // releases with the lock held

// Removes every element whose pointer passes the test; flags bit 0: without releasing it.
void linklist_prune(_linklist* x, method cmpfn, void* cmpdata, long flags);

long linklist_funall(_linklist* x, method fun, void* arg);       // fun (pointer, argument)
long linklist_funall_break(_linklist* x, method fun, void* arg); // 1 when a call stopped the walk
void* linklist_funindex(_linklist* x, long i, method fun, void* arg);

// Read all eight (seven) pointer-size arguments, always: the macros fill up the missing ones.
void linklist_methodall(_linklist* x, symbol* s, ...);
void* linklist_methodindex(_linklist* x, long i, symbol* s, ...);
void linklist_methodall_imp(_linklist* x, void* s, void* p1, void* p2, void* p3, void* p4, void* p5,
                            void* p6, void* p7, void* p8);
void* linklist_methodindex_imp(_linklist* x, long i, void* s, void* p1, void* p2, void* p3,
                               void* p4, void* p5, void* p6, void* p7);
#define linklist_methodall(x, s, ...) linklist_methodall_imp(x, s, ZUB_WORDS(__VA_ARGS__))
#define linklist_methodindex(x, i, s, ...)                                                         \
    linklist_methodindex_imp(x, i, s, ZUB_WORDS7(__VA_ARGS__))

void linklist_flags(_linklist* x, long flags);
long linklist_getflags(_linklist* x);
void linklist_readonly(_linklist* x, long readonly);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
