// What the files of the MIDI system share.
#pragma once

#include "objects/midi/heldkeys.h"
#include "objects/midi/packetring.h"
#include "objects/midi/sysmidi.h"
#include "zub/linklist.h"

#include <atomic>

class PortSettings;

struct sysmidi {
    object ob;
    PacketRing* ring; // guarded by the global scheduler's clock mutex
    _linklist* drivers;
    _linklist* ports[2]; // outputs, inputs
    _linklist* removed;  // ports that have gone: objects on other threads may still look at them
    PortSettings* settings;
    std::atomic<int32_t> outgoing_mappings;
    int16_t opened;
};

extern std::atomic<sysmidi*> g_sysmidi; // the one there is, or null

// A port as it is allocated. Drivers and objects see its first part.
struct portrecord {
    _midiportinfo info;
    // Of an input port, so that they can be let go when it vanishes. Guarded by the region in which
    // the global scheduler runs.
    heldkeys held;
    // Of an output port: the objects that began a note which wasn't ended, or pressed the pedal.
    std::atomic<const void*> holders[16][129];
    int8_t isinput;
    int8_t announced; // objects know that it is there
};

void release_held_keys(portrecord* port);
void let_go(_midiportinfo* port, const void* x); // an output port's that x holds; null: all

bool port_isdeleted(const _midiportinfo* port);

// The first port that passes the test, or null.
template <class Test> _midiportinfo* find_port(long isinput, Test test) {
    sysmidi* const x = g_sysmidi;
    void* found = nullptr;
    if (x)
        linklist_findfirst(
            x->ports[isinput != 0], &found,
            (method) + [](_midiportinfo* port, Test* passes) { return (long)(*passes)(port); },
            &test);
    return (_midiportinfo*)found;
}

template <class Call> void for_each_port(long isinput, Call call) {
    if (sysmidi* const x = g_sysmidi)
        linklist_funall(
            x->ports[isinput != 0],
            (method) +
                [](_midiportinfo* port, Call* each) {
                    (*each)(port);
                    return 0L;
                },
            &call);
}

template <class Call> void for_each_driver(Call call) {
    if (sysmidi* const x = g_sysmidi)
        linklist_funall(
            x->drivers,
            (method) +
                [](_sysmididriver* driver, Call* each) {
                    (*each)(driver);
                    return 0L;
                },
            &call);
}

void sysmidi_adddriver(sysmidi* x, _sysmididriver* driver);
long answers_message(void* x, symbol* selector);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
