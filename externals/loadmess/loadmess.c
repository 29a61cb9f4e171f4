// loadmess: sends its arguments when the patcher has been loaded, and again at a bang or a double
// click.
#include "zub.h"

typedef struct loadmess {
    object ob;
    outlet* out;
    atombuf* message;
} loadmess;

static zubclass* loadmess_class;

// From a copy: a receiver may free the object.
static void loadmess_bang(loadmess* x) {
    atombuf* message = atombuf_new(x->message->count, x->message->atoms);
    if (!message)
        return;
    if (message->count)
        outlet_atoms(x->out, (short)message->count, message->atoms);
    else
        outlet_bang(x->out);
    atombuf_free(message);
}

// Command and Shift, held while a patcher opens, keep it quiet.
static void loadmess_loadbang(loadmess* x) {
    if (g_zub_nolbdisable || !CmdKeyDown() || !ShiftKeyDown())
        loadmess_bang(x);
}

static void loadmess_assist(loadmess* x, void* box, long kind, long index, char* text) {
    strncpy_zero(text, kind == ASSIST_INLET ? "Bang Sends the Message" : "Message When Loaded",
                 512);
}

static void loadmess_free(loadmess* x) {
    if (x->message)
        atombuf_free(x->message);
}

static void* loadmess_new(symbol* selector, long argc, atom* argv) {
    loadmess* x = object_alloc(loadmess_class);
    if (!x)
        return NULL;
    x->out = outlet_new(x, NULL);
    x->message = atombuf_new(argc, argv);
    if (!x->message) {
        object_free(x);
        return NULL;
    }
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = class_new("loadmess", (method)loadmess_new, (method)loadmess_free,
                            sizeof(loadmess), NULL, ATYPE_GIMME, 0);
    class_addmethod(c, (method)loadmess_loadbang, "loadbang", 0);
    class_addmethod(c, (method)loadmess_bang, "bang", 0);
    class_addmethod(c, (method)loadmess_bang, "dblclick", ATYPE_CANT, 0);
    class_addmethod(c, (method)loadmess_assist, "assist", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    loadmess_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
