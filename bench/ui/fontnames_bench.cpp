// Filling the Fonts window's list of families, which happens once, on a thread.
#include "bench/support/yardstick.h"
#include "tests/support/start_kernel.h"
#include "ui/dialogs/FontPanelComponent.h"

#include <cstdlib>
#include <sys/wait.h>
#include <unistd.h>

static void list_families(benchmark::State& state) {
    start_kernel();
    // The program keeps fonts that it has opened, so each time is the first one of a process.
    for (auto _ : state) {
        const pid_t child = fork();
        if (child == 0) {
            juce::StringArray all, fixed;
            FontNames::find(all, fixed);
            _exit(fixed.isEmpty());
        }
        int status = -1;
        waitpid(child, &status, 0);
        if (status)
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
