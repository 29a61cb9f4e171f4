// What the framework costs that plug-ins may link with: at each call, and at start-up.
#include "apibinding/binding.h"
#include "bench/support/yardstick.h"

#include <dlfcn.h>
#include <string>

namespace {

__attribute__((noinline)) void empty() {
    __asm__ volatile("");
}

void* framework() {
    static void* const code = dlopen(APIFRAMEWORK, RTLD_NOW | RTLD_LOCAL);
    return code;
}

void call(benchmark::State& state, void (*function)()) {
    void (*volatile called)() = function; // as a plug-in that found it by name
    for (auto _ : state)
        for (int i = 0; i < 100; ++i)
            called();
}

void through_framework(benchmark::State& state) {
    ((void (*)(void (*)()))dlsym(framework(), "fset_notify_free"))(empty);
    call(state, (void (*)())dlsym(framework(), "notify_free"));
}

void directly(benchmark::State& state) {
    call(state, empty);
}

void bind_all(benchmark::State& state) {
    // Its place is FOLDER/ZubAPI.framework/Contents/Linux/ZubAPI.so.
    static const std::string folder =
        std::string(APIFRAMEWORK).substr(0, std::string(APIFRAMEWORK).find("/ZubAPI.framework"));
    g_frameworkfolders[0] = folder.c_str();
    for (auto _ : state)
        machoglue_init();
}

void look_up(benchmark::State& state) {
    long count = 0;
    const api_slot* const slots = api_slots(&count);
    for (auto _ : state)
        for (long i = 0; i < count; ++i)
            benchmark::DoNotOptimize(dlsym(framework(), slots[i].setter));
}

} // namespace

YARDSTICK("a call through the framework", through_framework, "the direct call", directly, 1.8);
YARDSTICK("handing over all functions", bind_all, "dlsym of all setters", look_up, 1.2);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
