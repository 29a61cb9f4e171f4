// The record of a time value, and what joins the time values of one owner.
#pragma once

#include "zub/timevalue.h"

#include <unordered_map>
#include <vector>

struct timevalue {
    object ob;
    double ticks;
    double ms;
    double samples; // of values in samples: ms follows the sample rate
    double lookahead;
    symbol* unit;
    symbol* attribute; // null: none
    long flags;
    void* owner;
    void* reportedowner;
    method function;
    struct clock* clock;  // these two only with TIME_CLOCKS
    itmclock* positioned; // at a position of the transport
    symbol* eventlist;
    symbol* listened; // an attribute of the owner that is kept equal to the value in ms
    double next;      // when the owner may be called again, in ms or ticks
    timevalue* quantize;
    bool defer;
    bool pending;
    itm_barbeatunits record;
    symbol* setclock;
    std::vector<atom>* minimum; // null: none
};

// States among the flags.
constexpr long TIME_ISFIXED = 0x40;
constexpr long TIME_HASRECORD = 0x2000; // the value was given in bars, beats and units

// Of an owner, which holds it under "time".
struct timeinterface {
    object ob;
    std::unordered_map<symbol*, timevalue*>* values; // by attribute
    itm* transport;
};

timeinterface* timeinterface_get(void* owner, bool make);
void time_telllistener(timevalue* t); // the attribute that is kept equal to the value in ms
// After another unit or transport has come, in which "next" says nothing. What waits comes at once.
void time_countanew(timevalue* t);
// Without telling the owner. -1 when the atoms are no time, or less than the minimum.
long time_store(timevalue* t, long argc, const atom* argv);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
