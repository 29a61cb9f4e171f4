// accum: a number to which others are added, or by which it is multiplied.
#include "objects/keepvalues.h"
#include "objects/object_class.h"

#include <cmath>

// Holds a running number as a double, which can be replaced, added to or multiplied. A number in
// the first inlet replaces it and sends it on, and a bang sends it again, while set and the other
// two inlets change it in silence. The first argument gives the starting value, and its type
// decides whether floats or rounded ints come out.
struct accum {
    object ob;
    outlet* out;
    inlet* adding;
    inlet* multiplying;
    double value;  // also while ints come out
    int8_t floats; // floats come out
};

static zubclass* s_accum_class;

static void* accum_new(symbol*, long argc, atom* argv) {
    // Checked before the object is allocated, so that a refusal leaves nothing to free.
    if (argc && !is_number(argv[0])) {
        object_error(box_being_made(), "accum: bad input arg");
        return nullptr;
    }
    auto* x = (accum*)object_alloc(s_accum_class);
    if (!x)
        return nullptr;
    x->floats = argc && argv[0].type == ATYPE_FLOAT;
    x->value = argc ? float_of(argv[0]) : 0;
    x->multiplying = inlet4(x, x, "float", "in2");
    // The adding inlet passes its number on under a name that depends on the type, so an object
    // for ints adds whole numbers through in1 and one for floats adds fractions through ft1.
    x->adding = x->floats ? inlet4(x, x, "float", "ft1") : inlet4(x, x, "int", "in1");
    x->out = x->floats ? floatout(x) : intout(x);
    return x;
}

// Rounding happens on the way out and leaves the stored value alone: 1 multiplied by 2.5 comes out
// as 3, but doubled after that it gives 5, not 6.
static void accum_bang(accum* x) {
    if (x->floats)
        outlet_float(x->out, x->value);
    else
        outlet_int(x->out, float_to_long(std::round(x->value)));
}

static void accum_float(accum* x, double value) {
    x->value = value;
    accum_bang(x);
}

static void accum_int(accum* x, long n) {
    accum_float(x, (double)n);
}

// An object for ints takes the argument as a long, so the value starts without a fraction again.
// Without an argument the old value stays.
static void accum_set(accum* x, symbol*, long argc, atom* argv) {
    if (argc)
        x->value = x->floats ? float_of(argv[0]) : (double)long_of(argv[0]);
}

static void accum_in1(accum* x, long n) {
    x->value += (double)n;
}

static void accum_ft1(accum* x, double value) {
    x->value += value;
}

static void accum_in2(accum* x, double value) {
    x->value *= value;
}

static void accum_assist(accum*, void*, long kind, long index, char* text) {
    write_answer(text, kind == ASSIST_OUTLET ? " Accumulator Output"
                       : index == 0          ? " int Sets and Outputs Value, bang Outputs Value"
                       : index == 1          ? " Add Input to Current Value"
                                             : " Multiplies Current Value by Input");
}

extern "C" void accum_initclass() {
    zubclass* c =
        class_new("accum", (method)accum_new, nullptr, sizeof(accum), nullptr, ATYPE_GIMME, 0);
    class_addmethod(c, (method)accum_bang, "bang", 0);
    class_addmethod(c, (method)accum_set, "set", ATYPE_GIMME, 0);
    class_addmethod(c, (method)accum_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)accum_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)accum_in1, "in1", ATYPE_LONG, 0);
    class_addmethod(c, (method)accum_ft1, "ft1", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)accum_in2, "in2", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)accum_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)stdinletinfo, "inletinfo", ATYPE_CANT, 0);
    class_keepvalues<accum>(
        c, [](auto* x) { return std::vector{float_value(x->value)}; },
        [](auto* x, const atom* value) { x->value = float_of(*value); });
    s_accum_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
