// What the inspector and the edits ask about an object's attribute: 1 or 0.
#pragma once

#include "zub/transforms.h"

extern "C" {
long object_attr_jboxattr(void* x, symbol* name);    // of all boxes, not of the object inside
long object_attr_inspectable(void* x, symbol* name); // the inspector shows it
long object_attr_unique(void* x, symbol* name);      // never the same for several objects
long object_attr_hasdefault(void* x, symbol* name);
long object_attr_appearancedefault(void* x, symbol* name);
long object_attr_frozen(void* x, symbol* name); // the value is kept in the box
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
