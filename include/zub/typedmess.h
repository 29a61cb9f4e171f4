// Messages between objects: finds the function that answers a selector and calls it, either with
// atoms that are checked against the declared argument types, or with plain C arguments.
//
// Any thread. Nothing here locks; methods run on the calling thread.
#pragma once

#include "zub/base.h"
#include "zub/words.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct _method_object method_object;

// Messages with atoms. Misses and mismatches are reported on the console.
void* typedmess(void* target, symbol* selector, short count, atom* atoms);

// Like typedmess, with a result code. Without a selector the first atom names the message when it
// is a symbol, else all atoms are sent as "list". `result`, which may be null, receives the answer
// of methods that give one (ATYPE_GIMMEBACK) and is cleared otherwise.
int object_method_typed(void* target, symbol* selector, long count, atom* atoms, atom* result);
int object_method_typedfun(void* target, messlist* entry, symbol* selector, long count, atom* atoms,
                           atom* result);

// Messages with up to eight C arguments, each one word. All eight are always read: the macros fill
// up the missing ones with zeros and refuse floating-point values.
void* object_method(void* target, symbol* selector, ...);
void* object_method_imp(void* target, symbol* selector, void* a1, void* a2, void* a3, void* a4,
                        void* a5, void* a6, void* a7, void* a8);
#define object_method(target, selector, ...)                                                       \
    object_method_imp((target), (selector), ZUB_WORDS(__VA_ARGS__))

// The same from inside a method: starts at the superclass of the running method's class, or at that
// class itself.
void* object_super_method(void* target, symbol* selector, ...);
void* object_super_method_imp(void* target, symbol* selector, void* a1, void* a2, void* a3,
                              void* a4, void* a5, void* a6, void* a7, void* a8);
#define object_super_method(target, selector, ...)                                                 \
    object_super_method_imp((target), (selector), ZUB_WORDS(__VA_ARGS__))
void* object_this_method(void* target, symbol* selector, ...);
void* object_this_method_imp(void* target, symbol* selector, void* a1, void* a2, void* a3, void* a4,
                             void* a5, void* a6, void* a7, void* a8);
#define object_this_method(target, selector, ...)                                                  \
    object_this_method_imp((target), (selector), ZUB_WORDS(__VA_ARGS__))

// The function for a selector. On a miss: method_false (null for objects of classic classes).
method object_getmethod(void* target, symbol* selector);

// The function and the receiver for a call without the dispatcher. On a miss: nullfn.
method object_method_direct_getmethod(void* target, symbol* selector);
void* object_method_direct_getobject(void* target, symbol* selector);

method getfn(void* target, symbol* selector);  // on a miss posts and gives nullfn
method egetfn(void* target, symbol* selector); // on a miss gives nullfn
method zgetfn(void* target, symbol* selector); // on a miss gives null
void* nullfn(void* target, ...);               // returns null

messlist* object_mess(void* target, symbol* selector); // null when nothing answers
method_object* object_getmethod_object(void* target, symbol* selector);

// Values. When *count and *atoms are both non-zero the caller supplies the array, otherwise it is
// allocated for the caller, who frees it with sysmem_freeptr.
int object_getvalueof(void* target, long* count, atom** atoms);
int object_setvalueof(void* target, long count, atom* atoms);
int object_getvalueof_ext(void* target, long* count, atom** atoms, void* extra);
int object_setvalueof_ext(void* target, long count, atom* atoms, void* extra);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
