// How MIDI drivers bring ports and messages into the program.
//
// A driver is a plug-in in the folder "mididrivers" beside the program's bundle, "Zub 8.app". It
// registers a class of its own name among the "box" classes, whose instances begin with a
// _sysmididriver. The program makes one when it starts, while "#SM_DI" is bound to the MIDI system,
// and sends it these messages (declare them ATYPE_CANT; all on the main thread):
//
//   mididriverinfo    (): fill in the record. Leave `valid` at 0 to be freed again
//   setup             (void* system): make the ports that are there
//   openports         (): once, when something uses MIDI: open them
//   stop              (): no more packets. The program ends
//   portenable        (_midiportinfo* port, long before): it was switched on or off
//   setupdialog       (): show your own settings
//   saveprefs         (symbol* receiver, binbuf* buffer): append messages to yourself, which begin
//                     with the receiver. They come back after "setup" at the next start
//   createinport, createoutport   (symbol*, long, atom*): a name, and perhaps your own; declare
//                     these two ATYPE_GIMME
//   deleteinport, deleteoutport   (_midiportinfo* port, long isinput, int16_t* deleted): set
//                     `*deleted` when the port may go
//
// Leave out what you don't need, but for the first two and "saveprefs". Other messages reach a
// driver through "driver" to the MIDI system. When ports have come or gone, tell it:
// object_notify(x, gensym("driverchanged"), NULL).
#pragma once

#include "zub/base.h"
#include "zub/midiport.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct _sysmididriver {
    object ob;
    symbol* name; // as in the box "midiin"'s menus, and in the name of its settings file
    int8_t valid;
    // Sends 1 to 3 bytes to a port. Any thread.
    void (*output)(void* driver, _midiportinfo* port, long count, long byte1, long byte2,
                   long byte3);
} _sysmididriver;

ZUB_STATIC_ASSERT(offsetof(_sysmididriver, valid) == 40);
ZUB_STATIC_ASSERT(offsetof(_sysmididriver, output) == 48);

enum { MIDIPORT_ENABLED = 1, MIDIPORT_DYNAMIC = 2, MIDIPORT_PERSISTENT = 4 };

void* sysmidi_getinstance(void); // the MIDI system, or null

// --- Ports. Records belong to the MIDI system and stay valid until the program ends.

int64_t sysmidi_uniqueid(void); // any thread
_midiportinfo* sysmidi_createport(int64_t id, int64_t driverref, symbol* name, void* driver,
                                  long isinput, long flags);
// Takes away the ports whose `deleted` you have set.
void sysmidi_deletemarked(long isinput);

// Null when there is none. Any thread.
_midiportinfo* sysmidi_nametoport(symbol* name, long isinput);
_midiportinfo* sysmidi_idtoport(int64_t id, long isinput);
_midiportinfo* sysmidi_data1toport(int64_t data1, long isinput);
symbol* sysmidi_indextoname(long index, long isinput);
void sysmidi_iterate(void (*function)(_midiportinfo* port, void* argument), void* argument,
                     long isinput);
long sysmidi_numinports(void); // never less than 1
long sysmidi_numoutports(void);

// --- Packets. Any thread. One message each, or a piece of a system-exclusive one. `time` is in
// milliseconds of the scheduler; with `stamp` the packet gets the time at which it is read.
void sysmidi_enqbigpacket(_midiportinfo* port, const uint8_t* bytes, long length, long stamp,
                          double time);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
