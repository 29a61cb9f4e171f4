// The MIDI system: drivers, their ports, and the packets on their way to the scheduler. What
// drivers call stands in zub/mididriver.h.
//
// `isinput` chooses between the input ports and the output ports. Without a MIDI system everything
// answers 0 or null. Main thread, but where a comment says otherwise.
#pragma once

#include "zub/mididriver.h"

extern "C" {
// --- Start-up, in this order, and the end.
void sysmidi_initclass();
void sysmidi_ui_initclass();
void sysmidi_createinstance();
void sysmidi_initdrivers();
void sysmidi_stop(); // saves the settings of all ports and stops the drivers

void sysmidi_setup(); // shows the window with ports and devices

// --- For the scheduler's poll.
long sysmidi_haspacket();                                                   // any thread
long sysmidi_rcvpacket(midipacketheader* header, midipacketbuffer* buffer); // -1: there was none

// --- Output. Any thread: nothing is queued.
void sysmidi_sendbytes(_midiportinfo* port, long count, long byte1, long byte2, long byte3);
// A channel message that an object has sent: the notes that it began are its own, until somebody
// ends them. sysmidi_letgo ends those that are left, unless another object takes them over: false
// when there were none.
void sysmidi_sentfor(const void* x, _midiportinfo* port, long status, long number, long value);
void sysmidi_letgo(const void* x);
bool sysmidi_takeover(const void* x, const void* former);

// --- Questions. Any thread.
long sysmidi_usingdriver();
long sysmidi_hasdriver();
long sysmidi_inchans(); // 16 for each port, and never less
long sysmidi_outchans();
long sysmidi_has_outgoing_mapping(); // an output port takes feedback of mappings

// Its name, when the port of that id has gone; else null.
symbol* sysmidi_removedname(int64_t id, long isinput);

// Which port that is. Any thread: output objects look for the port of a new channel.
_midiportinfo* sysmidi_abbrevtoport(long abbrev, long isinput);
_midiportinfo* sysmidi_offsettoport(long offset, long isinput);
// With `partial` a part of its name does, too.
_midiportinfo* sysmidi_nametoport_flags(symbol* name, long isinput, long partial);

long sysmidi_idtooffset(int64_t id, long isinput);

// These leave out ports that are about to be deleted. Any thread for these two.
_midiportinfo* sysmidi_indextoport(long index, long isinput);
long sysmidi_porttoindex(_midiportinfo* port, long isinput); // or -1
// A null-terminated array that the caller frees with sysmem_freeptr, disabled ports included.
// Returns their number.
long sysmidi_getindexedports(long isinput, _midiportinfo*** ports);

struct _linklist* sysmidi_getinports();
struct _linklist* sysmidi_getoutports();

// The id of the port that a name or a letter stands for. 0 for "none" and "all". For other texts
// `*found` stays 0 and the first port's id is the answer, or -1 when there is no port. Any thread.
int64_t sysmidi_parseport(symbol* name, long isinput, int16_t* abbrev, int8_t* found);

void sysmidi_listinfo(); // posts all ports

// --- Changes

// Something uses MIDI now. `context` is the host's side of a patcher that runs in another program,
// which brings its own ports; else null.
void sysmidi_openports(void* context);
void sysmidi_doportenable(_midiportinfo* port, long on);
void sysmidi_domappingenable(_midiportinfo* port, long on, long isinput);
void sysmidi_updateobjects(_midiportinfo* port, long isinput); // they follow a port that changed
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
