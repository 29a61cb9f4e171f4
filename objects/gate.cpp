// gate: sends what comes in out of the outlet that was chosen.
#include "objects/keepvalues.h"
#include "objects/object_class.h"
#include "zub/sysmem.h"

#include <algorithm>

// Passes messages from the right inlet to one chosen outlet by changing where that inlet points,
// so no method here handles the messages themselves. gate_int sets the open number and the inlet's
// target together; creation, floats and restored values go through it to keep the two in step.
struct gate {
    object ob;
    // The gate owns this array and frees it in gate_free.
    outlet** outlets; // from the left
    inlet* in;
    long count;
    long open; // from 1; 0 while it is closed
};

static zubclass* s_gate_class;

static void gate_int(gate* x, long n) {
    // With 4 outlets, 7 becomes 4, -3 becomes 1, and 0 stays 0, which closes the gate.
    x->open = n < 0 ? 1 : std::min(n, x->count);
    inlet_to(x->in, x->open ? x->outlets[x->open - 1] : nullptr);
}

// Also runs when gate_new could not get the array, with outlets still null.
static void gate_free(gate* x) {
    sysmem_freeptr(x->outlets);
}

static void* gate_new(long count, long open) {
    auto* x = (gate*)object_alloc(s_gate_class);
    if (!x)
        return nullptr;
    x->count = std::clamp(count, 1L, 100L);
    x->outlets = (outlet**)sysmem_newptr(x->count * sizeof(outlet*));
    if (!x->outlets) {
        freeobject(x);
        return nullptr;
    }
    // New outlets are added at the left, so counting down makes outlets[0] the leftmost.
    for (long i = x->count; i-- > 0;)
        x->outlets[i] = outlet_new(x, nullptr);
    x->in = inlet4(x, nullptr, nullptr, nullptr);
    // A negative start is raised to 0 and so begins closed, though gate_int alone would open
    // outlet 1. The call needs both the outlets and the inlet in place.
    gate_int(x, std::max(open, 0L));
    return x;
}

static void gate_float(gate* x, double value) {
    gate_int(x, float_to_long(value));
}

static void gate_bang(gate* x) {
    outlet_int(x->outlets[0], x->open);
}

static void gate_assist(gate* x, void*, long kind, long index, char* text) {
    if (kind == ASSIST_OUTLET)
        write_answer(text, "Gate Output %ld (Currently %s)", index + 1,
                     index + 1 == x->open ? "Open" : "Closed");
    else
        write_answer(text, index ? " Incoming Gated Messages"
                                 : " 0 Closes gate, Non-zero Opens Gate Outlet");
}

static void gate_inletinfo(gate*, void*, long index, char* cold) {
    if (index == 0)
        *cold = 1;
}

extern "C" void gate_initclass() {
    zubclass* c = class_new("gate", (method)gate_new, (method)gate_free, sizeof(gate), nullptr,
                            ATYPE_DEFLONG, ATYPE_DEFLONG, 0);
    class_addmethod(c, (method)gate_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)gate_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)gate_bang, "bang", 0);
    class_addmethod(c, (method)gate_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)gate_inletinfo, "inletinfo", ATYPE_CANT, 0);
    // A restored number is limited again: 5 in a gate with 3 outlets opens the third.
    class_keepvalues<gate>(
        c, [](auto* x) { return std::vector{long_value(x->open)}; },
        [](auto* x, const atom* open) { gate_int(x, long_of(*open)); });
    s_gate_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
