// stripnote: passes notes on when they begin, not when they end.
#include "objects/constructors.h"
#include "objects/keepvalues.h"
#include "objects/object_class.h"

// Keeps the latest velocity from the right inlet and, when a pitch comes in at the left, sends
// both on unless that velocity is 0. The velocity leaves first, by the right outlet, so it has
// arrived downstream before the pitch does. stripnote_initclass must run before stripnote_new,
// which allocates from the class stored there.
struct stripnote {
    object ob; // the first outlet sends the pitch
    long velocity;
    outlet* velocity_out;
};

static zubclass* s_stripnote_class;

void* stripnote_new() {
    auto* x = (stripnote*)object_alloc(s_stripnote_class);
    if (!x)
        return nullptr;
    inlet4(x, x, "int", "in1");
    // Outlets are made from right to left: the one made last is the first outlet, which ob.outlets
    // reaches.
    x->velocity_out = intout(x);
    intout(x);
    return x;
}

static void stripnote_int(stripnote* x, long pitch) {
    // Velocity 64 and then pitch 60 sends 64, then 60; velocity 0 and then pitch 60 sends nothing.
    if (!x->velocity)
        return;
    // Sending runs whatever is connected, and that may free x, so x_lives is asked before
    // ob.outlets is read.
    Sender x_lives(x);
    outlet_int(x->velocity_out, x->velocity);
    if (x_lives)
        outlet_int(x->ob.outlets, pitch);
}

static void stripnote_float(stripnote* x, double pitch) {
    stripnote_int(x, float_to_long(pitch));
}

static void stripnote_in1(stripnote* x, long velocity) {
    x->velocity = velocity;
}

static void stripnote_ft1(stripnote* x, double velocity) {
    x->velocity = float_to_long(velocity);
}

static void stripnote_assist(stripnote*, void*, long kind, long index, char* text) {
    if (kind == ASSIST_INLET)
        write_answer(text, index ? " Velocity (from notein Velocity Outlet)"
                                 : " Pitch (from notein Left Outlet)");
    else
        write_answer(text, index ? " Velocity if Note-on Message" : " Pitch");
}

extern "C" void stripnote_initclass() {
    zubclass* c =
        class_new("stripnote", (method)stripnote_new, nullptr, sizeof(stripnote), nullptr, 0);
    class_addmethod(c, (method)stripnote_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)stripnote_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)stripnote_in1, "in1", ATYPE_LONG, 0);
    class_addmethod(c, (method)stripnote_ft1, "ft1", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)stripnote_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)stdinletinfo, "inletinfo", ATYPE_CANT, 0);
    // The velocity is saved as one atom and put back without sending anything.
    class_keepvalues<stripnote>(
        c, [](auto* x) { return std::vector{long_value(x->velocity)}; },
        [](auto* x, const atom* velocity) { x->velocity = long_of(*velocity); });
    s_stripnote_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
