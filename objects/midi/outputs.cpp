// noteout, polyout, ctlout, pgmout, touchout and bendout, which send one kind of channel message
// each, and midiout, which sends bytes.
#include "objects/keepvalues.h"
#include "objects/midi/midicommon.h"
#include "objects/startupclasses.h"
#include "patcher/cords/jpatchline.h"
#include "zub/inlet.h"
#include "zub/jpatchline.h"
#include "zub/qelem.h"

#include <algorithm>
#include <atomic>
#include <vector>

namespace {

// These are indexes into kinds and s_classes and the arguments of the templates below, so their
// order has to match that of kinds.
enum { NOTE, POLY, CONTROL, PROGRAM, TOUCH, BEND, KINDS };

struct outputkind {
    const char* name;
    uint8_t statusbase;
    int8_t count;         // bytes of a message
    int8_t datafirst;     // the middle inlet's number comes first
    int8_t first;         // the lowest value that comes in
    const char* texts[2]; // of the inlets before the channel's
};

// pgmout counts from 1 outside and from 0 in the message, hence its first is 1. Where texts[1] is
// null there is no middle inlet. bendout has datafirst set without one, so its value goes into the
// last byte.
constexpr outputkind kinds[KINDS] = {
    {"noteout", 0x90, 3, 0, 0, {" Pitch", " Velocity (0 for Note-off)"}},
    {"polyout", 0xa0, 3, 1, 0, {" Key Pressure", " Key Number"}},
    {"ctlout", 0xb0, 3, 1, 0, {" Controller Value", " Controller Number"}},
    {"pgmout", 0xc0, 2, 0, 1, {" Program Change", nullptr}},
    {"touchout", 0xd0, 2, 0, 0, {" After Touch", nullptr}},
    {"bendout", 0xe0, 3, 1, 0, {" Pitch Bend Amount", nullptr}},
};

// common has to stay first: functions such as output_free get the object as a midicommon*.
struct channeloutput {
    midicommon common;
    int16_t asked; // the channel, also while there is no port for it
    int16_t status;
    int16_t data; // from the middle inlet
    uint8_t statusbase;
    int8_t count;
    int8_t datafirst;
    const outputkind* kind;
};

// What was sent, byte by byte, of the message under way.
struct partialmessage {
    // first means something while count is 1.
    uint8_t status, first;
    int16_t count; // data bytes since
};

struct byteoutput {
    midicommon common;
    std::atomic<partialmessage> message; // any thread sends
};

constexpr int port_channels = 16;
constexpr int highest_value = 127;

} // namespace

static zubclass* s_classes[KINDS];
static zubclass* s_midiout_class;

// --- Notes end with what would have ended them

// Edits may cut a cord and make it anew: it counts what there is afterwards.
static void output_outerlinecut(midicommon* x, void*, const void* port) {
    if (port == x)
        midicommon_letgolater(x);
}

static void output_patchlineupdate(midicommon* x, void* line, long type, object*, long,
                                   const object* destination, long inlet) {
    // The cord matters when it ended in the left inlet, where the values come in. x is passed as
    // the port to meet the test in output_outerlinecut.
    if (type == LINEUPDATE_DISCONNECTED && destination == &x->ob && inlet == 0)
        output_outerlinecut(x, line, x);
}

static void output_free(midicommon* x) {
    // Lets the notes go first, while common is still intact.
    sysmidi_letgo(x);
    midicommon_free(x);
}

// Larger values would set the high bit, which marks a status byte.
static int16_t clip(long n) {
    return (int16_t)std::clamp(n, 0L, (long)highest_value);
}

// While nobody names a port, the channel does: 17 to 32 are those of the port at offset 16.
static void find_port_by_channel(midicommon* x) {
    // Channel 17 gives (17 - 1) / 16 * 16 = 16, 32 gives 16 as well, and 33 gives 32. A context,
    // matchport or another portmode leaves the port alone.
    if (!x->context && !x->matchport && x->portmode == PORTMODE_BYCHANNEL)
        x->port = sysmidi_offsettoport((x->channel - 1) / port_channels * port_channels, 0);
}

// asked keeps the wish, from 1 up, and common.channel what the present outputs allow. The status
// holds the channel within its port: 18 gives noteout 0x90 + 17 % 16 = 0x91.
static void set_channel(channeloutput* x, long n) {
    x->asked = (int16_t)std::clamp(n, 1L, (long)INT16_MAX);
    x->common.channel = (int16_t)std::min((long)x->asked, sysmidi_outchans());
    x->status = (int16_t)(x->statusbase + (x->common.channel - 1) % port_channels);
    if (!x->common.portnum)
        find_port_by_channel(&x->common);
}

// A device may be switched on after its patcher was opened.
static void channeloutput_portupdate(channeloutput* x, _midiportinfo* port) {
    midicommon_portchanged(&x->common, port);
    // Asked for 20 with 16 channels there, the object sends on 16. Once there are 32, the minimum
    // is 20, which exceeds 16, and it moves. When channels disappear the minimum isn't higher, and
    // nothing moves here.
    if (std::min((long)x->asked, sysmidi_outchans()) <= x->common.channel)
        return;
    sysmidi_letgo(x); // what would end its notes goes elsewhere from now on
    set_channel(x, x->asked);
}

// Notes in a port of the host's are the host's to end.
static void remember_note(const midicommon* x, _midiportinfo* port, long status, long number,
                          long value) {
    if (!x->context)
        sysmidi_sentfor(x, port, status, number, value);
}

static void channeloutput_int(channeloutput* x, long value) {
    midicommon& common = x->common;
    if (!common.enabled)
        return;
    // Without a port it searches by channel once more, as one may have appeared since.
    _midiportinfo* port = midicommon_getport(&common);
    if (!port) {
        find_port_by_channel(&common);
        port = common.port;
    }
    // Cut off at 0 before the subtraction, so that the lowest long can't overflow. pgmout turns 1
    // into 0 and 128 into 127; 0 becomes -1 and then 0.
    const int16_t data = x->data, sent = clip(std::max(value, 0L) - x->kind->first);
    // ctlout with controller 7 in data sends 7 and then the value that came in; noteout sends the
    // pitch that came in and then the velocity from data.
    const int16_t first = x->datafirst ? data : sent, second = x->datafirst ? sent : data;
    sysmidi_sendbytes(port, x->count, x->status, first, x->count < 3 ? 0 : second);
    remember_note(&common, port, x->status, first, second);
}

static void channeloutput_float(channeloutput* x, double value) {
    channeloutput_int(x, float_to_long(value));
}

static bool has_middle(const outputkind& kind) {
    return kind.texts[1] != nullptr;
}

static void channeloutput_in1(channeloutput* x, long n) {
    // Without a middle inlet, this one is the channel's.
    if (has_middle(*x->kind))
        x->data = clip(n);
    else
        set_channel(x, n);
}

static void channeloutput_in2(channeloutput* x, long n) {
    set_channel(x, n);
}

template <int index> static void* make_output(const midiargs& arguments) {
    const outputkind& kind = kinds[index];
    auto* const x = (channeloutput*)object_alloc(s_classes[index]);
    if (!x)
        return nullptr;
    // polyout and ctlout take their number ahead of the channel: "ctlout 7 2" is controller 7 on
    // channel 2, whereas "noteout 2" is channel 2.
    const bool numbered = index == POLY || index == CONTROL;
    const long channel = arguments.numbers[numbered ? 1 : 0];
    x->kind = &kind;
    x->statusbase = kind.statusbase;
    x->count = kind.count;
    x->datafirst = kind.datafirst;
    midicommon_setup(&x->common, arguments, channel, 0);
    // Inlets are made from right to left, so 2 comes before 1.
    if (has_middle(kind))
        intin(x, 2);
    intin(x, 1);
    // Needs statusbase and common, both set above, and fills in status.
    set_channel(x, channel);
    // A plain ctlout gets controller 1; otherwise the first number is clipped to 0 to 127.
    if (numbered)
        x->data = index == CONTROL && !arguments.count ? 1 : clip(arguments.numbers[0]);
    return x;
}

template <int index> static void* new_output(symbol*, long argc, atom* argv) {
    return getmidiargs(make_output<index>, 0, gensym(kinds[index].name), argc, argv);
}

static void channeloutput_assist(channeloutput* x, void*, long kind, long index, char* text) {
    // has_middle counts as 0 or 1: the channel is inlet 2 where there is a middle inlet, otherwise
    // 1. A negative index falls back to the first text.
    const bool channel = index > has_middle(*x->kind);
    write_answer(text, "%s",
                 kind != ASSIST_INLET ? ""
                 : channel            ? " MIDI Channel"
                                      : x->kind->texts[index < 0 ? 0 : index]);
}

template <int index> static void output_initclass() {
    zubclass* const c = class_new(kinds[index].name, (method)new_output<index>, (method)output_free,
                                  sizeof(channeloutput), nullptr, ATYPE_GIMME, 0);
    midicommon_addcommon(c, false);
    class_addmethod(c, (method)channeloutput_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)channeloutput_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)channeloutput_in1, "in1", ATYPE_LONG, 0);
    if (has_middle(kinds[index]))
        class_addmethod(c, (method)channeloutput_in2, "in2", ATYPE_LONG, 0);
    class_addmethod(c, (method)channeloutput_portupdate, "outportupdate", ATYPE_CANT, 0);
    class_addmethod(c, (method)channeloutput_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)output_patchlineupdate, "patchlineupdate", ATYPE_CANT, 0);
    class_addmethod(c, (method)output_outerlinecut, "outerlinecut", ATYPE_CANT, 0);
    class_keepvalues<channeloutput>(
        c,
        [](auto* x) {
            std::vector<atom> values = midicommon_values(&x->common);
            // asked is kept rather than common.channel, so a channel that has no port now isn't
            // lost. The function below reads the values in this order.
            values.push_back(long_value(x->asked));
            values.push_back(long_value(x->data));
            return values;
        },
        [](auto* x, const atom* values) {
            set_channel(x, long_of(values[MIDICOMMON_VALUES]));
            x->data = clip(long_of(values[MIDICOMMON_VALUES + 1]));
            // Comes last, so that the common values have the last word over what set_channel just
            // wrote there.
            midicommon_takevalues(&x->common, values);
        });
    // make_output allocates from this, so it must be set before an object is made.
    s_classes[index] = c;
    class_register("box"_sym, c);
}

void noteout_initclass() {
    output_initclass<NOTE>();
}
void polyout_initclass() {
    output_initclass<POLY>();
}
void ctlout_initclass() {
    output_initclass<CONTROL>();
}
void pgmout_initclass() {
    output_initclass<PROGRAM>();
}
void touchout_initclass() {
    output_initclass<TOUCH>();
}
void bendout_initclass() {
    output_initclass<BEND>();
}

// --- midiout

static void follow_byte(byteoutput* x, _midiportinfo* port, uint8_t byte) {
    if (byte >= 0xf8) // clocks may come anywhere
        return;
    partialmessage message = x->message.load(std::memory_order_relaxed);
    if (byte & 0x80) {
        message = {.status = byte, .first = 0, .count = 0};
    } else if (!message.count++) {
        message.first = byte;
    } else {
        message.count = 0;
        remember_note(&x->common, port, message.status, message.first, byte);
    }
    x->message.store(message, std::memory_order_relaxed);
}

static void midiout_int(byteoutput* x, long byte) {
    // Without a port, or when disabled, the byte isn't followed either, so that message matches
    // what was sent.
    _midiportinfo* const port = x->common.enabled ? midicommon_getport(&x->common) : nullptr;
    if (!port)
        return;
    sysmidi_sendbytes(port, 1, byte & 0xff, 0, 0);
    follow_byte(x, port, (uint8_t)byte);
}

static void midiout_list(byteoutput* x, symbol*, long argc, atom* argv) {
    // Floats and symbols in the list are passed over.
    for (long i = 0; i < argc; ++i)
        if (argv[i].type == ATYPE_LONG)
            midiout_int(x, argv[i].value.as_long);
}

static void list_ports(midicommon*, symbol*, long, atom*) {
    sysmidi_listinfo();
}

static void midiout_info(midicommon* x) {
    defer(x, (method)list_ports, nullptr, 0, nullptr);
}

static void* make_midiout(const midiargs& arguments) {
    auto* const x = (byteoutput*)object_alloc(s_midiout_class);
    if (x)
        midicommon_setup(&x->common, arguments, arguments.numbers[0], 0);
    return x;
}

static void* midiout_new(symbol*, long argc, atom* argv) {
    return getmidiargs(make_midiout, 0, "midiout"_sym, argc, argv);
}

static void midiout_assist(midicommon*, void*, long kind, long, char* text) {
    write_answer(text, "%s", kind == ASSIST_INLET ? " Raw MIDI Messages" : "");
}

void midiout_initclass() {
    zubclass* const c = class_new("midiout", (method)midiout_new, (method)output_free,
                                  sizeof(byteoutput), nullptr, ATYPE_GIMME, 0);
    midicommon_addcommon(c, false);
    class_addmethod(c, (method)midiout_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)stdfloat, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)midiout_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)midiout_info, "info", 0);
    class_addmethod(c, (method)midiout_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)output_patchlineupdate, "patchlineupdate", ATYPE_CANT, 0);
    class_addmethod(c, (method)output_outerlinecut, "outerlinecut", ATYPE_CANT, 0);
    midicommon_keepvalues(c);
    s_midiout_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
