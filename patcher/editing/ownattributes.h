// Attributes that users have given to single boxes, which the inspector adds and removes.
#pragma once

#include "zub/atom.h"

extern "C" {
// In an open transaction, before (0) and after (1) one of them is added, changed or removed.
long jpatchercontroller_saveownattr(void* controller, long which, long count, const atom* objects,
                                    symbol* name);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
