// What edits say of a cord that may go and come back: its ends, and which boxes make their ports.
#pragma once

#include "zub/symbol.h"

struct _dictionary;

struct CordEnd {
    symbol* box;
    long port;
    symbol* portid; // of the box inside that makes the port, which may move; or null
};

// The caller's, for jpatcher_objectformoniker; null when memory runs out.
_dictionary* moniker_for_cord(const CordEnd& from, const CordEnd& to);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
