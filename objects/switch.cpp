// switch: listens to the inlet that was chosen.
#include "objects/keepvalues.h"
#include "objects/object_class.h"
#include "zub/sysmem.h"

#include <algorithm>

// Lets one of several inlets through to a single outlet, or none. The chosen inlet is connected to
// the outlet by inlet_to, so what passes through needs no method here. The creation argument, int,
// float and restored values all end in switch_int, the one place that changes the connection and
// the number of the open inlet together.
struct switch_object {
    object ob;
    inlet** inlets; // from the second one on
    long open;      // from 1; 0 while it is closed
    long count;
    outlet* out;
};

static zubclass* s_switch_class;

static void switch_int(switch_object* x, long n) {
    // Only the distance from 0 counts: -3 opens input 3. Negating as unsigned keeps the smallest
    // long from overflowing.
    const unsigned long distance = n < 0 ? -(unsigned long)n : n;
    // Numbers beyond the last input open the last one: 9 opens 4 when count is 4.
    const long open = std::min(distance, (unsigned long)x->count);
    if (open == x->open)
        return;
    if (x->open)
        inlet_to(x->inlets[x->open - 1], nullptr);
    if (open)
        inlet_to(x->inlets[open - 1], x->out);
    x->open = open;
}

static void switch_free(switch_object* x) {
    sysmem_freeptr(x->inlets);
}

static void* switch_new(long count, long open) {
    auto* x = (switch_object*)object_alloc(s_switch_class);
    if (!x)
        return nullptr;
    x->count = std::clamp(count, 2L, 100L);
    x->inlets = (inlet**)sysmem_newptr(x->count * sizeof(inlet*));
    if (!x->inlets) {
        freeobject(x);
        return nullptr;
    }
    // From the last to the first, as inlets are added from right to left; inlets[0] is input 1.
    for (long i = x->count; i-- > 0;)
        x->inlets[i] = inlet4(x, nullptr, nullptr, nullptr);
    x->out = outlet_new(x, nullptr);
    // Comes last because it needs the inlets and the outlet. A negative argument starts closed,
    // though a negative int message opens an input.
    switch_int(x, std::max(open, 0L));
    return x;
}

static void switch_float(switch_object* x, double value) {
    switch_int(x, float_to_long(value));
}

static void switch_bang(switch_object* x) {
    outlet_int(x->out, x->open);
}

static void switch_assist(switch_object* x, void*, long kind, long index, char* text) {
    if (kind == ASSIST_OUTLET)
        write_answer(text, "Output if Open Input Receives Anything");
    else if (index)
        write_answer(text, "Switch Input %ld (Currently %s)", index,
                     index == x->open ? "Open" : "Closed");
    else
        write_answer(text, "0 Turns switch Off, Non-zero Selects Input");
}

static void switch_inletinfo(switch_object*, void*, long index, char* cold) {
    if (index == 0)
        *cold = 1;
}

extern "C" void switch_initclass() {
    zubclass* c = class_new("switch", (method)switch_new, (method)switch_free,
                            sizeof(switch_object), nullptr, ATYPE_DEFLONG, ATYPE_DEFLONG, 0);
    class_addmethod(c, (method)switch_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)switch_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)switch_bang, "bang", 0);
    class_addmethod(c, (method)switch_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)switch_inletinfo, "inletinfo", ATYPE_CANT, 0);
    class_keepvalues<switch_object>(
        c, [](auto* x) { return std::vector{long_value(x->open)}; },
        [](auto* x, const atom* open) { switch_int(x, long_of(*open)); });
    s_switch_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
