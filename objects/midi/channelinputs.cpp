// notein, polyin, ctlin, pgmin, touchin and bendin: the numbers of one kind of channel message
// each.
#include "objects/keepvalues.h"
#include "objects/midi/midicommon.h"
#include "objects/midi/standardinput.h"
#include "objects/startupclasses.h"
#include "parameters/mapping.h"
#include "zub/eventcontext.h"

#include <iterator>

namespace {

enum { NOTE, POLY, CONTROL, PROGRAM, TOUCH, BEND, KINDS };

// The way a class reads its arguments and names its outlets.
struct inputkind {
    const char* name;
    bool numbered;        // the first data byte is a number that the object may listen to alone
    bool second;          // it has a second data byte
    int8_t first;         // the lowest value that comes out
    const char* texts[2]; // of the outlets before the channel's
};

constexpr inputkind kinds[KINDS] = {
    {"notein", false, true, 0, {" Pitch", " Velocity"}},
    {"polyin", true, true, 0, {" Key Pressure", " Key Number"}},
    {"ctlin", true, true, 0, {" Controller Value", " Controller Number"}},
    {"pgmin", false, false, 1, {" Program Change", nullptr}},
    {"touchin", false, false, 0, {" After Touch", nullptr}},
    {"bendin", false, false, 0, {" Pitch Bend Amount", nullptr}},
};

struct channelinput {
    midicommon common;
    int64_t match;      // the number that it listens to; -1: all
    int64_t argument;   // the channel, as it was typed
    outlet* channelout; // null when it has listened to one channel from the start
    outlet* left;
    outlet* middle; // null for one data byte, and when the object listens to one number
    int8_t allchannels;
    int8_t numberfirst; // the middle outlet has the first data byte
    const inputkind* kind;
};

// What a bus carries: port, data and channel.
struct channelmessage {
    const _midiportinfo* port;
    long data1, data2, channel;
};

constexpr int port_channels = 16;
constexpr int highest_number = 127;

} // namespace

static zubclass* s_classes[KINDS];
static through* s_buses[KINDS]; // made with the classes, and kept

// --- Receiving

// With a port the channel counts within it, without one over all ports.
static inline bool hears(const channelinput* x, const _midiportinfo* port,
                         const channelmessage& message, long* channel) {
    if (port ? port != message.port : x->common.portmode != PORTMODE_ALL)
        return false;
    *channel = port ? message.channel - port->offset : message.channel;
    return x->allchannels ||
           *channel == (port ? (x->argument - 1) % port_channels + 1 : x->argument);
}

static __attribute__((noinline)) void send_message(channelinput* x, channelmessage message,
                                                   long channel) {
    eventcontext_begin(EVENTCONTEXT_MIDI, EVENTVARIANT_NONE, nullptr, x);
    {
        const bool numberfirst = x->numberfirst;
        outlet *const left = x->left, *const middle = x->match < 0 ? x->middle : nullptr;
        const long lowest = x->kind->first;
        Sender x_lives(x);
        if (x->channelout)
            outlet_int(x->channelout, channel);
        if (x_lives && middle)
            outlet_int(middle, numberfirst ? message.data1 : message.data2);
        if (x_lives)
            outlet_int(left, (numberfirst ? message.data2 : message.data1) + lowest);
    }
    eventcontext_end();
}

static __attribute__((noinline)) void input_inhost(channelinput* x, channelmessage message) {
    long channel;
    if (hears(x, midicommon_askport(&x->common), message, &channel))
        send_message(x, message, channel);
}

// Most objects on a bus don't hear a message. They return without a call, and with nothing saved.
static inline void input_message(channelinput* x, const channelmessage& message) {
    long channel;
    if (!x->common.enabled || (x->match >= 0 && message.data1 != x->match))
        return;
    if (x->common.context)
        input_inhost(x, message);
    else if (hears(x, x->common.port, message, &channel))
        send_message(x, message, channel);
}

// Its first atom holds a port, as only the buses send it: the others are integers then.
static void channelinput_input(channelinput* x, symbol*, long argc, atom* argv) {
    if (argc < 3 || argv->type != ATYPE_OBJ)
        return;
    const auto* const port = (const _midiportinfo*)argv->value.as_obj;
    const long data1 = argv[1].value.as_long, last = argv[2].value.as_long;
    input_message(x, argc == 3 ? channelmessage{port, data1, 0, last}
                               : channelmessage{port, data1, last, argv[3].value.as_long});
}

static void input1(channelinput* x, const _midiportinfo* port, long value, long channel) {
    input_message(x, {port, value, 0, channel});
}

static void input2(channelinput* x, const _midiportinfo* port, long data1, long data2,
                   long channel) {
    input_message(x, {port, data1, data2, channel});
}

// --- Life

static int64_t number_to_match(long number) {
    return number >= 0 && number <= highest_number ? number : number == highest_number + 1 ? 0 : -1;
}

template <int index> static void* make_input(const midiargs& arguments) {
    const inputkind& kind = kinds[index];
    auto* const x = (channelinput*)object_alloc(s_classes[index]);
    if (!x)
        return nullptr;
    // A "polyin" with a port hears all keys.
    const bool numbered = kind.numbered && !(index == POLY && arguments.portid);
    x->kind = &kind;
    x->numberfirst = kind.numbered;
    x->match = numbered && arguments.count > 0 ? number_to_match(arguments.numbers[0]) : -1;
    x->argument = arguments.numbers[numbered ? 1 : 0];
    x->allchannels = x->argument <= 0 || x->argument > sysmidi_inchans();
    if (x->allchannels)
        x->channelout = intout(x);
    if (kind.second && x->match < 0)
        x->middle = intout(x);
    x->left = intout(x);
    midicommon_setup(&x->common, arguments, x->argument, 1);
    return x;
}

template <int index> static void* new_input(symbol*, long argc, atom* argv) {
    return getmidiargs(make_input<index>, 1, gensym(kinds[index].name), argc, argv);
}

// A device may be switched on after its patcher was opened.
static void channelinput_portupdate(channelinput* x, _midiportinfo* port) {
    midicommon_portchanged(&x->common, port);
    if (x->argument > 0 && x->argument <= sysmidi_inchans())
        x->allchannels = 0;
}

static void ctlin_set(channelinput* x, long number) {
    x->match = number;
}

static void channelinput_assist(channelinput* x, void*, long kind, long index, char* text) {
    if (kind == ASSIST_INLET)
        write_answer(text, " port Message Sets MIDI Input Port/Device");
    else if (index <= (x->middle != nullptr))
        write_answer(text, "%s", x->kind->texts[index < 0 ? 0 : index]);
    else
        write_answer(text, " MIDI Channel");
}

template <int index> static void input_initclass() {
    const inputkind& kind = kinds[index];
    zubclass* const c = class_new(kind.name, (method)new_input<index>, (method)midicommon_free,
                                  sizeof(channelinput), nullptr, ATYPE_GIMME, 0);
    midicommon_addcommon(c, true);
    class_addmethod(c, (method)channelinput_portupdate, "inportupdate", ATYPE_CANT, 0);
    class_addmethod(c, (method)channelinput_input, "input", ATYPE_GIMME, 0);
    class_addmethod(c, (method)input1, "input1", ATYPE_CANT, 0);
    if (kind.second)
        class_addmethod(c, (method)input2, "input2", ATYPE_CANT, 0);
    if (index == CONTROL)
        class_addmethod(c, (method)ctlin_set, "set", ATYPE_LONG, 0);
    class_addmethod(c, (method)channelinput_assist, "assist", ATYPE_CANT, 0);
    class_keepvalues<channelinput>(
        c,
        [](auto* x) {
            std::vector<atom> values = midicommon_values(&x->common);
            values.push_back(long_value(x->match));
            return values;
        },
        [](auto* x, const atom* values) {
            x->match = long_of(values[MIDICOMMON_VALUES]);
            midicommon_takevalues(&x->common, values);
        });
    s_classes[index] = c;
    s_buses[index] = midicommon_newbus(kind.name);
    class_register("box"_sym, c);
}

void notein_initclass() {
    input_initclass<NOTE>();
}
void polyin_initclass() {
    input_initclass<POLY>();
}
void ctlin_initclass() {
    input_initclass<CONTROL>();
}
void pgmin_initclass() {
    input_initclass<PROGRAM>();
}
void touchin_initclass() {
    input_initclass<TOUCH>();
}
void bendin_initclass() {
    input_initclass<BEND>();
}

// --- From the scheduler. A packet may end in the middle of its message.

static bool has_data(const midiparse* parse, const uint8_t* data, long count) {
    return data + count <= parse->bytes + parse->length;
}

void stdin_sendinput(scheduler* s, midiparse* parse, _midiportinfo* port, const uint8_t* data) {
    // By the high half of the status byte, from note-off on.
    static constexpr struct {
        int8_t bus, bytes;
    } ways[] = {{NOTE, 2}, {NOTE, 2}, {POLY, 2}, {CONTROL, 2}, {PROGRAM, 1}, {TOUCH, 1}, {BEND, 2}};
    const auto kind = (size_t)parse->kind;
    if (kind >= std::size(ways) || !has_data(parse, data, ways[kind].bytes))
        return;
    through* const bus = s_buses[ways[kind].bus];
    if (!bus)
        return;
    constexpr size_t note_off = 0, bend = 6;
    atom message[4] = {{ATYPE_OBJ, {.as_obj = port}}};
    long count = 1;
    message[count++] = long_value(data[kind == bend ? 1 : 0]); // the coarse byte of a bend
    if (ways[kind].bytes == 2 && kind != bend)
        message[count++] = long_value(kind == note_off ? 0 : data[1]);
    message[count++] = long_value(parse->channel + 1);
    through_scheduler_sendit(bus, s, nullptr, midicommon_crossing(), "input"_sym, count, message);
}

void stdin_handlemapping(midiparse* parse, _midiportinfo* port, const uint8_t* data) {
    constexpr int64_t mapped = 1 << 0 | 1 << 1 | 1 << 3 | 1 << 6;
    if (!port->mapping || !(mapped >> parse->kind & 1) || !has_data(parse, data, 2))
        return;
    const _midi_eventnotification event = {(uint8_t)parse->kind, data[0],    data[1],
                                           parse->channel,       port->name, port->abbrev};
    parameter_map_global_midievent(&event);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
