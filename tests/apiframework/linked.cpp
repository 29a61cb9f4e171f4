// The same in C++, with a message that its macro completes.
#include "zub.h"

struct linkedcpp {
    object ob;
    outlet* out;
};

static zubclass* linked_class;

static void linked_int(linkedcpp* x, long value) {
    // The value takes the way through the class's own methods instead of a direct call: "int" with
    // 5 sends "tell" with 5, and linked_tell then posts "told 5" and puts 5 out.
    object_method(x, gensym("tell"), value);
}

static void linked_tell(linkedcpp* x, long value) {
    object_post(x, "told %ld", value);
    outlet_int(x->out, value);
}

static void* linked_new(symbol*, long, atom*) {
    auto* const x = (linkedcpp*)object_alloc(linked_class);
    // A failed allocation is handed back as null, without an outlet.
    if (x)
        x->out = outlet_new(x, nullptr);
    return x;
}

extern "C" void ext_main(void*) {
    linked_class = class_new("linkedcpp", (method)linked_new, nullptr, sizeof(linkedcpp), nullptr,
                             ATYPE_GIMME, 0);
    class_addmethod(linked_class, (method)linked_int, "int", ATYPE_LONG, 0);
    class_addmethod(linked_class, (method)linked_tell, "tell", ATYPE_CANT, 0);
    class_register(gensym("box"), linked_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
