// bangbang: one message makes several bangs, from right to left.
#include "objects/object_class.h"

#include <algorithm>

// Answers whatever message it gets with one bang from each outlet, starting at the right. The
// outlets are stored in the order they are made, which is also the order in which bangbang_bang
// walks them.
constexpr long bangbang_capacity = 40;

struct bangbang {
    object ob;
    long count;
    outlet* outlets[bangbang_capacity]; // from the right
};

static zubclass* s_bangbang_class;

static void* bangbang_new(long count) {
    auto* x = (bangbang*)object_alloc(s_bangbang_class);
    if (!x)
        return nullptr;
    // No count, 0 or a negative one gives 2 outlets; 50 gives 40, the room in the array.
    x->count = count > 0 ? std::min(count, bangbang_capacity) : 2;
    for (long i = 0; i < x->count; ++i)
        x->outlets[i] = bangout(x);
    return x;
}

static void bangbang_bang(bangbang* x) {
    Sender x_lives(x);
    // The life test stands before x->count because the last bang may have freed x.
    for (long i = 0; x_lives && i < x->count; ++i)
        outlet_bang(x->outlets[i]);
}

static void bangbang_assist(bangbang* x, void*, long kind, long index, char* text) {
    // Here index counts from the left, opposite to the array: of 3 outlets, index 2 bangs first. A
    // single outlet is described as the first.
    write_answer(text, kind == ASSIST_INLET    ? "Any Message, Repeated as One or More bangs"
                       : index == x->count - 1 ? "First bang Output"
                       : index == 0            ? "Last bang Output"
                                               : "bang Output After Right Outlet");
}

extern "C" void bangbang_initclass() {
    zubclass* c = class_new("bangbang", (method)bangbang_new, nullptr, sizeof(bangbang), nullptr,
                            ATYPE_DEFLONG, 0);
    class_addmethod(c, (method)bangbang_bang, "bang", 0);
    // The same function serves messages with arguments, which it ignores.
    class_addmethod(c, (method)bangbang_bang, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)bangbang_bang, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)bangbang_bang, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)bangbang_assist, "assist", ATYPE_CANT, 0);
    s_bangbang_class = c;
    class_register("box"_sym, c);
    class_alias(c, "b"_sym);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
