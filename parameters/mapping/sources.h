// What can move a parameter: the types of sources, and the names of single ones.
//
// A source has a stored name, from its most specific field to its type
// ("7.ctrl.0.chan.1.port.midi", "0.modifiers.-2.code.key"), and one that people read and type
// ("CC#7/1/a", "<space>"). One that names no port means the channel of whichever port has it.
//
// Sources are registered at start-up. Events come on the main thread, or within the region in which
// the scheduler runs its clocks.
#pragma once

#include "parameters/mapping/parameter_map.h"
#include "zub/geometry.h"

struct _parameter_map_source {
    void* source; // the object that implements the type, with the messages of these names
    symbol* type;
    uint32_t flags; // of its events
    _jrgba color;   // while it is learned

    symbol* (*getreadablename)(void* source, symbol* name);
    symbol* (*setreadablename)(void* source, symbol* text); // null when the text names no source
    // How a value becomes one of the parameter. 0 when there is something to set. May be null.
    long (*custommap)(void* source, const _parameter_mapinfo* m, double value, double* out);
    // Whether an event comes from the mapping's source. Null: the names have to be the same.
    long (*isequal)(void* source, symbol* stored, symbol* event);
};

extern "C" {
void parameter_map_global_new(); // registers the types "midi" and "key"
// 0 or -1.
long parameter_map_global_doregister(void* source, symbol* type, uint32_t flags);
const _parameter_map_source* parameter_map_global_getsource(const symbol* type); // or null
long parameter_map_global_verify_srctype(const symbol* type);
symbol* parameter_map_readablesrcname_fromsrcname(symbol* type, symbol* name);

// Offers an event to every patcher. 1 when a mapping used it, 2 when there is no such type.
// `flags` -1: those of the type. `anyport`: the name without the port, if it has one.
long parameter_map_global_sourceevent_flags(symbol* type, symbol* name,
                                            const _midi_eventnotification* midi, long raw,
                                            double value, long flags, symbol* anyport = nullptr);

// --- MIDI: see midisource.cpp

void parameter_map_source_midi_initclass();
symbol* parameter_map_source_midi_getreadablename(void* source, symbol* name);
symbol* parameter_map_source_midi_setreadablename(void* source, symbol* text);

// --- Keys: see keysource.cpp. A code is below 0 for special keys, else that of a US keyboard's
// key, and from 128 on a character that no such key types.

void parameter_map_source_key_initclass();
void parameter_map_source_key_listen(); // to the keyboard, from the first mapping on
long parameter_map_source_key_newevent_keycode(long code, long modifiers, long down);
symbol* parameter_map_source_key_getreadablename(void* source, symbol* name);
symbol* parameter_map_source_key_setreadablename(void* source, symbol* text);
symbol* parameter_map_keysourcename(long code, long modifiers);
}

std::vector<symbol*> parameter_map_types(); // as they were registered

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
