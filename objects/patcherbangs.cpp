// "savebang", "closebang" and "freebang" send a bang when their patcher is saved, closed or freed.
#include "objects/object_class.h"

// Gives three classes one struct and one bang method, and takes their differences from a table.
// The template argument is a row of that table, so each class has its own constructor, assist text
// and class pointer. The patcher's message and a double click end in the same outlet_bang as a
// plain bang.
struct patcherbang {
    object ob;
    outlet* out;
};

struct patcherbang_kind {
    const char* name;
    int event_type; // how the patcher's message is declared
    const char* description;
};

static constexpr patcherbang_kind kinds[] = {
    {"savebang", ATYPE_CANT, " Sends bang When Patcher Is Saved"},
    {"closebang", 0, " Sends bang When Patcher Window Is Closed"},
    {"freebang", ATYPE_CANT, " Sends bang When Patcher Is Freed"},
};

template <int kind> static zubclass* s_class;

template <int kind> static void* patcherbang_new() {
    auto* x = (patcherbang*)object_alloc(s_class<kind>);
    if (x)
        x->out = bangout(x);
    return x;
}

static void patcherbang_bang(patcherbang* x) {
    outlet_bang(x->out);
}

template <int kind> static void patcherbang_assist(patcherbang*, void*, long, long, char* text) {
    write_answer(text, "%s", kinds[kind].description);
}

template <int kind> static void add_class() {
    const char* name = kinds[kind].name;
    zubclass* c =
        class_new(name, (method)patcherbang_new<kind>, nullptr, sizeof(patcherbang), nullptr, 0);
    class_addmethod(c, (method)patcherbang_bang, "bang", 0);
    // The message bears the class's own name, so a savebang answers "savebang". For closebang the
    // type is 0, which already ends the list of argument types.
    class_addmethod(c, (method)patcherbang_bang, name, kinds[kind].event_type, 0);
    class_addmethod(c, (method)patcherbang_bang, "dblclick", ATYPE_CANT, 0);
    class_addmethod(c, (method)patcherbang_assist<kind>, "assist", ATYPE_CANT, 0);
    name_method(c, "dblclick", "Retrigger");
    // patcherbang_new allocates from this pointer, so it must be set before the first object is
    // made.
    s_class<kind> = c;
    class_register("box"_sym, c);
}

extern "C" void savebang_initclass() {
    add_class<0>();
}

extern "C" void closebang_initclass() {
    add_class<1>();
}

extern "C" void freebang_initclass() {
    add_class<2>();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
