// Attributes by object and name, wherever they stand: on the object, in its class, or supplied by
// the class's own methods.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

void* object_attr_get(void* x, symbol* name);       // null when there is none
void* object_attr_gettarget(void* x, symbol* name); // the object that holds the value
// The caller frees the array with sysmem_freeptr.
long object_attr_getnames(void* x, long* count, symbol*** names);

// What a message selector does to an attribute: "get" and a name reads, the name alone writes.
method class_attr_method(zubclass* c, symbol* selector, void** attribute, long* is_get);
method object_attr_method(void* x, symbol* selector, void** attribute, long* is_get);

// With a count of 0 or null atoms the getter allocates them, and the caller frees them with
// sysmem_freeptr. KERR_GENERIC when there is no such attribute.
long object_attr_getvalueof(void* x, symbol* name, long* count, atom** atoms);
long object_attr_setvalueof(void* x, symbol* name, long count, atom* atoms);
// What people type as the value, for sysmem_freeptr. KERR_GENERIC when it can't be one: a setting
// for numbers takes nothing else, and they may have a decimal comma. Where a list holds texts, say
// so with the style "text".
long object_attr_readtyped(void* x, symbol* name, const char* text, long* count, atom** atoms);
long object_attr_usercanget(void* x, symbol* name);
long object_attr_usercanset(void* x, symbol* name);

void* object_attr_getdump(void* x, symbol* selector, long count, atom* atoms);
long object_attr_dumpout(void* x, symbol* selector, long count, atom* atoms);
long class_dumpout_wrap(zubclass* c);

long object_attr_touch(void* x, symbol* name); // marks it as set by the user
long object_attr_touch_parse(void* x, const char* names);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
