// The classic way to define an object class: setup, then one call for each method. The loader turns
// the result into a class when the bundle's entry point returns.
//
// Only while a class is being installed, on the thread that does it: the main thread for plug-ins.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// `table` is the class's own variable; it receives the message table. The argument types of the
// constructor, ATYPE_ codes, end with 0. Classes with a menu function are refused.
// Plug-ins have functions of these names too, so "setup" and "alias" have link names of their own.
void setup(messlist** table, method constructor, method free_function, long size,
           method menu_function, int type, ...) __asm__("zub_setup");

// Argument types end with 0.
void addmess(method function, const char* selector, int type, ...);
void addbang(method function);
void addint(method function);
void addfloat(method function);
void addinx(method function, short inlet); // "in1" to "in9"
void addftx(method function, short inlet); // "ft1" to "ft9"

void alias(const char* name) __asm__("zub_alias");
symbol* class_setname(const char* name, const char* filename); // returns the file name
void class_noinlet(messlist* table);
messlist* qnew_getclass(void); // always null

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
