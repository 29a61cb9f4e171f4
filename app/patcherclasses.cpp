// Registers the classes of patchers, their views and windows, and of what stands in these.
#include "app/startup.h"
#include "patcher/startup.h"
#include "patcher/startupclasses.h"
#include "zub/jpatcher.h"

#include <utility>

void jpatcher_api_init() {
    static bool started;
    if (std::exchange(started, true))
        return;
    patcher_fillupcalls();
    fill_windowcalls();
#define X(initclass) initclass();
    PATCHER_CLASSES(X, X)
#undef X
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
