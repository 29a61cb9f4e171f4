// Filling the Fonts window's list of families, which happens once, on a thread.
#include "bench/support/yardstick.h"
#include "tests/support/start_kernel.h"
#include "ui/dialogs/FontPanelComponent.h"

#include <cstdlib>

static void list_families(benchmark::State& state) {
    start_kernel();
    for (auto _ : state) {
        juce::StringArray all, fixed;
        FontNames::find(all, fixed, [] { return false; });
        benchmark::DoNotOptimize(fixed.size());
    }
}

static void run_fclist(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(system("fc-list > /dev/null"));
}

YARDSTICK("families of all fonts, and which have a fixed width", list_families, "fc-list",
          run_fclist, 1.0);
