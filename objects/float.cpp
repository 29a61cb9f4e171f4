// float: keeps a number with a fraction.
#include "kernel/object/classic.h"
#include "objects/constructors.h"
#include "objects/keepvalues.h"
#include "objects/object_class.h"

// Holds one double and sends it out as a float. Numbers arriving at the left pass through
// float_float, which stores and then outputs, while float_set stores silently and float_bang
// repeats what is stored. float_send delivers the value straight to a named receiver, bypassing
// the outlet.
struct float_object {
    object ob;
    outlet* out;
    double value;
};

static messlist* s_float_class;

static void float_bang(float_object* x) {
    outlet_float(x->out, x->value);
}

// Stores before sending, so a bang that comes back through a patch loop already finds the new
// value.
static void float_float(float_object* x, double value) {
    x->value = value;
    outlet_float(x->out, value);
}

static void float_int(float_object* x, long n) {
    float_float(x, (double)n);
}

static void float_set(float_object* x, double value) {
    x->value = value;
}

// The value to send is argv[1]; without a number there, the stored one goes out. An unresolved
// receiver returns early and leaves the stored value alone.
static void float_send(float_object* x, symbol*, long argc, atom* argv) {
    void* receiver = named_receiver(x, argc, argv);
    if (!receiver)
        return;
    if (argc > 1 && argv[1].type == ATYPE_LONG)
        x->value = (float)argv[1].value.as_long;
    else if (argc > 1 && argv[1].type == ATYPE_FLOAT)
        x->value = argv[1].value.as_float;
    atom value = float_value(x->value);
    typedmess(receiver, ps_float, 1, &value);
}

static void float_assist(float_object*, void*, long kind, long index, char* text) {
    write_answer(text, kind == ASSIST_OUTLET ? " Value"
                       : index               ? " Set Value Without Output"
                                             : " bang Outputs Value, int Sets and Outputs Value");
}

static void float_setup() {
    c_new(ps_float, nullptr, sizeof(float_object), 0, 0);
    c_addmess((method)float_bang, ps_bang, 0);
    c_addmess((method)float_int, ps_int, ATYPE_LONG, 0);
    c_addmess((method)float_float, ps_float, ATYPE_FLOAT, 0);
    c_addmess((method)float_set, ps_in1, ATYPE_FLOAT, 0);
    c_addmess((method)float_set, ps_set, ATYPE_FLOAT, 0);
    c_addmess((method)float_send, "send"_sym, ATYPE_GIMME, 0);
    c_addmess((method)float_assist, ps_assist, ATYPE_CANT, 0);
    c_addmess((method)stdinletinfo, "inletinfo"_sym, ATYPE_CANT, 0);
    // Restoring writes the field directly, so nothing is output.
    class_keepvalues<float_object>(
        nullptr, [](auto* x) { return std::vector{float_value(x->value)}; },
        [](auto* x, const atom* value) { x->value = float_of(*value); });
}

void* real_new(double value) {
    auto* x = (float_object*)box_obj_new(&s_float_class, float_setup);
    if (!x)
        return nullptr;
    x->value = value;
    // Floats in the right inlet arrive as in1, which float_setup ties to float_set.
    inlet4(x, x, "float", "in1");
    x->out = floatout(x);
    return x;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
