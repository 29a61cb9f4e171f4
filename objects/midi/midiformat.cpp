// midiformat: a stream of bytes from numbers.
#include "objects/keepvalues.h"
#include "objects/midi/bend.h"
#include "objects/startupclasses.h"

#include <algorithm>

namespace {

enum { NOTE, POLY, CONTROL, PROGRAM, TOUCH, BEND, CHANNEL, INLETS };

struct midiformatter {
    object ob;
    outlet* bytes;
    outlet* events;
    proxy* inlets[INLETS - 1]; // behind the first
    int8_t channel;            // from 0
    int8_t hires;
};

} // namespace

static zubclass* s_midiformat_class;

// Channels count from 1, so 0 is the last one.
static int8_t channel_before(long n) {
    return (int8_t)(((n & 15) + 15) & 15);
}

static void send_message(midiformatter* x, long kind, long count, long data1, long data2) {
    const long bytes[] = {kind | x->channel, data1 & 127, data2 & 127};
    atom event[] = {long_value(bytes[0]), long_value(bytes[1]), long_value(bytes[2])};
    outlet* const out = x->bytes;
    Sender x_lives(x);
    outlet_anything(x->events, "midievent"_sym, (short)count, event);
    for (long i = 0; i < count && x_lives; ++i)
        outlet_int(out, bytes[i]);
}

static void out2(midiformatter* x, long kind, long data) {
    send_message(x, kind, 2, data, 0);
}

static void out3(midiformatter* x, long kind, long data1, long data2) {
    send_message(x, kind, 3, data1, data2);
}

// --- Pitch bend

static void bend_float(midiformatter* x, double bend) {
    const double up = bend_center - 1;           // there is one step less
    bend = bend > -1 ? std::min(bend, 1.0) : -1; // also for what is no number
    const long steps = (long)(bend * (bend < 0 ? bend_center : up) + bend_center + 0.5);
    out3(x, 0xe0, steps & 127, steps >> 7);
}

static void bend_int(midiformatter* x, long bend) {
    if (x->hires == BEND_COARSE) {
        const long coarse = std::clamp(bend, 0L, 127L);
        out3(x, 0xe0, coarse > 65 ? 2 * coarse - 128 : 0, coarse);
    } else if (x->hires == BEND_FLOAT) {
        bend_float(x, (double)bend);
    } else if (x->hires == BEND_FIXED) {
        const long steps =
            std::clamp(bend, -(long)bend_center, (long)bend_center - 1) + bend_center;
        out3(x, 0xe0, steps & 127, steps >> 7);
    }
}

// --- Inlets

static void midiformat_int(midiformatter* x, long n) {
    switch (proxy_getinlet(x)) {
    case PROGRAM:
        return out2(x, 0xc0, n);
    case TOUCH:
        return out2(x, 0xd0, n);
    case BEND:
        return bend_int(x, n);
    case CHANNEL:
        x->channel = channel_before(n);
    }
}

static void midiformat_float(midiformatter* x, double value) {
    if (proxy_getinlet(x) != BEND)
        return;
    if (x->hires == BEND_FLOAT)
        bend_float(x, value);
    else
        bend_int(x, float_to_long(value));
}

static void midiformat_list(midiformatter* x, symbol*, long argc, atom* argv) {
    if (argc < 2)
        return;
    const long first = long_of(argv[0]), second = long_of(argv[1]);
    switch (proxy_getinlet(x)) {
    case NOTE:
        if (const long release = argc == 3 ? long_of(argv[2]) : 0; second == 0 && release > 0)
            out3(x, 0x80, first, release);
        else
            out3(x, 0x90, first, second);
        break;
    case POLY:
        return out3(x, 0xa0, first, second);
    case CONTROL:
        return out3(x, 0xb0, first, second);
    }
}

static void midiformat_inletinfo(midiformatter*, void*, long index, char* cold) {
    *cold = index == CHANNEL;
}

// --- Life

static void* midiformat_new(symbol*, long argc, atom* argv) {
    auto* const x = (midiformatter*)object_alloc(s_midiformat_class);
    if (!x)
        return nullptr;
    x->events = outlet_new(x, nullptr);
    x->bytes = intout(x);
    for (long inlet = INLETS; --inlet > 0;)
        x->inlets[inlet - 1] = (proxy*)proxy_new(x, inlet, nullptr);
    if (argc > 0 && argv->type == ATYPE_LONG && argv->value.as_long)
        x->channel = channel_before(argv->value.as_long);
    attr_args_process(x, (short)argc, argv);
    return x;
}

static void midiformat_free(midiformatter* x) {
    for (proxy* each : x->inlets)
        if (each)
            freeobject(each);
}

static void midiformat_assist(midiformatter* x, void*, long kind, long index, char* text) {
    static constexpr const char* texts[] = {" Note-on or Note-off (list: Pitch, Velocity)",
                                            " Poly Key Pressure (list: Key, Value)",
                                            " Control Change (list: Controller Number, Value)",
                                            " Program Change",
                                            " After Touch",
                                            nullptr,
                                            " Set MIDI Channel"};
    if (kind == ASSIST_OUTLET)
        write_answer(text, index ? "midievent Message Output" : " MIDI Message Output");
    else if (index >= 0 && index < INLETS)
        write_answer(text, "%s", index == BEND ? bend_text(x->hires) : texts[index]);
}

void midiformat_initclass() {
    zubclass* const c = class_new("midiformat", (method)midiformat_new, (method)midiformat_free,
                                  sizeof(midiformatter), nullptr, ATYPE_GIMME, 0);
    class_addmethod(c, (method)midiformat_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)midiformat_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)midiformat_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)midiformat_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)midiformat_inletinfo, "inletinfo", ATYPE_CANT, 0);
    add_hires(c, "char", offsetof(midiformatter, hires));
    class_keepvalues<midiformatter>(
        c, [](auto* x) { return std::vector{long_value(x->channel)}; },
        [](auto* x, const atom* channel) { x->channel = (int8_t)(long_of(*channel) & 15); });
    s_midiformat_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
