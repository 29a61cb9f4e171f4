/*
 * Builds a box class for tests whose objects carry a colour of four doubles, two longs and a
 * symbol behind the common box fields. make_lampclass has to run before a box can be created,
 * since lamp_new allocates from the class pointer that it sets at its end. A box then gets its
 * state from class defaults and its dictionary, later from the messages "glow", "set" and "shaped"
 * or from its menu. tell_preset hands out the same fields, naming "glow" and "shaped" as the
 * messages that bring them back.
 */
#include "tests/patcher/support/lampbox.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jdrag.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/preset.h"
#include "zub/typedmess.h"

#include <cstddef>

namespace {
struct lamp {
    // Has to stay first: a lamp* is cast to _jbox* and passed as an object.
    _jbox box;
    double light[4];
    long steps;
    symbol* shape;
    long mark;
};
} // namespace

static zubclass* s_lamp_class;

static void* lamp_new(symbol*, long count, atom* atoms) {
    auto* const x = (lamp*)object_alloc(s_lamp_class);
    if (!x)
        return nullptr;
    // Nonzero means failure; the half-made object is freed here, and the caller gets null.
    if (jbox_new((_jbox*)x, boxflag_drawfirstin, count, atoms)) {
        object_free(x);
        return nullptr;
    }
    // Saved attributes go in before jbox_ready, so the box is complete when it is declared ready.
    attr_dictionary_process(x, object_dictionaryarg(count, atoms));
    jbox_ready((_jbox*)x);
    return x;
}

// What stands behind the name, in scripts and old files.
static long take_place(_dictionary* d, symbol*, long count, atom* atoms) {
    // Arguments 10 20 80 22 become the rectangle; a fifth is ignored, and fewer than four add
    // nothing.
    if (count >= 4)
        dictionary_appendatoms(d, "patching_rect"_sym, 4, atoms);
    return 0;
}

// In all ways that objects have to tell a preset of themselves.
static void tell_preset(lamp* x) {
    // One letter for each argument: the object, two symbols, two floats. Only red and green are
    // stored, as "glow" takes no more.
    preset_store("ossff", x, object_classname(x), "glow"_sym, x->light[0], x->light[1]);
    preset_set(x, x->steps);
    atom shape;
    atom_setsym(&shape, x->shape);
    if (void* const slot = "_presetobj"_sym->thing)
        object_method(slot, "append"_sym, x, "shaped"_sym, 1L, &shape);
}

// Leaves blue and alpha alone: 1 1 0 1 after "glow 0.5 0.2" is 0.5 0.2 0 1.
static void set_light(lamp* x, double red, double green) {
    x->light[0] = red;
    x->light[1] = green;
}

static void set_steps(lamp* x, long steps) {
    x->steps = steps;
}

static void set_shape(lamp* x, symbol* shape) {
    x->shape = shape;
}

// The menu while it is played.
static void show_menu(lamp* x, long* number, symbol** items) {
    // Called with zero, it fills in the items and writes back their count; called with a choice,
    // it acts on it. Choosing "Off", the third, gives steps 103. The caller provides room for
    // three items.
    if (*number) {
        x->steps = 100 + *number;
        return;
    }
    *number = 3;
    items[0] = "Brighter"_sym;
    items[1] = "---"_sym;
    items[2] = "Off"_sym;
}

// The name of a file becomes its shape.
static long accept(lamp* x, _jdrag* drag, void*) {
    if (!jdrag_matchdragrole(drag, "textfile"_sym, 0))
        return 0;
    // The drop is to arrive as the message "shaped", which set_shape answers.
    jdrag_box_add(drag, x, "shaped"_sym);
    return 1;
}

void make_lampclass() {
    // A repeated call must not register the class again.
    if (s_lamp_class)
        return;
    zubclass* const c = class_new("lampbox", (method)lamp_new, (method)jbox_free, sizeof(lamp),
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
    class_addrow(c, {.name = "mark", // whose default is nothing yet
                     .type = "long",
                     .offset = offsetof(lamp, mark),
                     .marks = "save",
                     .defaultname = ""});
    class_addmethod(c, (method)take_place, "stdargs", ATYPE_CANT, 0);
    class_addmethod(c, (method)show_menu, "locked_contextmenu", ATYPE_CANT, 0);
    class_addmethod(c, (method)accept, "acceptsdrag_unlocked", ATYPE_CANT, 0);
    class_addmethod(c, (method)tell_preset, "preset", 0);
    class_addmethod(c, (method)set_light, "glow", ATYPE_FLOAT, ATYPE_FLOAT, 0);
    class_addmethod(c, (method)set_steps, "set", ATYPE_LONG, 0);
    class_addmethod(c, (method)set_shape, "shaped", ATYPE_SYM, 0);
    class_register("box"_sym, c);
    s_lamp_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
