// "swap" and "fswap": two names of one class, which differ in the kind of the left value.
#include "kernel/object/classic.h"
#include "objects/constructors.h"
#include "objects/keepvalues.h"
#include "objects/object_class.h"

// Holds two values and sends them crossed: the left one leaves by the right outlet, then the right
// one by the left outlet. A bang or a number in the left inlet causes output, while the right
// inlet only stores. swap_new and fswap_new both build through make and differ just in the left
// atom they pass; the first argument settles the kind of the right one.
struct swap {
    object ob;
    atom left;  // an int in "swap", a float in "fswap"
    atom right; // of the argument's kind. Both stay what they are
    outlet* right_out;
};

static messlist* s_swap_class;

static void swap_bang(swap* x) {
    Sender x_lives(x);
    // Sends a copy, so a message that comes back during the send can change x->left without
    // touching the atom on its way out.
    atom left = x->left;
    outlet_atoms(x->right_out, 1, &left);
    if (!x_lives)
        return;
    // Read after the first send, so if that send led to a new right value, the new one goes out.
    atom right = x->right;
    outlet_atoms(x->ob.outlets, 1, &right);
}

static void swap_int(swap* x, long n) {
    store_value(x->left, long_value(n));
    swap_bang(x);
}

static void swap_float(swap* x, double value) {
    store_value(x->left, float_value(value));
    swap_bang(x);
}

static void swap_in1(swap* x, long n) {
    store_value(x->right, long_value(n));
}

static void swap_ft1(swap* x, double value) {
    store_value(x->right, float_value(value));
}

static void swap_assist(swap*, void*, long kind, long index, char* text) {
    if (kind == ASSIST_INLET)
        write_answer(text, index ? " Sets Value for Left Outlet"
                                 : " Sets Value for Right Outlet, Causes Output");
    else
        write_answer(text, index ? " Value From Left Inlet" : " Value From Right Inlet");
}

static void swap_setup() {
    c_new("swap"_sym, nullptr, sizeof(swap), 0, 0);
    c_addmess((method)swap_bang, ps_bang, 0);
    c_addmess((method)swap_int, ps_int, ATYPE_LONG, 0);
    c_addmess((method)swap_float, ps_float, ATYPE_FLOAT, 0);
    c_addmess((method)swap_in1, ps_in1, ATYPE_LONG, 0);
    c_addmess((method)swap_ft1, ps_ft1, ATYPE_FLOAT, 0);
    c_addmess((method)swap_assist, ps_assist, ATYPE_CANT, 0);
    c_addmess((method)stdinletinfo, "inletinfo"_sym, ATYPE_CANT, 0);
    class_keepvalues<swap>(
        nullptr,
        [](auto* x) {
            // The order here, left and then right, must match the indexes used to restore below.
            return std::vector{x->left, x->right};
        },
        [](auto* x, const atom* values) {
            store_value(x->left, values[0]);
            store_value(x->right, values[1]);
        });
}

static void* make(const atom& left, long argc, const atom* argv) {
    if (argc > 1)
        object_warn(box_being_made(), "swap: too many arguments");
    auto* x = (swap*)box_obj_new(&s_swap_class, swap_setup);
    if (!x)
        return nullptr;
    // An argument of 2.5 makes the right value a float 2.5; 7 makes it an int 7; none makes it an
    // int 0. Testing argc first keeps argv[0] from being read when there is no argument.
    const bool floats = argc > 0 && argv[0].type == ATYPE_FLOAT;
    x->left = left;
    x->right = floats ? argv[0] : long_value(argc > 0 ? long_of(argv[0]) : 0);
    inlet4(x, x, floats ? "float" : "int", floats ? "ft1" : "in1");
    x->right_out = floats ? floatout(x) : intout(x);
    floats ? floatout(x) : intout(x);
    return x;
}

void* swap_new(symbol*, long argc, atom* argv) {
    return make(long_value(0), argc, argv);
}

void* fswap_new(symbol*, long argc, atom* argv) {
    return make(float_value(0), argc, argv);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
