// A packet on its way from a driver's thread to the objects.
#include "bench/support/yardstick.h"
#include "objects/builtin.h"
#include "objects/midi/sysmidi.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"

#include <juce_audio_devices/juce_audio_devices.h>

#include <atomic>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

// Measures three stretches of a MIDI packet's way: through the ring alone, from the scheduler call
// to 500 notein boxes, and from sysmidi_enqbigpacket to an outlet on the timer thread. Their
// counterparts are a juce::MidiMessageCollector, calls by pointer, and a thread that reads a pipe.
// port() sets up the MIDI classes, a bare driver and its port on the first call, and later calls
// return that same port. The pipe and the outlet benchmark share the flag arrived, which the
// receiving side sets and has_arrived waits for and clears.
_midiportinfo* port() {
    static _midiportinfo* const made = [] {
        objects_init();
        internals_initclass();
        sysmidi_initclass();
        sysmidi_createinstance();
        zubclass* const c =
            class_new("benchdriver", nullptr, nullptr, sizeof(_sysmididriver), nullptr, 0);
        // The driver's one method of its own: setup is answered by method_true, with no device
        // behind it.
        class_addmethod(c, method_true, "setup", ATYPE_CANT, 0);
        auto* const driver = (_sysmididriver*)object_alloc(c);
        driver->name = gensym("bench");
        object_method(sysmidi_getinstance(), gensym("adddriver"), driver);
        return sysmidi_createport(1, 0, gensym("bench"), driver, 1, MIDIPORT_ENABLED);
    }();
    return made;
}

// A note-on for channel 1 with key 60 and velocity 100.
constexpr uint8_t note[] = {0x90, 60, 100};

void packet_through_ring(benchmark::State& state) {
    _midiportinfo* const from = port();
    for (auto _ : state) {
        sysmidi_enqbigpacket(from, note, sizeof note, 0, 0);
        // Taken out again on the same thread, so packets don't pile up in the ring over the
        // passes.
        midipacketheader header;
        midipacketbuffer buffer;
        benchmark::DoNotOptimize(sysmidi_rcvpacket(&header, &buffer));
        benchmark::DoNotOptimize(buffer);
    }
}

void message_through_collector(benchmark::State& state) {
    juce::MidiMessageCollector collector;
    collector.reset(44100);
    juce::MidiBuffer buffer;
    for (auto _ : state) {
        collector.addMessageToQueue(juce::MidiMessage(note, sizeof note, 0.001));
        // removeNextBlockOfMessages adds to the buffer and doesn't empty it, so without this it
        // would grow with each pass.
        buffer.clear();
        collector.removeNextBlockOfMessages(buffer, 64);
        benchmark::DoNotOptimize(buffer);
    }
}

// --- 500 listeners, each for another channel

constexpr int listeners = 500;

void packet_to_listeners(benchmark::State& state) {
    static const bool made = [] {
        port();
        // The boxes listen to channel 2 and the note is on channel 1, so each of the 500 has to
        // turn it down.
        atom channel = {ATYPE_LONG, {.as_long = 2}};
        for (int i = 0; i < listeners; ++i)
            object_new_typed(gensym("box"), gensym("notein"), 1, &channel);
        return true;
    }();
    benchmark::DoNotOptimize(made);
    for (auto _ : state)
        sched_midipacket_scheduler(port(), note, sizeof note, nullptr, 0);
}

struct Listener {
    void (*receive)(Listener* x, long argc, const atom* argv);
    const void* port;
    long channel, match;
    bool enabled;
    long heard = 0;
};

void receive(Listener* x, long argc, const atom* argv) {
    if (argc < 4 || argv->type != ATYPE_OBJ)
        return;
    // A negative match and a null port accept everything. With match -1, no port and channel 2,
    // the message for channel 1 passes the first three tests and fails the last, so heard stays 0.
    if (!x->enabled || (x->match >= 0 && argv[1].value.as_long != x->match) ||
        (x->port && x->port != argv->value.as_obj) || argv[3].value.as_long != x->channel)
        return;
    ++x->heard;
}

void call_listeners(benchmark::State& state) {
    std::vector<std::unique_ptr<Listener>> all;
    for (int i = 0; i < listeners; ++i)
        all.push_back(std::make_unique<Listener>(Listener{receive, nullptr, 2, -1, true}));
    atom message[4] = {{ATYPE_OBJ, {.as_obj = port()}},
                       {ATYPE_LONG, {.as_long = note[1]}},
                       {ATYPE_LONG, {.as_long = note[2]}},
                       {ATYPE_LONG, {.as_long = 1}}};
    for (auto _ : state) {
        for (const auto& each : all)
            each->receive(each.get(), 4, message);
        benchmark::ClobberMemory();
    }
}

// --- From a driver's thread to an outlet on the timer thread, which sleeps until then

std::atomic<bool> arrived;

// False when it is lost.
bool has_arrived() {
    const double end = systimer_gettime() + 1000;
    // exchange reads and clears the flag in one step, so an arrival is used up here and the next
    // pass has to wait for its own.
    while (!arrived.exchange(false))
        if (systimer_gettime() > end)
            return false;
    return true;
}

void packet_to_outlet(benchmark::State& state) {
    static const bool made = [] {
        port();
        zubclass* const c = class_new("arrival", nullptr, nullptr, sizeof(object), nullptr, 0);
        // The lambda captures nothing, so + turns it into a plain function pointer, which can be
        // cast to method.
        class_addmethod(
            c, (method) + [](void*, long) { arrived = true; }, "int", ATYPE_LONG, 0);
        void* const touchin = object_new_typed(gensym("box"), gensym("touchin"), 0, nullptr);
        outlet_add(outlet_nth(touchin, 0), object_alloc(c));
        return true;
    }();
    benchmark::DoNotOptimize(made);
    constexpr uint8_t pressure[] = {0xd0, 1};
    g_zub_preempt = 1;
    systimer_start();
    for (auto _ : state) {
        sysmidi_enqbigpacket(port(), pressure, sizeof pressure, 1, 0);
        if (!has_arrived()) {
            // SkipWithError doesn't leave the loop by itself, so a break has to follow.
            state.SkipWithError("the packet got lost");
            break;
        }
    }
    systimer_stop();
    g_zub_preempt = 0;
}

void byte_to_reader(benchmark::State& state) {
    int ends[2];
    if (pipe(ends))
        return;
    std::thread reader([from = ends[0]] {
        // read blocks until a byte comes. A 1 sets the flag; the 0 sent after the timed loop ends
        // the thread, as a failed read would.
        for (char byte; read(from, &byte, 1) == 1 && byte;)
            arrived = true;
    });
    for (auto _ : state) {
        const char one = 1;
        benchmark::DoNotOptimize(write(ends[1], &one, 1));
        has_arrived();
    }
    const char end = 0;
    benchmark::DoNotOptimize(write(ends[1], &end, 1));
    // Joined before the ends are closed, as the thread reads from one of them until it sees the 0.
    reader.join();
    close(ends[0]);
    close(ends[1]);
}

} // namespace

YARDSTICK("a MIDI packet from its driver's thread to an outlet", packet_to_outlet,
          "a thread that reads a pipe", byte_to_reader, 3.0);
YARDSTICK("a MIDI packet through the ring", packet_through_ring, "juce::MidiMessageCollector",
          message_through_collector, 3.0);
YARDSTICK("a MIDI packet to 500 notein", packet_to_listeners, "500 calls by pointer",
          call_listeners, 3.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
