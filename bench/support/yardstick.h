// Measures an operation against a yardstick, by turns in the same processes, so that a busy machine
// slows both. A benchmark file declares one at namespace level:
//
//     static void find_name(benchmark::State& state) {
//         for (auto _ : state)
//             benchmark::DoNotOptimize(gensym("frequency"));
//     }
//     static void find_in_map(benchmark::State& state) { ... }
//     YARDSTICK("gensym of a known text", find_name, "unordered_map", find_in_map, 1.0);
//
// prints: name, yardstick, ratio (operation's time / yardstick's time), limit. Above the limit the
// operation is too slow. The fifth argument is the limit; a sixth is the number of threads that run
// each side at once. Another thread always lives: without one the C library's locks cost nothing.
#pragma once

#include <benchmark/benchmark.h>

struct yardstick {
    const char* name;
    void (*operation)(benchmark::State&);
    const char* reference_name;
    void (*reference)(benchmark::State&);
    double limit;
    int threads = 1;
};

bool yardstick_add(const yardstick& entry);

#define YARDSTICK_JOIN(a, b) a##b
#define YARDSTICK_NAME(counter) YARDSTICK_JOIN(yardstick_, counter)
#define YARDSTICK(...)                                                                             \
    [[maybe_unused]] static const bool YARDSTICK_NAME(__COUNTER__) = yardstick_add({__VA_ARGS__})

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
