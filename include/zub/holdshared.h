// For objects that set what others share, as a tempo: see "holdshared" in externals/README.md.
#pragma once

#include "zub/eventcontext.h"

#include <stdbool.h>

// Whether what comes now is sent by a patcher that an edit lets begin anew, and sets nothing.
// `held`: what the last "holdshared" has left. Any thread, though only the main thread loads, and
// looks at it.
static inline bool shared_isheld(const bool* held) {
    return eventcontext_isloading() && *held;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
