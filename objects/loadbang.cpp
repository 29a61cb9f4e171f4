// The "loadbang" box.
#include "objects/object_class.h"
#include "zub/keys.h"
#include "zub/loader.h"

// Sends a bang when the patcher has loaded, and again for a bang message or a double-click. Only
// the load goes through loadbang_loadbang, which looks at the keys; the other two reach
// loadbang_bang directly.
struct loadbang {
    object ob;
    outlet* out;
};

static zubclass* s_loadbang_class;
// Nonzero switches the key test off, so that loading bangs even with both keys held.
char g_zub_nolbdisable;

static void* loadbang_new() {
    auto* x = (loadbang*)object_alloc(s_loadbang_class);
    if (x)
        x->out = bangout(x);
    return x;
}

static void loadbang_bang(loadbang* x) {
    outlet_bang(x->out);
}

// Command and Shift, held while a patcher opens, keep it quiet.
static void loadbang_loadbang(loadbang* x) {
    // Both keys are needed: with Shift alone, !CmdKeyDown() is true and the bang goes out.
    if (g_zub_nolbdisable || !CmdKeyDown() || !ShiftKeyDown())
        loadbang_bang(x);
}

static void loadbang_assist(loadbang*, void*, long, long, char* text) {
    write_answer(text, " Outputs bang When Patcher Window is Loaded");
}

extern "C" void loadbang_initclass() {
    zubclass* c =
        class_new("loadbang", (method)loadbang_new, nullptr, sizeof(loadbang), nullptr, 0);
    class_addmethod(c, (method)loadbang_loadbang, "loadbang", 0);
    class_addmethod(c, (method)loadbang_bang, "bang", 0);
    class_addmethod(c, (method)loadbang_bang, "dblclick", ATYPE_CANT, 0);
    class_addmethod(c, (method)loadbang_assist, "assist", ATYPE_CANT, 0);
    name_method(c, "dblclick", "Retrigger");
    s_loadbang_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
