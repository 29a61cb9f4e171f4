#include "tests/patcher/support/lampbox.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/object/symbol_literal.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jgraphics.h"
#include "zub/object.h"

#include <cstddef>

namespace {
struct lamp {
    _jbox box;
    double light[4];
    long steps;
    symbol* shape;
};
} // namespace

static zubclass* s_lamp_class;

static void* lamp_new(symbol*, long count, atom* atoms) {
    auto* const x = (lamp*)object_alloc(s_lamp_class);
    if (!x)
        return nullptr;
    if (jbox_new((_jbox*)x, boxflag_drawfirstin, count, atoms)) {
        object_free(x);
        return nullptr;
    }
    attr_dictionary_process(x, object_dictionaryarg(count, atoms));
    jbox_ready((_jbox*)x);
    return x;
}

// What stands behind the name, in scripts and old files.
static long take_place(_dictionary* d, symbol*, long count, atom* atoms) {
    if (count >= 4)
        dictionary_appendatoms(d, "patching_rect"_sym, 4, atoms);
    return 0;
}

void make_lampclass() {
    if (s_lamp_class)
        return;
    zubclass* const c = class_new("lamp", (method)lamp_new, (method)jbox_free, sizeof(lamp),
                                  nullptr, ATYPE_GIMME, 0);
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, 0);
    class_addrow(c, {.name = "light",
                     .type = "float64",
                     .offset = offsetof(lamp, light),
                     .set = jgraphics_attr_setrgba,
                     .size = 4,
                     .label = "Light",
                     .style = "rgba",
                     .marks = "save",
                     .defaultname = "1. 1. 0. 1."});
    class_addrow(c, {.name = "steps",
                     .type = "long",
                     .offset = offsetof(lamp, steps),
                     .marks = "save",
                     .standard = "3"});
    class_addrow(c, {.name = "shape",
                     .type = "symbol",
                     .offset = offsetof(lamp, shape),
                     .marks = "save",
                     .standard = "round"});
    class_addmethod(c, (method)take_place, "stdargs", ATYPE_CANT, 0);
    class_register("box"_sym, c);
    s_lamp_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
