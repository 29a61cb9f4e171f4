// Finding the symbol of a known text, on one thread and on four.
#include "bench/support/yardstick.h"
#include "zub/symbol.h"

#include <mutex>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace {

struct locked_map {
    std::shared_mutex lock;
    std::unordered_map<std::string_view, symbol*> symbols;
};

// Known names, as messages and patchers bring them: short ones, or the files of one folder.
struct names {
    std::vector<std::string> texts;
    locked_map map;

    explicit names(const std::string& prefix) {
        for (int i = 0; i < 2048; ++i)
            texts.push_back(prefix + std::to_string(i));
        for (const std::string& text : texts)
            map.symbols.emplace(text, gensym(text.c_str()));
    }
};

names& short_names() {
    static names made("x");
    return made;
}

names& paths() {
    static names made("/home/somebody/music/samples/drums/room ");
    return made;
}

template <names& from()> void find_symbol(benchmark::State& state) {
    names& known = from();
    size_t i = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(gensym(known.texts[i++ % 2048].c_str()));
}

template <names& from()> void find_in_map(benchmark::State& state) {
    names& known = from();
    size_t i = 0;
    for (auto _ : state) {
        std::shared_lock hold(known.map.lock);
        benchmark::DoNotOptimize(known.map.symbols.find(known.texts[i++ % 2048].c_str())->second);
    }
}

} // namespace

YARDSTICK("gensym of a short name", find_symbol<short_names>, "unordered_map, shared_mutex",
          find_in_map<short_names>, 1.0);
YARDSTICK("gensym of a path", find_symbol<paths>, "unordered_map, shared_mutex", find_in_map<paths>,
          1.0);
YARDSTICK("gensym on 4 threads", find_symbol<short_names>, "unordered_map, shared_mutex",
          find_in_map<short_names>, 0.5, 4);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
