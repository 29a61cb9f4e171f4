// MIDI ports and packets, as drivers, MIDI objects and the scheduler share them.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// What is being dispatched on an input port. Written by the scheduler while it delivers a packet.
typedef struct midiparse {
    int64_t kind;    // of the last status byte: (status >> 4) & 7
    int64_t channel; // of the last status byte, with the port's offset
    int64_t insysex;
    int64_t length;
    const uint8_t* bytes;
} midiparse;

typedef struct _midiportinfo {
    symbol* name;
    void* driver;
    int64_t driverref;
    int64_t id;     // never 0
    int16_t abbrev; // 1 to 26 are the letters
    int16_t offset; // of the channel numbers
    int8_t enabled;
    int8_t dynamic;
    int8_t persistent;
    int8_t deleted;
    int64_t data1;
    int64_t displayflags;
    int64_t reserved;
    midiparse parse;
    int8_t mapping;
} _midiportinfo;

ZUB_STATIC_ASSERT(offsetof(_midiportinfo, abbrev) == 32);
ZUB_STATIC_ASSERT(offsetof(_midiportinfo, parse) == 64);
ZUB_STATIC_ASSERT(offsetof(_midiportinfo, mapping) == 104);
ZUB_STATIC_ASSERT(sizeof(_midiportinfo) == 112);

typedef struct midipacketheader {
    _midiportinfo* port;
    uint8_t flags; // 0x80: stamp the packet with the scheduler's time when it is read
    uint8_t reserved[7];
    int64_t length;
    double time;
} midipacketheader;

ZUB_STATIC_ASSERT(sizeof(midipacketheader) == 32);

typedef struct midipacketbuffer {
    uint8_t bytes[16]; // of a packet that fits
    uint8_t* block;    // else a block of its own, freed with sysmem_freeptr after delivery
} midipacketbuffer;

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
