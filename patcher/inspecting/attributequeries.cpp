/*
 * Answers yes-or-no questions about one attribute of an object by reading the attributes which
 * that attribute itself carries. Flags such as frozen or unique count by their value, so one that
 * is present but 0 means no. Defaults and aliases count by being found at all, whatever they hold.
 */
#include "patcher/inspecting/attributequeries.h"

#include "kernel/attributes/attributes.h"
#include "kernel/object/symbol_literal.h"
#include "zub/attr.h"
#include "zub/object_attr.h"

long object_attr_jboxattr(void* x, symbol* name) {
    return object_attr_attr_getlong(x, name, "jboxattr"_sym) != 0;
}

long object_attr_inspectable(void* x, symbol* name) {
    // A failed usercanget or a found alias settles the answer before the two flags are read.
    return object_attr_usercanget(x, name) && !object_attr_attr_get(x, name, "alias"_sym) &&
           !object_attr_attr_getlong(x, name, "invisible"_sym) &&
           !object_attr_attr_getlong(x, name, "dynamicattr"_sym);
}

long object_attr_unique(void* x, symbol* name) {
    return object_attr_attr_getlong(x, name, "unique"_sym) != 0;
}

long object_attr_hasdefault(void* x, symbol* name) {
    return object_attr_attr_get(x, name, "default"_sym) ||
           object_attr_attr_get(x, name, "defaultname"_sym);
}

long object_attr_appearancedefault(void* x, symbol* name) {
    return object_attr_attr_get(x, name, "appearance_default"_sym) != nullptr;
}

long object_attr_frozen(void* x, symbol* name) {
    return object_attr_attr_getlong(x, name, "frozen"_sym) != 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
