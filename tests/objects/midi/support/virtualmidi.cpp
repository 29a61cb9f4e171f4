/*
 * Stands in for MIDI hardware: a driver object registered with the MIDI system, whose callbacks
 * write what they are asked into strings that tests read. The system calls the `driver_` functions
 * with the driver object, and these reach the `VirtualMidi` through its `owner` pointer. Bytes
 * that leave collect in `out`, and may return through an input by way of `loops`; other requests
 * collect in `asked`. The system has to exist before a `VirtualMidi` is made and has to be freed
 * before it goes, an order that `start_midi` and `end_midi` keep.
 */
#include "tests/objects/midi/support/virtualmidi.h"

#include "files/paths/writingthread.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

// `record` stays first, so that a pointer to the driver is also a pointer to the record the system
// works with.
struct VirtualMidi::driver {
    _sysmididriver record;
    VirtualMidi* owner;
};

using driver = VirtualMidi::driver;

// Writes one line for each message, such as "Synth: 144 60 100". Only the first `count` bytes are
// meant, at most three.
static void driver_output(void* x, _midiportinfo* port, long count, long byte1, long byte2,
                          long byte3) {
    VirtualMidi* const midi = ((driver*)x)->owner;
    const std::vector<uint8_t> bytes = {(uint8_t)byte1, (uint8_t)byte2, (uint8_t)byte3};
    midi->out += (midi->out.empty() ? "" : "\n") + std::string(port->name->name) + ":";
    for (long i = 0; i < count; ++i)
        midi->out += " " + std::to_string(bytes[i]);
    // The input is looked up by name at each message, so it may be plugged in after `loop` was
    // called. The 1 stamps the packet with the scheduler's time instead of the 0 behind it.
    if (const auto loop = midi->loops.find(port->name->name); loop != midi->loops.end())
        sysmidi_enqbigpacket(sysmidi_nametoport(gensym(loop->second.c_str()), 1), bytes.data(),
                             count, 1, 0);
}

static void note(driver* x, const std::string& what) {
    x->owner->asked += (x->owner->asked.empty() ? "" : "\n") + what;
}

// Reads `starting`, so the constructor has to fill it before it adds the driver.
static void driver_setup(driver* x) {
    for (const long direction : {VirtualMidi::INPUT, VirtualMidi::OUTPUT})
        for (const std::string& name : x->owner->starting[direction])
            x->owner->plug_in(name, direction);
}

static void driver_openports(driver* x) {
    note(x, "openports");
}

static void driver_stop(driver* x) {
    note(x, "stop");
}

static void driver_saveprefs(driver*, symbol*, binbuf*) {
}

// `before` is the state the port is leaving: disabling an enabled Pads is noted as "portenable
// Pads 1".
static void driver_portenable(driver* x, _midiportinfo* port, long before) {
    note(x, "portenable " + std::string(port->name->name) + " " + std::to_string(before));
}

// Serves both selectors: the comparison gives 1 for an input and 0 for an output, the values of
// `INPUT` and `OUTPUT`. The first argument is read as a symbol without a check.
static void driver_create(driver* x, symbol* selector, long, atom* argv) {
    x->owner->plug_in(argv->value.as_sym->name, selector == gensym("createinport"),
                      MIDIPORT_ENABLED | MIDIPORT_DYNAMIC | MIDIPORT_PERSISTENT);
}

// Only answers whether the port may go; removing it is left to the caller.
static void driver_delete(driver* x, _midiportinfo*, long, int16_t* deleted) {
    *deleted = x->owner->deletes;
}

static void driver_anything(driver* x, long n) {
    note(x, "hello " + std::to_string(n));
}

// The static local registers the class once, at the first driver, and later tests share it.
static zubclass* driver_class() {
    static zubclass* const c = [] {
        zubclass* made = class_new("virtualmidi", nullptr, nullptr, sizeof(driver), nullptr, 0);
        class_addmethod(made, (method)driver_setup, "setup", ATYPE_CANT, 0);
        class_addmethod(made, (method)driver_openports, "openports", ATYPE_CANT, 0);
        class_addmethod(made, (method)driver_stop, "stop", ATYPE_CANT, 0);
        class_addmethod(made, (method)driver_saveprefs, "saveprefs", ATYPE_CANT, 0);
        class_addmethod(made, (method)driver_portenable, "portenable", ATYPE_CANT, 0);
        class_addmethod(made, (method)driver_create, "createinport", ATYPE_GIMME, 0);
        class_addmethod(made, (method)driver_create, "createoutport", ATYPE_GIMME, 0);
        class_addmethod(made, (method)driver_delete, "deleteinport", ATYPE_CANT, 0);
        class_addmethod(made, (method)driver_delete, "deleteoutport", ATYPE_CANT, 0);
        class_addmethod(made, (method)driver_anything, "hello", ATYPE_LONG, 0);
        class_register(common_sym(nobox), made);
        return made;
    }();
    return c;
}

// `adddriver` comes last because from then on the system may call the driver, which needs `owner`,
// `starting` and the record.
VirtualMidi::VirtualMidi(const std::string& name, const std::vector<std::string>& inputs,
                         const std::vector<std::string>& outputs)
    : object((driver*)object_alloc(driver_class())) {
    starting[INPUT] = inputs;
    starting[OUTPUT] = outputs;
    object->owner = this;
    object->record.name = gensym(name.c_str());
    object->record.valid = 1;
    object->record.output = driver_output;
    object_method(sysmidi_getinstance(), gensym("adddriver"), object);
}

VirtualMidi::~VirtualMidi() = default;

// The port belongs to the system, so the pointer is good only until the port is deleted.
_midiportinfo* VirtualMidi::plug_in(const std::string& port, long direction, long flags) {
    _midiportinfo* const made =
        sysmidi_createport(sysmidi_uniqueid(), 0, gensym(port.c_str()), object, direction, flags);
    object_notify(object, gensym("driverchanged"), nullptr);
    return made;
}

// The port has to exist. Others of this direction that are already marked as deleted go with it.
void VirtualMidi::unplug(const std::string& port, long direction) {
    sysmidi_nametoport(gensym(port.c_str()), direction)->deleted = 1;
    sysmidi_deletemarked(direction);
}

void VirtualMidi::loop(const std::string& output, const std::string& input) {
    loops[output] = input;
}

std::string VirtualMidi::sent() {
    return std::exchange(out, "");
}

std::string VirtualMidi::told() {
    return std::exchange(asked, "");
}

void MidiTest::SetUp() {
    ObjectTest::SetUp();
    sysmidi_initclass();
    gensym("zub")->thing = application = receiver_new("zub");
}

// The system ends first, since it may still save or send. The symbol lets go of the application
// before that is freed.
void MidiTest::TearDown() {
    end_midi();
    writing_finish(); // settings may still be on their way to the disk
    gensym("zub")->thing = nullptr;
    freeobject(application);
    ObjectTest::TearDown();
}

void MidiTest::start_midi(const std::vector<std::string>& inputs,
                          const std::vector<std::string>& outputs, const std::string& driver) {
    if (!sysmidi_getinstance())
        sysmidi_createinstance();
    midi = std::make_unique<VirtualMidi>(driver, inputs, outputs);
    heard(); // what the settings say to the application
}

// May be called again when nothing runs, as `TearDown` does. The system is freed before `midi`,
// because its driver still points there.
void MidiTest::end_midi(bool quit) {
    if (quit)
        sysmidi_stop();
    if (void* const system = sysmidi_getinstance())
        object_free(system);
    midi.reset();
}

_midiportinfo* MidiTest::input(const std::string& name) {
    return sysmidi_nametoport(gensym(name.c_str()), 1);
}

_midiportinfo* MidiTest::output(const std::string& name) {
    return sysmidi_nametoport(gensym(name.c_str()), 0);
}

void MidiTest::tell_midi(const std::string& message) {
    send_text(sysmidi_getinstance(), 0, message);
}

// `pass_time(0)` delivers the packet without moving the time on.
void MidiTest::play(const std::string& port, const std::vector<uint8_t>& bytes) {
    sysmidi_enqbigpacket(input(port), bytes.data(), (long)bytes.size(), 1, 0);
    pass_time(0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
