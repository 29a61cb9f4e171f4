// snapshot~: sends the present value of a signal as a number: at a bang, and every so many
// milliseconds (the argument) while the signal runs.
#include "classes.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/signal.h"
#include "zub/symbol.h"

#include <algorithm>
#include <atomic>

namespace {

// Written by the signal in perform and read by the box, atomically, so neither waits for a lock.
// The deleter given to signal_run frees it, not snapshot_free.
struct observed {
    std::atomic<double> value{0};
    std::atomic<bool> runs{false}; // since it was last looked at
};

struct snapshot {
    object ob;
    signalnode* signal;
    observed* state;
    outlet* out;
    struct clock* clock;
    double interval;          // ms; 0: only when asked
    std::atomic<double> next; // when it sends by itself
};

zubclass* s_class;

// Only the last sample of a block is kept, so a bang sends the value at the end of the latest
// block.
void perform(void* state, const signal_block* b) {
    auto& x = *(observed*)state;
    x.value.store(b->in[0][b->frames - 1], std::memory_order_relaxed);
    x.runs.store(true, std::memory_order_relaxed);
}

void snapshot_bang(snapshot* x) {
    outlet_float(x->out, x->state->value);
}

// Keeps the due time twice: the clock gets the delay, next the absolute time, from which a box
// made anew can work out what remains.
void send_after(snapshot* x, double delay) {
    x->next = clock_returntime() + delay;
    clock_fdelay(x->clock, delay);
}

// Sets the clock again first, so it goes on while the signal rests. Reading the flag also clears
// it: with no block since the last tick nothing is sent, though a bang still sends the old value.
void snapshot_tick(snapshot* x) {
    send_after(x, x->interval);
    if (x->state->runs.exchange(false))
        snapshot_bang(x);
}

// An edit makes it anew elsewhere: it goes on with its value, and in time.
void snapshot_appendprogress(snapshot* x, _dictionary* d) {
    dictionary_appendfloat(d, gensym("value"), x->state->value);
    dictionary_appendfloat(d, gensym("next"), x->next);
}

void snapshot_takeprogress(snapshot* x, _dictionary* d) {
    double value = 0;
    if (!dictionary_getfloat(d, gensym("value"), &value))
        x->state->value = value;
    // The dictionary returns 0 for an entry it finds. With an interval of 500 and a saved time of
    // 1500, it waits 300 ms at 1200, not at all at 1600, and at most 500.
    if (x->interval > 0 && !dictionary_getfloat(d, gensym("next"), &value))
        send_after(x, std::clamp(value - clock_returntime(), 0.0, x->interval));
}

void snapshot_assist(snapshot*, void*, long kind, long, char* text) {
    give_assistance(text, kind == ASSIST_OUTLET ? "Value (float)"
                                                : "Signal, Bang Sends Its Present Value");
}

void* snapshot_new(symbol*, long argc, atom* argv) {
    auto* const x = (snapshot*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->out = floatout(x);
    x->signal = signal_new(x, 1, 0);
    x->state = new observed;
    signal_run(x->signal, perform, x->state, [](void* state) { delete (observed*)state; });
    x->clock = clock_new(x, (method)snapshot_tick);
    x->interval = argument(argc, argv, 0, 0);
    // An argument of 0.2 counts as 1 ms. At 0 or below the clock stays unset, and only a bang
    // sends.
    if (x->interval > 0) {
        x->interval = std::max(x->interval, 1.0);
        send_after(x, x->interval);
    }
    attr_args_process(x, (short)argc, argv);
    return x;
}

// The clock goes first, as its tick reads the state that belongs to the signal.
void snapshot_free(snapshot* x) {
    freeobject(x->clock);
    signal_free(x->signal);
}

} // namespace

void snapshot_initclass() {
    zubclass* const c = class_new("snapshot~", (method)snapshot_new, (method)snapshot_free,
                                  sizeof(snapshot), nullptr, ATYPE_GIMME, 0);
    class_addmethod(c, (method)snapshot_bang, "bang", 0);
    class_addmethod(c, (method)snapshot_appendprogress, "appendprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)snapshot_takeprogress, "takeprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)snapshot_assist, "assist", ATYPE_CANT, 0);
    class_addsignal(c);
    class_register(gensym("box"), c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
