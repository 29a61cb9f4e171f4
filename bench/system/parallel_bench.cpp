// Small shares of one job on all threads, against a parallel region of the compiler's own library.
#include "bench/support/yardstick.h"
#include "zub/object.h"
#include "zub/sysparallel.h"

#include <algorithm>

namespace {
constexpr int share = 500; // some microseconds

void work(double* sum) {
    double x = 1;
    for (int i = 0; i < share; ++i)
        benchmark::DoNotOptimize(x = x * 0.999 + 0.1);
    *sum = x;
}

double s_sums[SYSPARALLEL_MAX_WORKERS][8]; // each on a line of its own

int worker_count() {
    return int(std::min(sysparallel_processorcount(), 4l));
}

void run_task(benchmark::State& state) {
    const auto run = [](sysparallel_worker* worker) { work(s_sums[worker->id]); };
    sysparallel_task* const task =
        sysparallel_task_new(nullptr, (method)(void (*)(sysparallel_worker*))run, worker_count());
    for (auto _ : state)
        sysparallel_task_execute(task);
    object_free(task);
}

void run_region(benchmark::State& state) {
    const int count = worker_count();
    for (auto _ : state) {
#pragma omp parallel for num_threads(count) schedule(static, 1)
        for (int i = 0; i < count; ++i)
            work(s_sums[i]);
    }
}

YARDSTICK("parallel run of small shares", run_task, "OpenMP region", run_region, 1.5);
} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
