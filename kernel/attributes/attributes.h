// What the kernel itself needs of attributes beyond the interface for plug-ins.
#pragma once

#include "zub/attr.h"

extern "C" {

// Makes the attribute and filter classes; the container classes and atom arrays come first.
void attr_init();
void attr_filter_clip_init();
void attr_filter_proc_init();

// A value of its own for every thread.
void* attribute_threadspecific_new(const char* name, symbol* type, long flags, method getter,
                                   method setter);

// The four attribute classes of the kernel. Nothing overrides their methods, so their records may
// be read directly where asking the attribute by message costs too much.
extern zubclass* g_attribute_classes[4];

void object_attr_cleanall(void* x); // clears ATTR_FLAG_TOUCHED everywhere
void object_attr_parameter_process(void* x, _dictionary* d);

long object_attr_attr_getlong(void* x, symbol* name, symbol* attrname);
symbol* object_attr_attr_getsym(void* x, symbol* name, symbol* attrname);

long object_attr_setinvisible(void* x, symbol* name, long invisible);

// A frozen attribute reports the value that it had when it was frozen.
long object_attr_freeze(void* x, symbol* name, long frozen);
long object_attr_getvalueof_frozen(void* x, symbol* name, long frozen_only, long* count,
                                   atom** atoms);

// Which of an attribute's enumerated values can be chosen on this object.
long object_attr_getenumenabled(void* x, symbol* name, long* count, atom** atoms);
long object_attr_setenumenabled(void* x, symbol* name, long count, atom* atoms);
}

// The record of an attribute of those four classes, else null.
inline _attr* attr_plain(void* attribute) {
    const zubclass* c = (const zubclass*)((object*)attribute)->entry[-1].selector;
    for (zubclass* known : g_attribute_classes)
        if (c == known)
            return (_attr*)attribute;
    return nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
