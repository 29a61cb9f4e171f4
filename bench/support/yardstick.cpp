#include "bench/support/yardstick.h"

#include "zub/class.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <map>
#include <string>
#include <thread>
#include <vector>

static std::vector<yardstick>& entries() {
    static std::vector<yardstick> list;
    return list;
}

bool yardstick_add(const yardstick& entry) {
    entries().push_back(entry);
    return true;
}

// Keeps the shortest time of each side: what disturbs a run only ever makes it longer.
class ShortestTimes : public benchmark::BenchmarkReporter {
public:
    std::map<std::string, double> times;

    bool ReportContext(const Context&) override { return true; }

    void ReportRuns(const std::vector<Run>& runs) override {
        for (const Run& run : runs) {
            if (run.error_occurred)
                std::fprintf(stderr, "%s: %s\n", run.run_name.function_name.c_str(),
                             run.error_message.c_str());
            if (run.error_occurred || run.run_type != Run::RT_Iteration)
                continue;
            double& best = times.try_emplace(run.run_name.function_name, 1e300).first->second;
            best = std::min(best, run.GetAdjustedRealTime());
        }
    }
};

static bool wanted(const yardstick& entry, int argc, char** argv) {
    return argc < 2 || std::any_of(argv + 1, argv + argc, [&](const char* part) {
               return std::strstr(entry.name, part) != nullptr;
           });
}

// Arguments: parts of the names to run; none runs all.
int main(int argc, char** argv) {
    systhread_init();
    mess_init();
    utils_init();
    obex_init();

    std::atomic<bool> done = false;
    std::thread second([&] { done.wait(false); });

    std::string options[] = {"bench", "--benchmark_enable_random_interleaving=true"};
    char* option_pointers[] = {options[0].data(), options[1].data(), nullptr};
    int option_count = 2;
    benchmark::Initialize(&option_count, option_pointers);

    std::vector<yardstick> chosen;
    for (const yardstick& entry : entries())
        if (wanted(entry, argc, argv))
            chosen.push_back(entry);
    for (size_t i = 0; i < chosen.size(); ++i) {
        const std::string id = std::to_string(i);
        for (auto [side, function] :
             {std::pair("a", chosen[i].operation), {"b", chosen[i].reference}})
            benchmark::RegisterBenchmark((side + id).c_str(), function)
                ->Threads(chosen[i].threads)
                ->UseRealTime()
                ->MinTime(0.05)
                ->Repetitions(5);
    }
    ShortestTimes reporter;
    if (!chosen.empty())
        benchmark::RunSpecifiedBenchmarks(&reporter);

    bool failed = false;
    for (size_t i = 0; i < chosen.size(); ++i) {
        const auto own = reporter.times.find("a" + std::to_string(i));
        const auto reference = reporter.times.find("b" + std::to_string(i));
        if (own == reporter.times.end() || reference == reporter.times.end()) {
            std::fprintf(stderr, "%s: not measured\n", chosen[i].name);
            failed = true;
            continue;
        }
        std::printf("%s\t%s\t%.2f\t%.2f\n", chosen[i].name, chosen[i].reference_name,
                    own->second / reference->second, chosen[i].limit);
    }
    done = true;
    done.notify_all();
    second.join();
    return failed;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
