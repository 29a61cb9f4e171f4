// Which keys and MIDI messages set which parameters.
#pragma once

#include "zub/base.h"

struct _dictionary;

// A MIDI message from a port that feeds mappings.
struct _midi_eventnotification {
    uint8_t type; // 0 note off, 1 note on, 3 control change, 6 pitch bend
    uint8_t data1, data2;
    int64_t channel; // from 0, with the port's offset
    symbol* port;    // its name
    int16_t abbrev;  // of the port: 1 for "a"; 0 when it has no letter
};

extern "C" {
long parameter_map_global_midievent(const _midi_eventnotification* event); // scheduler
void parameter_map_fromdictionary_direct(void* patcher, _dictionary* d, long check);
void parameter_map_appendtodictionary(void* patcher, _dictionary* d);
void parameter_map_initpatcher(void* patcher);               // whose hub is made
void parameter_map_valueof_set(void* patcher, symbol* name); // that parameter has a new value
void* parameter_map_showmappings(void* patcher); // makes the object that shows them, or null
}
