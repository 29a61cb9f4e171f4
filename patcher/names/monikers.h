// What edits say of a cord that may go and come back: its ends, and which boxes make their ports.
#pragma once

#include "zub/symbol.h"

struct _dictionary;

// The caller's, for jpatcher_objectformoniker; null when memory runs out. Without a patcher it has
// the numbers of the ports only.
_dictionary* moniker_for_cord(void* patcher, symbol* from, long outlet, symbol* to, long inlet);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
