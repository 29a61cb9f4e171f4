// The letter, the offset and the switches of each port, which outlive the program in a file for
// each driver. A device that isn't there keeps its own until it comes back.
//
// Main thread.
#pragma once

#include "zub/binbuf.h"
#include "zub/dictionary.h"
#include "zub/mididriver.h"
#include "zub/qelem.h"

#include <vector>

class PortSettings {
public:
    PortSettings();
    ~PortSettings();
    PortSettings(const PortSettings&) = delete;

    void read(_sysmididriver* driver); // once, after the driver's "setup"
    // Hands the settings of each driver that was read to the thread that writes. It changes what is
    // new in the file: another running program may have written it, too. The program may be killed,
    // so this runs soon after each change.
    void write();
    void writeSoon();

    // A new port gets what it had before, else the first free letter and offset. Until its driver's
    // file was read it gets nothing, or it might take a letter that another one had.
    void settle(_midiportinfo* port, long isinput);
    void remember(const _midiportinfo* port, long isinput); // it goes

    // The ports that are there have the first numbers now: those of absent devices come behind.
    void numberAbsent(long isinput, long present);

    // A line of a driver's file names this port. What it says of an absent one is kept: the record
    // to store it in, or null when no file is being read.
    struct saved {
        symbol* driver;
        symbol* name;
        long isinput;
        int16_t abbrev, offset;
        int8_t enabled, mapping, dynamic;
    };
    saved* line(symbol* name, long isinput);

private:
    struct key {
        symbol* name;
        long isinput;
        bool operator==(const key&) const = default;
    };
    bool is_taken(int16_t saved::*what, int16_t value, long isinput) const;
    void number(_midiportinfo* port, long isinput) const;
    _dictionary* describe(_sysmididriver* driver) const; // its file; null without memory

    std::vector<saved> absent;
    std::vector<key> named;            // in the file that is being read
    std::vector<_midiportinfo*> fresh; // whose numbers don't count yet
    std::vector<symbol*> ready;        // drivers whose files were read
    _sysmididriver* reading = nullptr;
    qelem* soon;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
