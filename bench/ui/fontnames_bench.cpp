// Filling the Fonts window's list of families, which happens once, on a thread.
#include "bench/support/yardstick.h"
#include "tests/support/start_kernel.h"
#include "ui/dialogs/FontPanelComponent.h"

#include <cstdlib>

static void list_families(benchmark::State& state) {
    start_kernel();
    juce::Font(13).getTypefacePtr(); // as any window has done before
    for (auto _ : state) {
        juce::StringArray all, fixed;
        FontNames::find(all, fixed);
        if (fixed.isEmpty())
            state.SkipWithError("no fonts were found");
    }
}

static void run_fclist(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(system("fc-list > /dev/null"));
}

YARDSTICK("families of all fonts, and which have a fixed width", list_families, "fc-list",
          run_fclist, 1.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
