// Classes that are known by name only: nothing makes an object of them.
#include "kernel/object/symbol_literal.h"
#include "zub/class.h"

static void* make_nothing() {
    return nullptr;
}

#define X(function, name)                                                                          \
    extern "C" void function() {                                                                   \
        class_register("nobox"_sym, class_new(name, (method)make_nothing, nullptr, sizeof(object), \
                                              nullptr, ATYPE_CANT, 0));                            \
    }
X(boxlayer_initclass, "boxlayer")
X(coloreditor_initclass, "coloreditor")
X(jpatcherholder_initclass, "jpatcherholder")
X(qd_initclass, "qd")

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
