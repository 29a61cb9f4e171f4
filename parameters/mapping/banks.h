// The parameters of a device in banks of eight, as hardware shows them. Only hubs of devices in the
// Rondo host have banks; for others every call finds nothing and does nothing.
//
// Banks are numbered from 0, without gaps: where nobody has made one, an empty bank stands in.
//
// Main thread. Changes answer 0, or -1 and change nothing. `box` is who asks, and may be null.
#pragma once

#include "parameters/hub.h"

#include <memory>
#include <vector>

constexpr long PARAMETERBANK_SIZE = 8;

struct parameterbank {
    long index;
    symbol* name;                      // the empty symbol: it has none
    symbol* slots[PARAMETERBANK_SIZE]; // long names, or "-"
    bool isgap;
};

extern "C" {
// --- With undo these come from the controller, which tells the window at once. Index -1 appends.
// Names fill the places from the first on; or each follows the number of its place.

long param_banks_newbank_fromcontroller(param_hub* hub, void* box, long index, symbol* name,
                                        long count, const atom* names);
long param_banks_editbank_fromcontroller(param_hub* hub, void* box, long index, symbol* name,
                                         long count, const atom* names);
long param_banks_deletebank_fromcontroller(param_hub* hub, void* box, long index);
// As it was, also a gap: where its index says, or in place of the one that is there.
void param_banks_putback_fromcontroller(param_hub* hub, const parameterbank* bank, long inserts);

// --- As the hub's messages. Window and device hear of them a little later.

long param_banks_newbank(param_hub* hub, void* box, long index, symbol* name, long count,
                         const atom* names);
long param_banks_editbank(param_hub* hub, void* box, long index, symbol* name, long count,
                          const atom* names);
long param_banks_deletebank(param_hub* hub, void* box, long index);

// --- Questions

long param_banks_getbankcount(param_hub* hub);
symbol* param_banks_getbankname(param_hub* hub, long index);
long param_banks_getbankparameters(param_hub* hub, long index, long count, int32_t* indices);
long param_banks_getbankparamnames(param_hub* hub, long index, long count, atom* names);
long param_banks_isgap(param_hub* hub, long index);

// --- For the hub

void param_banks_parameterrenamed(param_hub* hub, symbol* from, symbol* to);
_dictionary* param_banks_todictionary(param_hub* hub); // the caller's; empty without banks
void param_banks_showbankswindow(param_hub* hub);
void param_banks_addmessages(zubclass* hubclass);
}

const std::vector<parameterbank>& param_banks_getbanks(param_hub* hub); // in order

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
