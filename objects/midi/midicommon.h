// What all objects that receive or send MIDI share: the port that they follow, and how arguments,
// messages and menus name it.
//
// Main thread for making, freeing and menus; other messages on any thread.
#pragma once

#include "objects/midi/sysmidi.h"
#include "objects/object_class.h"
#include "zub/bus.h"
#include "zub/clock.h"

#include <vector>

// How an object found its port, or waits for one, under the name that it showed.
struct formerport {
    symbol* name; // null: there is nothing to go back to
    symbol* missing;
    symbol* chosen;
    int64_t portnum;
    int16_t abbrev;
    int8_t portmode;
};

struct midicommon {
    object ob;
    through* bus; // of the input objects of its class
    int64_t isinput;
    int64_t portnum;   // id + 1 of a port that was named; 0 while the object finds its own
    scheduler* sched;  // on which its bus calls it
    symbol* missing;   // the port that it was given, until it is there
    symbol* typed;     // what "name" said when the text of its box had made it
    symbol* chosen;    // since then; null: still that
    formerport former; // before "name" was set: undo sets only the name again
    int16_t channel;   // with the offset of a named port
    int16_t abbrev;
    int16_t savedabbrev; // the letter that was typed as its argument
    int8_t matchport;    // deaf and mute without exactly the port it names
    int8_t raw;          // handles all bytes of its port

    // Input objects look at these for each message of their bus, and most often at no more than
    // them and what follows in their own records.
    int8_t enabled;
    int8_t portmode; // without a port: one of the following
    void* context;   // the host's side of a patcher that runs in another program, else null
    _midiportinfo* port;
};

enum { PORTMODE_BYCHANNEL = -1, PORTMODE_NONE = 0, PORTMODE_ALL = 1 };

// The arguments of a box: [port] [number] [number] @attribute value...
struct midiargs {
    int64_t portid = 0;
    long numbers[2] = {0, 0};
    long count = 0; // of the arguments behind the port, without attributes
    int16_t abbrev = 0;
    int8_t found = 0; // such a port is there
    symbol* portname = nullptr;
    bool matchport = false;
};

// Makes an object: reads the arguments, calls `make` with them, then sets the attributes. Null, and
// an error in the console, for arguments that are no integers.
void* getmidiargs(void* (*make)(const midiargs& arguments), long isinput, symbol* classname,
                  long argc, atom* argv);

// The rest of an object that was just allocated. `channel` is its argument, as it was given.
void midicommon_setup(midicommon* x, const midiargs& arguments, long channel, long isinput);
void midicommon_free(midicommon* x);

// Asks the host for the port, if there is one and it hasn't told yet. The port, or null.
_midiportinfo* midicommon_askport(midicommon* x);
inline _midiportinfo* midicommon_getport(midicommon* x) {
    return x->context ? midicommon_askport(x) : x->port;
}

// What "inportupdate" and the like tell: its port changed or went, another one took its letter, or
// the one that it waits for came.
void midicommon_portchanged(midicommon* x, _midiportinfo* changed);

// Ends the notes of an output object once the edit is over, unless a cord leads to it by then.
void midicommon_letgolater(midicommon* x);

// What messages have set, and what an object keeps when an edit makes it anew: whether it is
// enabled, the name of the port that it has or waits for, whether somebody named that, and who
// holds its notes, in which edit. Classes that have more values add them behind these.
constexpr int MIDICOMMON_VALUES = 5;
std::vector<atom> midicommon_values(midicommon* x);
void midicommon_takevalues(midicommon* x, const atom* values);
void midicommon_keepvalues(zubclass* c);

// The messages and attributes of every class. Menus come with midicommon_ui_initclasses.
void midicommon_addcommon(zubclass* c, bool isinput);

// The bus that brings "input" to all input objects of a class, and its name. The classes make them.
through* midicommon_newbus(const char* classname);
symbol* midicommon_getsymbol(const char* classname);

// The flags with which MIDI is sent over a bus. Inside another program's bundle, members that can't
// be called at once are skipped.
long midicommon_crossing();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
