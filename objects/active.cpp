// Told by the views whether the patcher's window is the active one.
#include "objects/object_class.h"

struct active {
    object ob;
    outlet* out;
};

static zubclass* s_active_class;

static void* active_new() {
    auto* x = (active*)object_alloc(s_active_class);
    if (x)
        x->out = intout(x);
    return x;
}

static void active_int(active* x, long n) {
    outlet_int(x->out, n != 0);
}

static void active_assist(active*, void*, long, long, char* text) {
    write_answer(text, " 1 When Window Active, O When Window Inactive");
}

extern "C" void active_initclass() {
    zubclass* c = class_new("active", (method)active_new, nullptr, sizeof(active), nullptr, 0);
    class_addmethod(c, (method)active_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)active_assist, "assist", ATYPE_CANT, 0);
    s_active_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
