// change: passes a number on only when it differs from the last.
#include "objects/keepvalues.h"
#include "objects/object_class.h"
#include "zub/attr.h"

#include <cmath>

// Compares each incoming number with the stored one and stays silent when they are equal.
// Otherwise receive stores the new number, reports a move to or from zero, and then sends either
// the number itself or, in the rising and falling modes, just the direction. Every new value goes
// through store, which keeps the nonzero flag in step with it. The enumerators' numbers are saved
// with the object, so their order must stay: 0, 1 and 2 for plain, falling and rising.
enum class change_mode : int8_t { plain, falling, rising };

struct change {
    object ob;
    change_mode mode;
    int8_t nonzero; // the stored value
    int8_t floats;
    atom stored;
    outlet* to_zero;
    outlet* from_zero;
    outlet* out;
};

static zubclass* s_change_class;

// Any symbol but "+" and "-" returns to plain.
static change_mode mode_of(symbol* name) {
    return name == "+"_sym   ? change_mode::rising
           : name == "-"_sym ? change_mode::falling
                             : change_mode::plain;
}

// What is no number equals everything: once stored, nothing would ever change again.
static void store(change* x, const atom& value) {
    if (std::isnan(float_of(value)))
        return;
    x->stored = value;
    x->nonzero = float_of(value) != 0;
}

static void* change_new(symbol*, long argc, atom* argv) {
    auto* x = (change*)object_alloc(s_change_class);
    if (!x)
        return nullptr;
    // Starting from 0 means that a first 0 is no change and sends nothing.
    store(x, long_value(0));
    if (argc && is_number(*argv)) {
        store(x, *argv);
        // Only a float as first argument keeps fractions; otherwise change_float turns what it
        // gets into a whole number before comparing.
        x->floats = argv->type == ATYPE_FLOAT;
        ++argv;
        --argc;
    }
    if (argc && argv->type == ATYPE_SYM)
        x->mode = mode_of(argv->value.as_sym);
    // Made from right to left, so the outlet for the number, made last, is the leftmost.
    x->to_zero = intout(x);
    x->from_zero = intout(x);
    x->out = outlet_new(x, nullptr);
    attr_args_process(x, (short)argc, argv);
    return x;
}

// -1, 0 or 1.
static int compare(const atom& a, const atom& b) {
    // Whole numbers are compared as they are, since floating point would take 9007199254740992 and
    // 9007199254740993 for equal. Comparing instead of subtracting avoids overflow.
    if (a.type == ATYPE_LONG && b.type == ATYPE_LONG)
        return (a.value.as_long > b.value.as_long) - (a.value.as_long < b.value.as_long);
    return (float_of(a) > float_of(b)) - (float_of(a) < float_of(b));
}

static void receive(change* x, atom value) {
    const int direction = compare(value, x->stored);
    if (!direction)
        return;
    // Read before store overwrites it. Storing comes before any output, so a number fed back from
    // an outlet is compared with the new value.
    const bool before = x->nonzero;
    store(x, value);
    const bool now = x->nonzero;
    Sender x_lives(x);
    if (before && !now)
        outlet_int(x->to_zero, 1);
    else if (!before && now)
        outlet_int(x->from_zero, 1);
    if (!x_lives)
        return;
    // In rising mode with 3 stored, 5 sends 1, while 2 sends nothing yet is stored, so a following
    // 3 sends 1 again.
    if (x->mode == change_mode::plain)
        outlet_atoms(x->out, 1, &value);
    else if (direction == (x->mode == change_mode::rising ? 1 : -1))
        outlet_int(x->out, direction);
}

static void change_int(change* x, long n) {
    receive(x, long_value(n));
}

static void change_float(change* x, double value) {
    // Dropped before the conversion, as no whole number stands for it.
    if (!std::isnan(value))
        receive(x, x->floats ? float_value(value) : long_value(float_to_long(value)));
}

static void change_set(change* x, symbol*, long argc, atom* argv) {
    // Changes what later numbers are compared with and sends nothing, even when zero is crossed.
    if (argc && is_number(*argv))
        store(x, *argv);
}

static void change_setmode(change* x, symbol* name) {
    x->mode = mode_of(name);
}

static void change_assist(change*, void*, long kind, long index, char* text) {
    write_answer(text, kind == ASSIST_INLET ? " Repeated to Output if Number Changes"
                       : index == 0         ? " Number if it Changes"
                       : index == 1         ? " 1 for Logical Transition from 0 to Non-Zero"
                                            : " 1 for Logical Transition from Non-Zero to 0");
}

extern "C" void change_initclass() {
    zubclass* c =
        class_new("change", (method)change_new, nullptr, sizeof(change), nullptr, ATYPE_GIMME, 0);
    class_addmethod(c, (method)change_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)change_set, "set", ATYPE_GIMME, 0);
    class_addmethod(c, (method)change_setmode, "mode", ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)change_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)change_assist, "assist", ATYPE_CANT, 0);
    class_keepvalues<change>(
        c,
        [](auto* x) {
            return std::vector{x->stored, long_value((long)x->mode)};
        },
        [](auto* x, const atom* values) {
            // Goes through store so that the nonzero flag, which isn't saved, fits the restored
            // number.
            store(x, values[0]);
            x->mode = (change_mode)long_of(values[1]);
        });
    s_change_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
