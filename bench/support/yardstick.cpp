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

// Both sides take turns.
static times measure(const yardstick& entry) {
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
            ->MinTime(0.02)
            ->Repetitions(5);
    ShortestTimes reporter;
    benchmark::RunSpecifiedBenchmarks(&reporter);

    done = true;
    done.notify_all();
    second.join();
    return reporter.found;
}

// Runs this program once more, for the one entry. Its times come through a pipe.
static times measure_in_process(size_t index) {
    int ends[2];
    if (pipe(ends))
        return {};
    const std::string entry = std::to_string(index), result = std::to_string(ends[1]);
    const pid_t child = fork();
    if (child == 0) {
        close(ends[0]);
        // The threads of an OpenMP region spin otherwise, and take the processors from all others.
        setenv("OMP_WAIT_POLICY", "passive", 0);
        execl("/proc/self/exe", "bench", one_entry, entry.c_str(), result.c_str(), nullptr);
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

// Where a process has its stack and heap, and what others left there, can double the time of an
// operation. So each pass is a process of its own, and there are more until two in a row shortened
// neither side, for some seconds. The limit has no say in it: a ratio isn't better for having been
// measured more often.
static times measure_often(size_t index) {
    using namespace std::chrono_literals;
    const auto end = std::chrono::steady_clock::now() + 4s;
    times best;
    for (int pass = 0, steady = 0; steady < 2; ++pass) {
        if (pass > 1 && std::chrono::steady_clock::now() > end)
            break;
        const times now = measure_in_process(index);
        const bool shorter =
            now.operation < best.operation * 0.98 || now.reference < best.reference * 0.98;
        steady = shorter ? 0 : steady + 1;
        best = {std::min(best.operation, now.operation), std::min(best.reference, now.reference)};
    }
    return best;
}

static bool wanted(const yardstick& entry, int argc, char** argv) {
    return argc < 2 || std::any_of(argv + 1, argv + argc, [&](const char* part) {
               return std::strstr(entry.name, part) != nullptr;
           });
}

// Arguments: parts of the names to run; none runs all.
int main(int argc, char** argv) {
    if (argc == 4 && !std::strcmp(argv[1], one_entry)) {
        const int result = std::stoi(argv[3]);
        fcntl(result, F_SETFD, FD_CLOEXEC); // programs that the entry starts may outlive it
        const times found = measure(entries().at(std::stoul(argv[2])));
        return write(result, &found, sizeof found) != sizeof found;
    }
    bool failed = false;
    for (size_t i = 0; i < entries().size(); ++i) {
        const yardstick& entry = entries()[i];
        if (!wanted(entry, argc, argv))
            continue;
        const times found = measure_often(i);
        if (std::max(found.operation, found.reference) == times().operation) {
            std::fprintf(stderr, "%s: not measured\n", entry.name);
            failed = true;
            continue;
        }
        std::printf("%s\t%s\t%.2f\t%.2f\n", entry.name, entry.reference_name,
                    found.operation / found.reference, entry.limit);
        std::fflush(stdout);
    }
    return failed;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
