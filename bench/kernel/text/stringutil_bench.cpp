// Quoting a plain name for a patcher file.
#include "bench/support/yardstick.h"
#include "zub/stringutil.h"

#include <string>

// Times slash followed by requote on a name, against one search of the same string for a
// semicolon, comma, quote, backslash or space. The name has none of them, so the search passes
// over all 22 characters.
static const std::string name = "granular-cloud.density";

static void write_name(benchmark::State& state) {
    static char buffer[32768];
    for (auto _ : state) {
        // After a zero from slash the name is copied here, so requote has it in the buffer.
        if (!slash(buffer, name.c_str()))
            strncpy_zero(buffer, name.c_str(), sizeof(buffer));
        requote(buffer);
        benchmark::DoNotOptimize(buffer);
    }
}

static void search_name(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(name.find_first_of(";,\"\\ "));
}

YARDSTICK("slash and requote of a plain name", write_name, "std::string, find_first_of",
          search_name, 1.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
