// The user gets what was asked for: all questions get their second answer, which is never that of
// Return and Escape.
#pragma once

#include "tests/support/keptdesktop.h"
#include "zub/quit.h"

class InsistingUser : KeptDesktop {
public:
    InsistingUser() {
        g_desktop.advise = [](void*, const char*, const char*, const char*, const char*,
                              const char*, long, long, long) -> long { return ADVISE_SECOND; };
    }
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
