#include "bench/support/yardstick.h"

#include "zub/class.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <string>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <utility>
#include <vector>

constexpr const char* one_entry = "--entry"; // how this program calls itself

static std::vector<yardstick>& entries() {
    static std::vector<yardstick> list;
    return list;
}

bool yardstick_add(const yardstick& entry) {
    entries().push_back(entry);
    return true;
}

namespace {

struct times { // ns
    double operation = 1e300, reference = 1e300;
};

// Keeps the shortest time of each side: what disturbs a run only ever makes it longer.
class ShortestTimes : public benchmark::BenchmarkReporter {
public:
    times found;

    bool ReportContext(const Context&) override { return true; }

    void ReportRuns(const std::vector<Run>& runs) override {
        for (const Run& run : runs) {
            if (run.error_occurred)
                std::fprintf(stderr, "%s\n", run.error_message.c_str());
            if (run.error_occurred || run.run_type != Run::RT_Iteration)
                continue;
            double& best =
                run.run_name.function_name == "reference" ? found.reference : found.operation;
            best = std::min(best, run.GetAdjustedRealTime());
        }
    }
};

} // namespace

// Both sides take turns. Short samples find the moments in which nothing else runs.
static times measure(const yardstick& entry, int samples) {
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
    for (auto [side, function] :
         {std::pair("operation", entry.operation), {"reference", entry.reference}})
        benchmark::RegisterBenchmark(side, function)
            ->Threads(entry.threads)
            ->UseRealTime()
            ->MinTime(0.1 / samples)
            ->Repetitions(samples);
    ShortestTimes reporter;
    benchmark::RunSpecifiedBenchmarks(&reporter);

    done = true;
    done.notify_all();
    second.join();
    return reporter.found;
}

// Runs this program once more, for the one entry. Its times come through a pipe.
static times measure_in_process(size_t index, int samples) {
    int ends[2];
    if (pipe(ends))
        return {};
    const std::string entry = std::to_string(index), count = std::to_string(samples),
                      result = std::to_string(ends[1]);
    const pid_t child = fork();
    if (child == 0) {
        close(ends[0]);
        // The threads of an OpenMP region spin otherwise, and take the processors from all others.
        setenv("OMP_WAIT_POLICY", "passive", 0);
        execl("/proc/self/exe", "bench", one_entry, entry.c_str(), count.c_str(), result.c_str(),
              nullptr);
        _exit(127);
    }
    close(ends[1]);
    times found;
    if (read(ends[0], &found, sizeof found) != sizeof found)
        found = {};
    close(ends[0]);
    waitpid(child, nullptr, 0);
    return found;
}

// Processors change their speed from one moment to the next, and where a process has its stack and
// heap can double the time of an operation. So the ratio is the median over several processes, each
// of which measures both sides in turns. Long operations get fewer. Nothing measured gives 0.
static double median_ratio(size_t index) {
    using namespace std::chrono_literals;
    const auto start = std::chrono::steady_clock::now();
    std::vector<double> ratios;
    int samples = 5; // each prepares its operation anew, which may take long
    while (ratios.size() < 9) {
        const times found = measure_in_process(index, samples);
        if (std::max(found.operation, found.reference) == times().operation)
            return 0;
        ratios.push_back(found.operation / found.reference);
        const auto passed = std::chrono::steady_clock::now() - start;
        if (ratios.size() == 1 && passed < 1s)
            samples = 25;
        if (ratios.size() > 2 && passed > 4s)
            break;
    }
    const auto middle = ratios.begin() + ratios.size() / 2;
    std::nth_element(ratios.begin(), middle, ratios.end());
    return *middle;
}

static bool wanted(const yardstick& entry, int argc, char** argv) {
    return argc < 2 || std::any_of(argv + 1, argv + argc, [&](const char* part) {
               return std::strstr(entry.name, part) != nullptr;
           });
}

// Arguments: parts of the names to run; none runs all.
int main(int argc, char** argv) {
    if (argc == 5 && !std::strcmp(argv[1], one_entry)) {
        const int result = std::stoi(argv[4]);
        fcntl(result, F_SETFD, FD_CLOEXEC); // programs that the entry starts may outlive it
        const times found = measure(entries().at(std::stoul(argv[2])), std::stoi(argv[3]));
        return write(result, &found, sizeof found) != sizeof found;
    }
    bool failed = false;
    for (size_t i = 0; i < entries().size(); ++i) {
        const yardstick& entry = entries()[i];
        if (!wanted(entry, argc, argv))
            continue;
        const double ratio = median_ratio(i);
        if (ratio == 0) {
            std::fprintf(stderr, "%s: not measured\n", entry.name);
            failed = true;
            continue;
        }
        std::printf("%s\t%s\t%.2f\t%.2f\n", entry.name, entry.reference_name, ratio, entry.limit);
        std::fflush(stdout);
    }
    return failed;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
