// The dispatcher's inner steps, for the rest of the kernel. Any thread.
#pragma once

#include "zub/attributes.h"
#include "zub/typedmess.h"

extern "C" {
// The entry that answers a message with atoms, or null after posting that nothing does. With
// `exact`, neither "obj:" selectors nor the class's "anything" count.
messlist* typedmess_lookup(void* target, symbol* selector, long exact);

// Calls an entry with atoms. The constructor object "#N" as target makes objects: its functions get
// no receiver, and g_zub_newest keeps the last one made.
void* typedmess_fun(void* target, messlist* entry, symbol* selector, long count, atom* atoms);

// Converts atoms to the declared types of an entry; `converted` has room for eight. Returns 0, -1
// (bad), -2 (more than declared; the declared ones are converted) or -3 (some are missing).
int typedmess_checkandconverttypes(messlist* entry, long count, atom* atoms, long* converted_count,
                                   atom* converted);

method getfn_shared(void* target, symbol* selector); // null when nothing answers
messlist* getml(void* target, symbol* selector);     // the class's own entry, or null

// Answers "getvalueof" for objects that don't: one symbol with the class's name.
int object_getvalueof_default(void* target, long* count, atom** atoms);

// Where object_super_method starts, for the calling thread.
void object_class_stack_set(void* target, zubclass* current);

extern constinit thread_local void* g_zub_newest; // other threads make objects, too

// The entry points of the video library, which is the object bound to "vurble" once it is loaded.
// obex_vbl_init answers 1 when all of them are bound.
int obex_vbl_init();
extern method ptr_vbl_object_method;
extern method ptr_vbl_object_getmethod;
extern method ptr_vbl_object_findregistered;
extern method ptr_vbl_obex_vblob_get;
extern method ptr_vbl_method_is_attr;
extern method ptr_vbl_method_is_undocumented;
extern method ptr_vbl_method_is_groupreference;
extern method ptr_vbl_obex_attrlist_get;
extern method ptr_vbl_mop_ioproc_tosym;
extern method ptr_vbl_classex_get;
extern method ptr_vbl_defer_method;
extern method ptr_vbl_usurp_method;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
