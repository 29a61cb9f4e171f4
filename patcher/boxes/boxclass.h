// How a class of boxes begins. They are made from a record, and stand in `rect`, "x y width
// height", when it names no other place.
#pragma once

#include "kernel/object/symbol_literal.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jbox.h"

template <class Box, class Make, class End>
zubclass* boxclass_new(const char* name, Make make, End end, const char* rect = nullptr,
                       long boxflags = 0) {
    zubclass* const c =
        class_new(name, (method)make, (method)end, sizeof(Box), nullptr, ATYPE_GIMME, 0);
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, boxflags);
    if (rect)
        class_attr_addattr_parse(c, "patching_rect", "default", "float64"_sym, 0, rect);
    return c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
