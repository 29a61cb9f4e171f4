// Which keys and MIDI messages set which parameters.
#pragma once

#include "zub/base.h"

struct _dictionary;

extern "C" {
void parameter_map_fromdictionary_direct(void* patcher, _dictionary* d, long check);
void parameter_map_appendtodictionary(void* patcher, _dictionary* d);
void parameter_map_initpatcher(void* patcher);               // whose hub is made
void parameter_map_valueof_set(void* patcher, symbol* name); // that parameter has a new value
void* parameter_map_showmappings(void* patcher); // makes the object that shows them, or null
}
