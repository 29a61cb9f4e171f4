// abs: a number without its sign.
#include "objects/object_class.h"
#include "zub/attr.h"

#include <cmath>

// Sends on the absolute value of the numbers it receives. The type of the first argument, looked
// at once on creation, fixes whether the outlet sends floats or ints, and both number methods go
// by that flag. A float that reaches an object for ints is turned into a long first and then takes
// the same path as an int.
struct absval {
    object ob;
    int8_t floats;
    outlet* out;
};

static zubclass* s_absval_class;

static void* absval_new(symbol*, long argc, atom* argv) {
    auto* x = (absval*)object_alloc(s_absval_class);
    if (!x)
        return nullptr;
    x->floats = argc && argv[0].type == ATYPE_FLOAT;
    x->out = x->floats ? floatout(x) : intout(x);
    attr_args_process(x, (short)argc, argv);
    return x;
}

static void absval_int(absval* x, long n) {
    // Negating as an unsigned number wraps round, where negating the smallest signed long would be
    // undefined. For -5 the result is 5.
    const long result = n < 0 ? (long)-(unsigned long)n : n; // the smallest number stays itself
    if (x->floats)
        outlet_float(x->out, (float)result);
    else
        outlet_int(x->out, result);
}

static void absval_float(absval* x, double value) {
    if (x->floats)
        outlet_float(x->out, std::fabs(value));
    else
        absval_int(x, float_to_long(value));
}

static void absval_assist(absval*, void*, long kind, long, char* text) {
    write_answer(text,
                 kind == ASSIST_OUTLET ? " Absolute Value of Input" : " Input for Absolute Value");
}

extern "C" void absval_initclass() {
    zubclass* c =
        class_new("abs", (method)absval_new, nullptr, sizeof(absval), nullptr, ATYPE_GIMME, 0);
    class_addmethod(c, (method)absval_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)absval_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)absval_assist, "assist", ATYPE_CANT, 0);
    s_absval_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
