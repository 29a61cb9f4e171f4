// cycle~: a sine. The argument is its frequency in Hz, which a number or a signal sets in the left
// inlet; the right one takes a phase from 0 to 1 to begin from.
#include "classes.h"
#include "leftbehind.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/inlet.h"
#include "zub/jbox.h"
#include "zub/object.h"
#include "zub/signal.h"

#include <array>
#include <atomic>
#include <cmath>
#include <numbers>

namespace {

constexpr int bits = 12, size = 1 << bits;

const std::array<double, size + 1>& sine() {
    static const auto table = [] {
        std::array<double, size + 1> made{};
        for (int i = 0; i <= size; ++i)
            made[i] = std::sin(2 * std::numbers::pi * i / size);
        return made;
    }();
    return table;
}

struct oscillator {
    std::atomic<double> frequency{440}, phase{0};
    std::atomic<uint64_t> at{0}; // 2^64 is a whole turn
};

struct cycle {
    object ob;
    signalnode* signal;
    oscillator* state;
};

zubclass* s_class;

uint64_t turns(double value) {
    value -= std::floor(value);
    return value < 1 ? (uint64_t)std::ldexp(value, 64) : 0; // no number: 0
}

double look_up(const double* table, uint64_t at) {
    const uint64_t index = at >> (64 - bits);
    const double part = (double)(uint32_t)(at >> (32 - bits)) * 0x1p-32;
    return table[index] + part * (table[index + 1] - table[index]);
}

void perform(void* state, const signal_block* b) {
    auto& x = *(oscillator*)state;
    const double* const table = sine().data();
    double* const out = b->out[0];
    const long frames = b->frames; // read in the loops, it would be fetched again for each sample
    const uint64_t offset = turns(x.phase.load(std::memory_order_relaxed));
    const uint64_t begin = x.at.load(std::memory_order_relaxed);
    uint64_t at = begin;
    if (!b->connected) {
        const uint64_t step = turns(x.frequency.load(std::memory_order_relaxed) / b->rate);
#pragma GCC unroll 4 // one by one takes half as long again where the loop begins a cache line
        for (long i = 0; i < frames; ++i, at += step)
            out[i] = look_up(table, at + offset);
    } else {
        const double frequency = x.frequency.load(std::memory_order_relaxed);
        for (long i = 0; i < frames; ++i) {
            out[i] = look_up(table, at + (b->connected & 2 ? turns(b->in[1][i]) : offset));
            at += turns((b->connected & 1 ? b->in[0][i] : frequency) / b->rate);
        }
    }
    uint64_t before = begin; // unless it was set meanwhile
    x.at.compare_exchange_strong(before, at, std::memory_order_relaxed);
}

void cycle_float(cycle* x, double value) {
    (proxy_getinlet(x) ? x->state->phase : x->state->frequency) = value;
}

void cycle_int(cycle* x, long value) {
    cycle_float(x, (double)value);
}

// An edit makes it anew elsewhere: it goes on with what it was sent, and with its wave.
void cycle_appendprogress(cycle* x, _dictionary* d) {
    dictionary_appendfloat(d, gensym("frequency"), x->state->frequency);
    dictionary_appendfloat(d, gensym("phase"), x->state->phase);
    dictionary_appendlong(d, gensym("at"), (long)x->state->at.load());
}

void go_on_with(oscillator& x, _dictionary* d) {
    double phase = 0;
    long at = 0;
    if (!dictionary_getfloat(d, gensym("phase"), &phase))
        x.phase = phase;
    if (!dictionary_getlong(d, gensym("at"), &at))
        x.at = (uint64_t)at;
}

void cycle_takeprogress(cycle* x, _dictionary* d) {
    double value = 0;
    if (!dictionary_getfloat(d, gensym("frequency"), &value))
        x->state->frequency = value;
    go_on_with(*x->state, d);
}

void cycle_assist(cycle*, void*, long kind, long index, char* text) {
    give_assistance(text, kind == ASSIST_OUTLET ? "Sine (signal)"
                          : index               ? "Phase, 0 to 1 (signal or float)"
                                                : "Frequency in Hz (signal or float)");
}

void* cycle_new(symbol*, long argc, atom* argv) {
    auto* const x = (cycle*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->signal = signal_new(x, 2, 1);
    x->state = new oscillator;
    x->state->frequency = argument(argc, argv, 0, 440);
    if (_dictionary* const left = progress_left("cycle~")) // of the one whose text was typed over
        go_on_with(*x->state, left);                       // what no text says
    signal_run(x->signal, perform, x->state, [](void* state) { delete (oscillator*)state; });
    attr_args_process(x, (short)argc, argv);
    return x;
}

void cycle_free(cycle* x) {
    signal_free(x->signal);
}

} // namespace

void cycle_initclass() {
    sine();
    zubclass* const c = class_new("cycle~", (method)cycle_new, (method)cycle_free, sizeof(cycle),
                                  nullptr, ATYPE_GIMME, 0);
    class_addmethod(c, (method)cycle_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)cycle_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)cycle_appendprogress, "appendprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)cycle_takeprogress, "takeprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)cycle_assist, "assist", ATYPE_CANT, 0);
    class_addsignal(c);
    class_register(gensym("box"), c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
