// Dictionaries by name: what only the system itself uses.
#pragma once

#include "zub/dictobj.h"

extern "C" {
void dictobj_initclass();

// Whether dictobj_key_parse keeps quiet on the calling thread. Returns the state before.
bool dictobj_setsilent(bool silent);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
