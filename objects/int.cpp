// int: keeps a whole number.
#include "objects/keepvalues.h"
#include "objects/object_class.h"

// Holds one whole number that messages set, put out or pass to a named receiver. A bang, an int or
// a float ends in outlet_int with the stored value, while "in1" and "set" only store. int_new
// allocates from s_int_class, so integer_initclass has to run before the first box is made.
struct int_object {
    object ob;
    outlet* out;
    long value;
};

static zubclass* s_int_class;

static void* int_new(long value) {
    auto* x = (int_object*)object_alloc(s_int_class);
    if (!x)
        return nullptr;
    x->value = value;
    // An int at this second inlet arrives as "in1", which integer_initclass binds to int_set: it
    // is stored and nothing goes out.
    inlet4(x, x, "int", "in1");
    x->out = intout(x);
    return x;
}

static void int_bang(int_object* x) {
    outlet_int(x->out, x->value);
}

static void int_int(int_object* x, long n) {
    // Stored before the output, so that a message coming back through the patch already finds the
    // new value.
    x->value = n;
    outlet_int(x->out, n);
}

static void int_float(int_object* x, double value) {
    int_int(x, float_to_long(value));
}

static void int_set(int_object* x, long n) {
    x->value = n;
}

// A long as second atom is stored first: "send foo 5" stores 5 and delivers 5, while "send foo"
// delivers the old value. Without a receiver nothing is stored either.
static void int_send(int_object* x, symbol*, long argc, atom* argv) {
    void* receiver = named_receiver(x, argc, argv);
    if (!receiver)
        return;
    if (argc > 1 && argv[1].type == ATYPE_LONG)
        x->value = argv[1].value.as_long;
    atom value = long_value(x->value);
    typedmess(receiver, ps_int, 1, &value);
}

static void int_assist(int_object*, void*, long kind, long index, char* text) {
    write_answer(text, kind == ASSIST_OUTLET ? " Value"
                       : index               ? " Set Value Without Output"
                                             : " bang Outputs Value, int Sets and Outputs Value");
}

extern "C" void integer_initclass() {
    zubclass* c =
        class_new("int", (method)int_new, nullptr, sizeof(int_object), nullptr, ATYPE_DEFLONG, 0);
    class_addmethod(c, (method)int_bang, "bang", 0);
    class_addmethod(c, (method)int_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)int_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)int_set, "in1", ATYPE_LONG, 0);
    class_addmethod(c, (method)int_set, "set", ATYPE_LONG, 0);
    class_addmethod(c, (method)int_send, "send", ATYPE_GIMME, 0);
    class_addmethod(c, (method)int_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)stdinletinfo, "inletinfo", ATYPE_CANT, 0);
    // The setter writes the field directly, as going through int_int would put out a value while
    // the box is being restored.
    class_keepvalues<int_object>(
        c, [](auto* x) { return std::vector{long_value(x->value)}; },
        [](auto* x, const atom* value) { x->value = long_of(*value); });
    s_int_class = c;
    class_register("box"_sym, c);
    class_alias(c, "i"_sym);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
