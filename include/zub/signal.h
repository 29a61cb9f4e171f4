// Objects that compute sound. What sounds is a state of yours, never the object: the audio thread
// may still run it, fading out, when its box is long gone.
//
//     typedef struct half {
//         object ob;
//         signalnode* signal;
//     } half;
//
//     static void half_perform(void* state, const signal_block* b) {
//         for (long i = 0; i < b->frames; ++i)
//             b->out[0][i] = b->in[0][i] / 2;
//     }
//
//     static void* half_new(symbol* name, long argc, atom* argv) {
//         half* x = object_alloc(half_class);
//         if (x) {
//             x->signal = signal_new(x, 1, 1); // makes the ports, too
//             signal_run(x->signal, half_perform, NULL, NULL);
//         }
//         return x;
//     }
//
//     static void half_free(half* x) {
//         signal_free(x->signal);
//     }
//
// Main thread, but for `perform`, which runs on the audio thread: it may not allocate, wait for a
// lock, read a file or send a message. Messages to the object change atomics in the state, which
// the next block reads. Without an audio engine all of this does nothing.
#pragma once

#include "zub/base.h"
#include "zub/symbol.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct signalnode signalnode;

enum { SIGNAL_FRAMES = 256 }; // of the longest block

typedef struct signal_block {
    double** in;        // never null: silence where there is no cord. Only to be read
    double** out;       // to be filled whole
    long frames;        // from 1 to SIGNAL_FRAMES
    uint64_t connected; // bit n: inlet n has a cord
    double rate;        // frames a second
} signal_block;

typedef void (*signal_perform)(void* state, const signal_block* block);
typedef void (*signal_end)(void* state);

// What the engine binds to "##signal##".
typedef struct signal_functions {
    void (*addsignal)(zubclass* c);
    signalnode* (*make)(void* x, long ins, long outs);
    void (*run)(signalnode* s, signal_perform perform, void* state, signal_end end);
    void (*drop)(signalnode* s);
} signal_functions;

static inline const signal_functions* signal_engine(void) {
    return (const signal_functions*)gensym("##signal##")->thing;
}

// Before class_register. Outlets of the type "signal" connect to the class from now on. When the
// class answers "dsp64" (object, long rate), it gets that before its first block and whenever the
// rate changes: who depends on the rate makes a new state there.
static inline void class_addsignal(zubclass* c) {
    if (signal_engine())
        signal_engine()->addsignal(c);
}

// In the constructor, after the ports further right. Makes `ins` signal inlets, of which the
// leftmost is the object itself, and `outs` signal outlets. proxy_getinlet tells to which inlet a
// number came.
static inline signalnode* signal_new(void* x, long ins, long outs) {
    return signal_engine() ? signal_engine()->make(x, ins, outs) : NULL;
}

// From now on this state sounds, instead of the one before: one fades into the other. `end`, which
// may be null, is called on the main thread once the state sounds no more.
static inline void signal_run(signalnode* s, signal_perform perform, void* state, signal_end end) {
    if (s)
        signal_engine()->run(s, perform, state, end);
    else if (end)
        end(state);
}

// First in the free function.
static inline void signal_free(signalnode* s) {
    if (s)
        signal_engine()->drop(s);
}

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
