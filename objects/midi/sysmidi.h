// MIDI drivers and their ports.
#pragma once

#include "zub/midiport.h"

extern "C" {
void sysmidi_initclass();
void sysmidi_ui_initclass();
void sysmidi_createinstance();
void sysmidi_initdrivers();
void sysmidi_setup(); // shows the window with ports and devices

// --- Any thread

void sysmidi_sendbytes(_midiportinfo* port, long count, long byte1, long byte2, long byte3);
long sysmidi_has_outgoing_mapping(); // an output port takes feedback of mappings
// A null-terminated array that the caller frees with sysmem_freeptr, disabled ports included.
// Returns their number.
long sysmidi_getindexedports(long isinput, _midiportinfo*** ports);

void sysmidi_openports(void* context); // something uses MIDI now
}
