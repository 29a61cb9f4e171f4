// Transforms: ways to make another box of a box, which its class offers under a name and a label. A
// transform is (box, name, dictionary out) and answers 0 or an error; without a function it gives
// the dictionary that `text` describes. An enabler is a message that tells whether it applies.
// Main thread.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

struct _dictionary;

void class_addtransform(zubclass* c, method transform, const char* name, const char* enabler,
                        const char* label, const char* text);
long object_transform_parse(void* box, symbol* name, struct _dictionary** result);

// 1 when the attribute was set since the object was restored (ATTR_FLAG_TOUCHED), and differs from
// the value that "transform-defaults.json" names for the class. What that doesn't list always
// differs.
long object_attr_getdirty(void* x, symbol* name);

// For object boxes: what differs from the defaults goes into the text, as "@" arguments.
void jnewobj_addstandardtransforms(zubclass* c);
long object_transform_changedattrs(void* box, symbol* name, struct _dictionary** result);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
