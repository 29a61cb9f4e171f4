// A plug-in that was linked with the framework: nothing in it is left open.
#include "zub.h"

typedef struct linked {
    object ob;
    outlet* out;
} linked;

static zubclass* linked_class;

static void linked_int(linked* x, long value) {
    atom both[2];
    atom_setlong(both, value);
    atom_setfloat(both + 1, value / 2.0);
    outlet_anything(x->out, gensym("half"), 2, both);
    object_post(x, "%ld halves: %g", value, value / 2.0);
}

static void* linked_new(symbol* name, long argc, atom* argv) {
    linked* x = object_alloc(linked_class);
    if (x)
        x->out = outlet_new(x, NULL);
    return x;
}

void ext_main(void* bundle) {
    linked_class =
        class_new("linked", (method)linked_new, NULL, sizeof(linked), NULL, ATYPE_GIMME, 0);
    class_addmethod(linked_class, (method)linked_int, "int", ATYPE_LONG, 0);
    class_register(gensym("box"), linked_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
