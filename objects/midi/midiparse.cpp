// midiparse: numbers from a stream of bytes.
#include "objects/keepvalues.h"
#include "objects/midi/bend.h"
#include "objects/startupclasses.h"

#include <iterator>

namespace {

// Outlets from left to right. The first seven double as kinds of message in midiparse_int; EVENT
// is the rightmost.
enum { NOTE, POLY, CONTROL, PROGRAM, TOUCH, BEND, CHANNEL, EVENT, OUTLETS };

struct midiparser {
    object ob;
    outlet* out[OUTLETS];
    // Kept after a message is complete, so that further data bytes can make another one without a
    // new status byte.
    int64_t status;  // running; -1 before the first one
    int64_t pending; // the first data byte, or -1
    int64_t hires;
};

constexpr uint8_t note_off = 0x80;

} // namespace

static zubclass* s_midiparse_class;

// Data bytes are ignored from here until the next status byte. A new object needs this as well,
// because a pending of 0 would count as a first data byte.
static void midiparse_bang(midiparser* x) {
    x->status = x->pending = -1;
}

// The channel goes first, the whole event last.
template <class Send> static void send_message(midiparser* x, long data1, long data2, Send send) {
    // Everything needed later is copied before the first output: a receiver may feed in another
    // byte, which changes the status, or free the object. A negative data2 marks a message with
    // one data byte and shortens the event to two items.
    atom event[] = {long_value(x->status), long_value(data1), long_value(data2)};
    outlet* const whole = x->out[EVENT];
    const long channel = (x->status & 15) + 1;
    Sender x_lives(x);
    outlet_int(x->out[CHANNEL], channel);
    if (x_lives)
        send();
    if (x_lives)
        outlet_anything(whole, "midievent"_sym, data2 < 0 ? 2 : 3, event);
}

static void send_bend(outlet* out, long hires, long fine, long coarse) {
    // Joins two seven-bit halves around the centre: coarse 64 and fine 0 give 8192 - bend_center.
    // As a float, 0 and 0 give exactly -1. In the remaining mode the fine part is dropped and
    // coarse goes out unshifted.
    const long bend = coarse * 128 + fine - bend_center;
    if (hires == BEND_FLOAT)
        outlet_float(out, (double)bend / bend_center);
    else
        outlet_int(out, hires == BEND_FIXED ? bend : coarse);
}

static void midiparse_int(midiparser* x, long byte) {
    if (byte >= 128) {
        // A new status drops a half-finished message. Bits above the eighth are cut off, so 0x190
        // is taken as 0x90.
        x->status = byte & 0xff;
        x->pending = -1;
        return;
    }
    static constexpr int8_t outlets[] = {NOTE, NOTE, POLY, CONTROL, PROGRAM, TOUCH, BEND};
    // Status 0x93 gives 9 - 8 = 1, a note-on. From 0xf0 on, kind is 7 and lies past the table, so
    // data after such a status is ignored. A status below 0x80 would become a huge number when
    // unsigned and fail the same test.
    const size_t kind = (size_t)((x->status >> 4) - 8);
    if (x->status < 0 || kind >= std::size(outlets))
        return;
    const int way = outlets[kind];
    outlet* const out = x->out[way];
    const long data = byte & 127;
    if (way == PROGRAM || way == TOUCH) {
        send_message(x, data, -1, [=] { outlet_int(out, data); });
        return;
    }
    if (x->pending < 0) {
        x->pending = data;
        return;
    }
    // Cleared before sending, so a byte that comes back from a receiver starts a fresh message.
    // The status stays: 0x90 60 100 62 100 gives two notes.
    const long first = std::exchange(x->pending, -1);
    if (way == BEND) {
        // hires is copied now, as the functions given to send_message shouldn't depend on what
        // receivers do to the object.
        send_message(x, first, data, [=, hires = x->hires] { send_bend(out, hires, first, data); });
        return;
    }
    // A note-off reports velocity 0 in the list, while the event keeps the release velocity: 0x80
    // 60 64 gives the list 60 0 and the event 128 60 64.
    const bool released = (x->status & 0xf0) == note_off;
    send_message(x, first, data, [=] {
        atom list[] = {long_value(first), long_value(released ? 0 : data)};
        outlet_list(out, ps_list, 2, list);
    });
}

static void* midiparse_new(symbol*, long argc, atom* argv) {
    auto* const x = (midiparser*)object_alloc(s_midiparse_class);
    if (!x)
        return nullptr;
    // Made from right to left, as the order of creation decides their places. Bend has no fixed
    // type because hires chooses between integers and floats.
    for (int i = OUTLETS; i-- > 0;)
        x->out[i] = i < PROGRAM               ? listout(x)
                    : i == BEND || i == EVENT ? outlet_new(x, nullptr)
                                              : intout(x);
    midiparse_bang(x);
    attr_args_process(x, (short)argc, argv);
    return x;
}

static void midiparse_assist(midiparser* x, void*, long kind, long index, char* text) {
    static constexpr const char* texts[] = {"Note-on and Note-off (list: Pitch, Velocity)",
                                            "Poly Key Pressure (list: Key, Value)",
                                            "Control Change (list: Controller Number, Value)",
                                            "Program Change",
                                            "Aftertouch",
                                            nullptr,
                                            "MIDI Channel",
                                            "midievent Message"};
    if (kind == ASSIST_INLET)
        write_answer(text, " MIDI Message Input");
    else if (index >= 0 && index < OUTLETS)
        write_answer(text, "%s", index == BEND ? bend_text(x->hires) : texts[index]);
}

void midiparse_initclass() {
    zubclass* const c = class_new("midiparse", (method)midiparse_new, nullptr, sizeof(midiparser),
                                  nullptr, ATYPE_GIMME, 0);
    class_addmethod(c, (method)midiparse_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)stdfloat, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)midiparse_bang, "bang", 0);
    class_addmethod(c, (method)midiparse_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)stdinletinfo, "inletinfo", ATYPE_CANT, 0);
    add_hires(c, "long", offsetof(midiparser, hires));
    // Both functions must agree on the order, status before pending. Keeping both lets a message
    // that is half received be completed afterwards.
    class_keepvalues<midiparser>(
        c,
        [](const midiparser* x) {
            return std::vector<atom>{long_value(x->status), long_value(x->pending)};
        },
        [](midiparser* x, const atom* values) {
            x->status = atom_getlong(values);
            x->pending = atom_getlong(values + 1);
        });
    s_midiparse_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
