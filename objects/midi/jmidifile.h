// MIDI messages and their times in memory, and in Standard MIDI Files. An object of class
// "jmidifile" ("nobox"), which also answers messages named like these functions.
//
// Times are in milliseconds, results 0 or -1: then nothing has changed. It has no lock: one thread
// at a time.
#pragma once

#include "zub/base.h"

struct jmidifile;

struct _midifile_event {
    double time;
    long size;
    const uint8_t* data; // until the list changes
};

struct _midifile_byte {
    double time;
    uint8_t byte;
};

extern "C" {
void jmidifile_initclass();
jmidifile* jmidifile_new(); // freed with object_free
jmidifile* jmidifile_copy(const jmidifile* x);

long jmidifile_read(jmidifile* x, const char* name, long path);
// With `tracks` the tracks of the file that was read last stay, and what was recorded goes to the
// track of its channel; else all becomes one track.
long jmidifile_write(jmidifile* x, const char* name, long path, long tracks);

long jmidifile_getnumevents(const jmidifile* x);
long jmidifile_getevent(const jmidifile* x, long index, _midifile_event* event);

long jmidifile_delayevents(jmidifile* x, double delay);
void jmidifile_scaleevents(jmidifile* x, double factor);
long jmidifile_setinitialdelay(jmidifile* x, double delay); // of the first event alone
void jmidifile_clear(jmidifile* x);

// Makes messages from single bytes. The number of bytes of a message that this one ended, else 0.
long jmidifile_addbyte(jmidifile* x, const _midifile_byte* byte);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
