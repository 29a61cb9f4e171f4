// midiin, rtin and sysexin: the bytes of whole messages, as they come.
#include "objects/midi/midicommon.h"
#include "objects/startupclasses.h"
#include "zub/clock.h"
#include "zub/eventcontext.h"
#include "zub/sysmem.h"
#include "zub/timerthread.h"

#include <cstring>
#include <vector>

namespace {

// Takes packets of MIDI bytes from the scheduler and puts them out byte by byte from the boxes set
// to their port. midiin_sendinput copies a packet and sends it as "input" over the bus of its
// kind; byteinput_input unpacks that message and input1 does the output. The three classes share
// all of this and differ in the index that picks their name, text, class and bus.
enum { REALTIME, ALL, SYSEX, KINDS }; // as the scheduler counts them, from 1

// The common part holds the object header and must stay first, as the box's address is used for
// both.
struct byteinput {
    midicommon common;
    outlet* out;
};

// The rows follow the enum, whose values also index s_classes and s_buses.
constexpr struct {
    const char *name, *text;
} kinds[KINDS] = {
    {"rtin", " Incoming MIDI Clock Messages"},
    {"midiin", " Raw MIDI Messages"},
    {"sysexin", " System-Exclusive Messages"},
};

} // namespace

static zubclass* s_classes[KINDS];
static through* s_buses[KINDS]; // made with the first class, and kept

// --- From the scheduler

static void midiin_sendinput(long which, scheduler* s, midiparse*, _midiportinfo* port,
                             const uint8_t* bytes, long length) {
    // Counted from 1, so 2 finds the bus of "midiin" at index 1. Other numbers, or a bus not made
    // yet, give null and the packet is dropped.
    through* const bus = which >= 1 && which <= KINDS ? s_buses[which - 1] : nullptr;
    // The atom that carries it passes for an object: whoever looks must find room for one.
    auto* const copy = bus ? (uint8_t*)sysmem_newptrclear(length + (long)sizeof(object)) : nullptr;
    if (!copy)
        return;
    memcpy(copy, bytes, length);
    // byteinput_input reads these back by position: port, bytes, length.
    atom message[] = {
        {ATYPE_OBJ, {.as_obj = port}}, {ATYPE_OBJ, {.as_obj = copy}}, long_value(length)};
    // The copy goes along with sysmem_freeptr as its completion, so it must not be freed here.
    through_scheduler_sendit_extended(bus, s, nullptr, midicommon_crossing(), "input"_sym, 3,
                                      message, (through_completion)sysmem_freeptr, copy);
}

static void input1(byteinput* x, const _midiportinfo* port, const uint8_t* bytes, long length) {
    // Without the test for a null port, a box that has no port itself would take such a packet for
    // its own.
    if (!x->common.enabled || !port || midicommon_getport(&x->common) != port)
        return;
    eventcontext_begin(EVENTCONTEXT_MIDI, EVENTVARIANT_NONE, nullptr, x);
    {
        // Any byte sent may lead to the box being freed. The loop then stops before reading
        // x->out, and eventcontext_end still runs to match the begin.
        Sender x_lives(x);
        for (long i = 0; i < length && x_lives; ++i)
            outlet_int(x->out, bytes[i]);
    }
    eventcontext_end();
}

// A typed "input 1 2 3" has numbers where the two pointers belong, and is ignored.
static void byteinput_input(byteinput* x, symbol*, long argc, atom* argv) {
    if (argc >= 3 && argv[0].type == ATYPE_OBJ && argv[1].type == ATYPE_OBJ)
        input1(x, (const _midiportinfo*)argv[0].value.as_obj, (const uint8_t*)argv[1].value.as_obj,
               long_of(argv[2]));
}

// --- Life

template <int index> static void* make_input(const midiargs& arguments) {
    auto* const x = (byteinput*)object_alloc(s_classes[index]);
    if (!x)
        return nullptr;
    x->out = intout(x);
    midicommon_setup(&x->common, arguments, arguments.numbers[0], 1);
    return x;
}

template <int index> static void* new_input(symbol*, long argc, atom* argv) {
    // No packet is on its way meanwhile.
    critical_region* const region = scheduler_get_timer_critical(scheduler_getglobal());
    // No return may come before the matching exit, or the timer would stay locked. A failed
    // make_input just hands its null through.
    critical_enter(region);
    void* const x = getmidiargs(make_input<index>, 1, gensym(kinds[index].name), argc, argv);
    critical_exit(region);
    return x;
}

template <int index> static void byteinput_assist(byteinput*, void*, long kind, long, char* text) {
    write_answer(text, "%s",
                 kind == ASSIST_INLET ? " port Message Sets MIDI Input Port/Device"
                                      : kinds[index].text);
}

template <int index> static void input_initclass() {
    zubclass* const c =
        class_new(kinds[index].name, (method)new_input<index>, (method)midicommon_free,
                  sizeof(byteinput), nullptr, ATYPE_GIMME, 0);
    midicommon_addcommon(c, true);
    class_addmethod(c, (method)byteinput_input, "input", ATYPE_GIMME, 0);
    class_addmethod(c, (method)input1, "input1", ATYPE_CANT, 0);
    class_addmethod(c, (method)byteinput_assist<index>, "assist", ATYPE_CANT, 0);
    midicommon_keepvalues(c);
    s_classes[index] = c;
    class_register("box"_sym, c);
    // Whichever class comes first makes all three buses; the later ones find them and make none.
    for (int i = 0; i < KINDS; ++i)
        if (!s_buses[i])
            s_buses[i] = midicommon_newbus(kinds[i].name);
}

void rtin_initclass() {
    input_initclass<REALTIME>();
}
void midiin_initclass() {
    input_initclass<ALL>();
    // Set after input_initclass, so the buses are there by the time the scheduler can call.
    sched_set_midiin_sendinput_method(midiin_sendinput);
}
void sysexin_initclass() {
    input_initclass<SYSEX>();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
