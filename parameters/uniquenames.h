// The names of parameters. Each is the only one of its name in a hub: the second "dial" becomes
// "dial[1]". Main thread.
#pragma once

#include "parameters/record.h"

struct param_hub;

struct uniquename {
    symbol* name;
    param_object* predecessor; // a parameter without an owner that has the name
};

param_object* param_named(_hashtab* names, symbol* name); // or null
uniquename param_uniquename(param_object* p, param_hub* hub, symbol* candidate);
symbol* param_firstname(param_object* p, _jpatcher* holder); // of one that has none yet

// Whether it belongs to another parameter, whose box or the file of its part is missing: mappings
// and settings wait for that one.
bool param_isawaited(param_object* p, const param_hub* hub, symbol* name);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
