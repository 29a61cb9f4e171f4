// Objects that only their container knows: made without a trip through the class registry, and
// freed without one unless somebody gave them an extension. freeobject may free them as well.
#pragma once

#include "zub/base.h"
#include "zub/object.h"
#include "zub/sysmem.h"

// Has the header only; the caller sets the rest. Null when memory runs out.
template <class T> T* light_new(zubclass* c) {
    T* x = c ? (T*)sysmem_newptr(sizeof(T)) : nullptr;
    if (x)
        x->ob = {c->messages + 1, OBJECT_MAGIC, nullptr, nullptr};
    return x;
}

template <class T, class Free> void light_free(T* x, Free free_function) {
    if (x->ob.inlets || x->ob.outlets)
        return freeobject(x);
    free_function(x);
    x->ob.magic = 0;
    sysmem_freeptr(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
