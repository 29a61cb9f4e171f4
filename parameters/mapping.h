// Which keys and MIDI messages set which parameters: what the rest of the program asks and tells.
// parameters/mapping/parameter_map.h holds the mappings themselves.
//
// Functions take any patcher and mean the one that holds the parameters. Main thread, except where
// it says otherwise.
#pragma once

#include "zub/atom.h"

struct _dictionary;
struct keyrecord;
struct param_object;

// A MIDI message from a port that feeds mappings.
struct _midi_eventnotification {
    uint8_t type; // 0 note off, 1 note on, 3 control change, 6 pitch bend
    uint8_t data1, data2;
    int64_t channel; // from 0, with the port's offset
    symbol* port;    // its name
    int16_t abbrev;  // of the port: 1 for "a"; 0 when it has no letter
};

extern "C" {
// Scheduler. 1 when a mapping used it, -1 for other types.
long parameter_map_global_midievent(const _midi_eventnotification* event);

// --- Files

// Replaces all mappings by the entry "parameter_map", if there is one. With `check`, only by those
// whose parameter is there.
void parameter_map_fromdictionary_direct(void* patcher, _dictionary* d, long check);
void parameter_map_appendtodictionary(void* patcher, _dictionary* d); // nothing without mappings
long parameter_map_iskeptby(void* patcher); // whether this one writes them

// --- What the parameters tell

void parameter_map_initpatcher(void* patcher);  // its hub is made
void parameter_map_leavepatcher(void* patcher); // another one holds its parameters now
void parameter_map_parameterchanged(void* patcher, const param_object* p, symbol* setting);
void parameter_map_parameterrenamed(void* patcher, symbol* from, symbol* to);
// The parameter goes, and its mappings wait for the next one of its name: a script may make its box
// anew. In an edit of `inside`, and while one is undone, only until that ends.
void parameter_map_parametergoes(void* patcher, const param_object* p, void* inside);
// The edit ends. Mappings without a parameter go, and undo brings them back.
void parameter_map_settle(void* patcher);
void parameter_map_valueof_set(void* patcher, symbol* name); // a new value. Any thread

// --- Learning: the next event of a type is mapped to the box that has the learning focus.

long parameter_map_mappingenabled(void* patcher, symbol* type, long on);
long parameter_map_ismapping(void* patcher, symbol** type); // `type` may be null
void parameter_map_setlearning_forparameter(void* patcher, symbol* name);
void parameter_map_setlearningfocus(void* patcher, void* box); // null: to none
void parameter_map_showlearning(void* patcher, void* view);    // which is new
long parameter_map_ismapped(void* patcher, symbol* type, symbol* name);
long parameter_map_iskeymapped(void* patcher, const keyrecord* key);
long parameter_map_deletemap_forsource(void* patcher, symbol* type, symbol* name);

void* parameter_map_showmappings(void* patcher); // makes the object that shows them, or null
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
