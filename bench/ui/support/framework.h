// What must run before components and patchers are measured. Each may be called again.
#pragma once

#include "objects/builtin.h"
#include "tests/support/start_kernel.h"
#include "zub/clock.h"
#include "zub/eventcontext.h"
#include "zub/jpatcher.h"

#include <juce_gui_basics/juce_gui_basics.h>

inline void start_framework() {
    // Never ended: what JUCE keeps in static variables is gone before it would be.
    [[maybe_unused]] static auto* const juce = new juce::ScopedJuceInitialiser_GUI;
}

inline void start_patchers() {
    start_framework();
    [[maybe_unused]] static const bool started = [] {
        start_kernel();
        eventcontext_startup();
        scheduler_init();
        jpatcher_api_init();
        internals_initclass();
        return true;
    }();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
