// midiformat: a stream of bytes from numbers.
#include "objects/midi/bend.h"
#include "objects/midi/cutnotes.h"
#include "objects/startupclasses.h"
#include "patcher/cords/jpatchline.h"
#include "zub/dictionary.h"
#include "zub/jpatchline.h"
#include "zub/qelem.h"

#include <algorithm>
#include <atomic>
#include <bit>

namespace {

// These count the inlets from the left and index both the switch statements and the help texts.
// NOTE is the object's own inlet, so just the INLETS - 1 others need a proxy.
enum { NOTE, POLY, CONTROL, PROGRAM, TOUCH, BEND, CHANNEL, INLETS };

struct midiformatter {
    object ob;
    outlet* bytes;
    outlet* events;
    proxy* inlets[INLETS - 1]; // behind the first
    int8_t channel;            // from 0
    int8_t hires;
    // Indexed by channel, then by the half of the note range: note 60 is bit 60 of the first word,
    // note 67 is bit 3 of the second. Being atomic, the words can be read and changed without a
    // lock.
    std::atomic<uint64_t> held[16][2]; // a bit for each note that it has begun
};

} // namespace

static zubclass* s_midiformat_class;

// Channels count from 1, so 0 is the last one.
static int8_t channel_before(long n) {
    // 1 gives 0, 16 gives 15, and 0 gives 15 as well. Larger numbers wrap, so 17 is the first
    // channel again, and the result can index held directly.
    return (int8_t)(((n & 15) + 15) & 15);
}

// Expects a number from 0 to 127, which send_message ensures by masking; a larger one would index
// past the two words.
static void follow_note(midiformatter* x, long status, long number, long velocity) {
    std::atomic<uint64_t>& notes = x->held[status & 15][number >> 6];
    const uint64_t note = uint64_t(1) << (number & 63);
    // A note-on with velocity 0 counts as an end. The mask 0xe0 lets both 0x80 and 0x90 through to
    // the second branch, while pressure, controllers and the rest leave the bits alone.
    if ((status & 0xf0) == 0x90 && velocity)
        notes.fetch_or(note, std::memory_order_relaxed);
    else if ((status & 0xe0) == 0x80)
        notes.fetch_and(~note, std::memory_order_relaxed);
}

// Every message passes through here, so held matches what is sent. Data bytes wrap to seven bits:
// 128 goes out as 0, and a velocity of 128 therefore ends the note in held too.
static void send_message(midiformatter* x, long status, long count, long data1, long data2) {
    const long bytes[] = {status, data1 & 127, data2 & 127};
    follow_note(x, bytes[0], bytes[1], bytes[2]);
    atom event[] = {long_value(bytes[0]), long_value(bytes[1]), long_value(bytes[2])};
    // Fetched before anything is sent, since a receiver of the event may free the object. For the
    // same reason x_lives is asked again before each byte.
    outlet* const out = x->bytes;
    Sender x_lives(x);
    outlet_anything(x->events, "midievent"_sym, (short)count, event);
    for (long i = 0; i < count && x_lives; ++i)
        outlet_int(out, bytes[i]);
}

// The 0 fills the third place, but a count of 2 keeps it from being sent.
static void out2(midiformatter* x, long kind, long data) {
    send_message(x, kind | x->channel, 2, data, 0);
}

static void out3(midiformatter* x, long kind, long data1, long data2) {
    send_message(x, kind | x->channel, 3, data1, data2);
}

// --- Notes end with what would have ended them

static void end_notes(midiformatter* x, symbol*, long, atom*) {
    // Runs deferred, after the edit has settled. If a source is connected by then, it can still
    // end its notes itself.
    if (has_source(x))
        return;
    Sender x_lives(x);
    // exchange takes a whole word of notes at once, so no note in it is ended twice. Each round
    // ends the lowest note and clears its bit with notes & (notes - 1): bit 3 of the second half
    // gives 64 + 3, note 67. x_lives is checked before held is touched again, because any send may
    // free the object. The last argument is the release velocity.
    for (int channel = 0; channel < 16; ++channel)
        for (int half = 0; half < 2 && x_lives; ++half)
            for (uint64_t notes = x->held[channel][half].exchange(0); notes && x_lives;
                 notes &= notes - 1)
                send_message(x, 0x80 | channel, 3, 64 * half + std::countr_zero(notes), 64);
}

static heldkeys held_by(const midiformatter* x) {
    heldkeys held{};
    // Reads the words again for each note, so this is no single snapshot if another thread sends
    // meanwhile. What it returns is a copy that later changes don't reach.
    for (int channel = 0; channel < 16; ++channel)
        for (int note = 0; note < 128; ++note)
            held.notes[channel].set(note, x->held[channel][note >> 6] >> (note & 63) & 1);
    return held;
}

// An edit may have made it anew without the cord that would end it.
static long midiformat_holdsnote(midiformatter* x, long status, long number) {
    return has_source(x) && held_by(x).has((int)status, (int)number);
}

// Edits may cut a cord and make it anew: it counts what there is afterwards.
static void midiformat_outerlinecut(midiformatter* x, void* line, const void* port) {
    // The object itself as port means its first inlet. Ending is put off there so that has_source
    // sees the finished edit; behind an outlet it happens at once, because the cord is needed to
    // find the receivers. held keeps its bits then, as other cords may still carry the notes.
    if (port == x)
        defer_low(x, (method)end_notes, nullptr, 0, nullptr);
    else if (port == x->bytes || port == x->events)
        end_notes_behind(line, held_by(x), port == x->events ? "midievent"_sym : nullptr);
}

static void midiformat_patchlineupdate(midiformatter* x, void* line, long type,
                                       const object* source, long outlet, const object* destination,
                                       long inlet) {
    if (type != LINEUPDATE_DISCONNECTED)
        return;
    // Just the first inlet matters on the receiving side, since notes don't come in by the others.
    // On the sending side outlet 0 carries the bytes and outlet 1 the events.
    if (destination == &x->ob && inlet == NOTE)
        midiformat_outerlinecut(x, line, x);
    else if (source == &x->ob)
        midiformat_outerlinecut(x, line, outlet ? x->events : x->bytes);
}

// --- Pitch bend

static void bend_float(midiformatter* x, double bend) {
    // Scaling each side by its own number of steps reaches both ends exactly: -1 gives 0, 0 gives
    // bend_center, and 1 gives 2 * bend_center - 1. The 0.5 rounds to the nearest step, as the sum
    // is not negative and the cast cuts off.
    const double up = bend_center - 1;           // there is one step less
    bend = bend > -1 ? std::min(bend, 1.0) : -1; // also for what is no number
    const long steps = (long)(bend * (bend < 0 ? bend_center : up) + bend_center + 0.5);
    out3(x, 0xe0, steps & 127, steps >> 7);
}

static void bend_int(midiformatter* x, long bend) {
    if (x->hires == BEND_COARSE) {
        // The given value becomes the second data byte. Up to 65 the first one is 0; above that it
        // rises by two a step, so 66 gives 4 and 127 gives 126. Unlike other data, bends are
        // clamped and don't wrap.
        const long coarse = std::clamp(bend, 0L, 127L);
        out3(x, 0xe0, coarse > 65 ? 2 * coarse - 128 : 0, coarse);
    } else if (x->hires == BEND_FLOAT) {
        bend_float(x, (double)bend);
    } else if (x->hires == BEND_FIXED) {
        // Signed input with 0 in the middle is shifted to start from 0. The low seven bits go
        // first, then the rest.
        const long steps =
            std::clamp(bend, -(long)bend_center, (long)bend_center - 1) + bend_center;
        out3(x, 0xe0, steps & 127, steps >> 7);
    }
}

// --- Inlets

static void midiformat_int(midiformatter* x, long n) {
    // Inlets without a case, those for notes, poly pressure and controllers, ignore a single
    // number; they need a list.
    switch (proxy_getinlet(x)) {
    case PROGRAM:
        return out2(x, 0xc0, n);
    case TOUCH:
        return out2(x, 0xd0, n);
    case BEND:
        return bend_int(x, n);
    case CHANNEL:
        // Sends nothing. Notes already begun stay recorded under the channel they went out on.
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
        // The list 60 0 40 becomes a real note-off, 0x80 60 40. Without a positive release
        // velocity, 60 0 goes out as a note-on with velocity 0, which follow_note also takes as an
        // end.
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

// The channel inlet alone is cold: a number there is stored for later messages.
static void midiformat_inletinfo(midiformatter*, void*, long index, char* cold) {
    *cold = index == CHANNEL;
}

// --- Going on

static void midiformat_appendprogress(midiformatter* x, _dictionary* d) {
    dictionary_appendlong(d, "channel"_sym, x->channel);
    append_held(d, held_by(x));
}

static void midiformat_takeprogress(midiformatter* x, _dictionary* d) {
    // Starting from the present channel keeps it when the dictionary has no such entry. The mask
    // afterwards keeps any stored number within held.
    long channel = x->channel;
    dictionary_getlong(d, "channel"_sym, &channel);
    x->channel = (int8_t)(channel & 15);
    // The keys are just marked as held, without sending anything, and are added to those already
    // there.
    take_held(d).letGo([x](int status, int number, int) {
        x->held[status & 15][number >> 6] |= uint64_t(1) << (number & 63);
    });
}

// --- Life

static void* midiformat_new(symbol*, long argc, atom* argv) {
    auto* const x = (midiformatter*)object_alloc(s_midiformat_class);
    if (!x)
        return nullptr;
    // Outlets are made from right to left, so the bytes end up as outlet 0.
    // midiformat_patchlineupdate relies on this order.
    x->events = outlet_new(x, nullptr);
    x->bytes = intout(x);
    // Proxies go from the last inlet down to 1, each stored one place below its inlet number.
    for (long inlet = INLETS; --inlet > 0;)
        x->inlets[inlet - 1] = (proxy*)proxy_new(x, inlet, nullptr);
    // An argument of 0 is passed over here, though 0 sent to the inlet means the last channel.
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
    // The empty place belongs to BEND, whose text depends on hires.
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
    class_addmethod(c, (method)midiformat_patchlineupdate, "patchlineupdate", ATYPE_CANT, 0);
    class_addmethod(c, (method)midiformat_outerlinecut, "outerlinecut", ATYPE_CANT, 0);
    // The type named here must fit the width of the field, which is one byte.
    add_hires(c, "char", offsetof(midiformatter, hires));
    class_addmethod(c, (method)midiformat_holdsnote, "holdsnote", ATYPE_CANT, 0);
    class_addmethod(c, (method)midiformat_appendprogress, "appendprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)midiformat_takeprogress, "takeprogress", ATYPE_CANT, 0);
    s_midiformat_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
