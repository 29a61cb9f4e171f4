// Making, cloning and freeing objects.
//
// Any thread, but boxes on the main thread. Every creation function answers null when the class is
// not found or memory runs out.
#pragma once

#include "zub/base.h"
#include "zub/words.h"

#ifdef __cplusplus
extern "C" {
#endif

void* object_alloc(zubclass* c); // for constructors

// Reads eight pointer-size arguments, always: the macro fills up the missing ones.
void* object_new(symbol* name_space, symbol* classname, ...);
void* object_new_imp(symbol* name_space, symbol* classname, void* a1, void* a2, void* a3, void* a4,
                     void* a5, void* a6, void* a7, void* a8);
#define object_new(name_space, classname, ...)                                                     \
    object_new_imp(name_space, classname, ZUB_WORDS(__VA_ARGS__))

void* object_new_typed(symbol* name_space, symbol* classname, long count, atom* atoms);
// Flag 0x1: the class's "stdargs" method gets the attribute arguments, too.
void* object_new_typed_flags(symbol* name_space, symbol* classname, long count, atom* atoms,
                             long flags);

// The dictionary from which an object of `c` is built. `made` is set to 1 when the caller has to
// free it, else left as it was.
struct _dictionary* object_dictionary_fromnewargs(void* patcher, zubclass* c, long count,
                                                  atom* atoms, long flags, char* made);
struct _dictionary* object_dictionaryarg(long count, atom* atoms);

long object_free(void* x); // KERR_INVALID_PTR for null
void freeobject(void* x);  // drops one reference, and frees the object with the last
long within_freeobject(void);
long object_isnogood(void* x);

void object_zero(void* x); // does nothing
void object_zero_do(void* x);

long class_clonable(zubclass* c);
long object_clonable(void* x);
void* object_clone(void* x);
void* object_clone_generic(void* x); // the usual "object_clone" method

// Runs the superclass's constructor on an instance of the subclass whose constructor calls this.
void* class_super_construct(zubclass* c, ...);
void* class_super_construct_imp(zubclass* c, void* a1, void* a2, void* a3, void* a4, void* a5,
                                void* a6, void* a7, void* a8);
#define class_super_construct(c, ...) class_super_construct_imp(c, ZUB_WORDS(__VA_ARGS__))
zubclass* class_inheritance_stack_get(void);
void class_inheritance_stack_set(zubclass* c);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
