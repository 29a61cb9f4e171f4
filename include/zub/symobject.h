// Small services: symbols as objects, categories of object names, box names for plug-ins, and the
// extended floats of AIFF files.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct symobject {
    object header;
    symbol* sym;
    int64_t flags; // this and the next are free for whoever made the object
    void* thing;
} symobject;

void symobject_initclass(void);
symobject* symobject_new(symbol* sym);
long symobject_linklist_match(symobject* x, symbol* sym); // for linklist_findfirst

long finder_symaddclass(void* x, symbol* category, symbol* classname, symbol* unused);
void finder_test(void* x);
// The caller frees the arrays with sysmem_freeptr.
void finder_getcategories(long* count, symbol*** categories);
void finder_getclasses(symbol* category, long* count, symbol*** names);
void finder_addclass(const char* category, const char* classname); // has no effect

long patcher_boxname(void* patcher, void* box, symbol** name);

void double_to_ieee_80(unsigned char* bytes, double value); // ten bytes, big-endian

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
