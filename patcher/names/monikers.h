// What edits say of a cord that may go and come back: its ends, and which boxes make their ports.
#pragma once

#include "patcher/boxes/box.h"

struct _dictionary;

struct CordEnd {
    symbol* box;
    long port;
    PortIds ids; // of the boxes inside that make ports, which may move
};

PortIds port_in(_dictionary* moniker, bool isoutlet);

// The caller's, for jpatcher_objectformoniker; null when memory runs out.
_dictionary* moniker_for_cord(const CordEnd& from, const CordEnd& to);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
