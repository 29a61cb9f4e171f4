// Asking for a theme's colours, as each paint does.
#include "bench/support/yardstick.h"
#include "tests/support/start_kernel.h"
#include "zub/jcolor.h"
#include "zub/symbol.h"

#include <string>
#include <unordered_map>
#include <vector>

namespace {

// As many colours as a theme has; a paint asks for a few dozen of them, in no order.
const std::vector<symbol*>& names() {
    static const std::vector<symbol*> all = [] {
        std::vector<symbol*> names;
        for (int i = 0; i < 134; ++i)
            names.push_back(gensym(("colour" + std::to_string(i * 7919 % 134)).c_str()));
        return names;
    }();
    return all;
}

void ask_by_name(benchmark::State& state) {
    start_kernel();
    const _jrgba some = {0.1, 0.2, 0.3, 1};
    for (symbol* name : names())
        jcolor_new(name, &some, nullptr, JCOLOR_SINGLE, nullptr, nullptr);
    size_t i = 0;
    for (auto _ : state) {
        _jrgba color;
        jcolor_getcolor(names()[i], &color, nullptr);
        benchmark::DoNotOptimize(color);
        i = i + 1 < names().size() ? i + 1 : 0;
    }
}

void look_up_in_map(benchmark::State& state) {
    std::unordered_map<void*, _jrgba> colors;
    for (symbol* name : names())
        colors[name] = {0.1, 0.2, 0.3, 1};
    size_t i = 0;
    for (auto _ : state) {
        _jrgba color = colors.find(names()[i])->second;
        benchmark::DoNotOptimize(color);
        i = i + 1 < names().size() ? i + 1 : 0;
    }
}

} // namespace

YARDSTICK("jcolor_getcolor", ask_by_name, "unordered_map by pointer", look_up_in_map, 1.5);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
