/*
 * Reads the active windows from two attributes of the application object, and clears whichever
 * still names a given window. A window named by both is cleared from both; without an application
 * object nothing happens.
 */
#include "patcher/views/activewindow.h"

#include "kernel/object/symbol_literal.h"
#include "zub/attr.h"
#include "zub/object_attr.h"
#include "zub/window.h"

void jwind_checkactive(void* window) {
    void* const zub = "zub"_sym->thing;
    for (symbol* const name : {"activewindow"_sym, "activenonfloatingwindow"_sym})
        if (zub && object_attr_getobj(zub, name) == window)
            object_attr_setobj(zub, name, nullptr);
}

void* interface_gettopwindow() {
    return object_attr_getobj("zub"_sym->thing, "activewindow"_sym);
}

void* interface_gettopnonfloatingwindow() {
    return object_attr_getobj("zub"_sym->thing, "activenonfloatingwindow"_sym);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
