// What the user interface asks all the time: the translation of a text, and a preference.
#include "app/settings/translation.h"
#include "app/startup.h"
#include "app/zubobject.h"
#include "bench/support/yardstick.h"
#include "tests/support/start_kernel.h"
#include "zub/hashtab.h"
#include "zub/preferences.h"

#include <iterator>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace {

// The same 2048 pairs twice: in a table handed to the translation, and in a map to measure
// against. The map's keys are views into `sources`, so that vector is filled completely before the
// first view is taken and must not change afterwards.
struct texts {
    std::vector<std::string> sources;
    std::unordered_map<std::string_view, symbol*> map;

    texts() {
        start_kernel();
        _hashtab* const table = hashtab_new(2999);
        hashtab_flags(table, KFLAG_REF);
        hashtab_readonly(table, 1);
        for (int i = 0; i < 2048; ++i)
            sources.push_back("Open the window number " + std::to_string(i));
        for (const std::string& source : sources) {
            symbol* const translated = gensym(("Fenster " + source).c_str());
            hashtab_store(table, gensym(source.c_str()), translated);
            map.emplace(source, translated);
        }
        translation_core_map(table);
    }
    static texts& all() {
        // Made at the first call, which the benchmarks do ahead of their loops, so filling the
        // tables isn't timed. Later calls share the same tables.
        static texts made;
        return made;
    }
};

constexpr size_t labels = 300; // of the 2048 texts, those of the windows that are open

template <auto translate> void find_translation(benchmark::State& state) {
    const texts& known = texts::all();
    size_t i = 0;
    // Walks through the first 300 texts and begins again: call 301 asks for number 0 once more.
    for (auto _ : state)
        benchmark::DoNotOptimize(translate(known.sources[i++ % labels].c_str()));
}

void find_in_map(benchmark::State& state) {
    const texts& known = texts::all();
    size_t i = 0;
    // The key is passed as a C string, as to the functions under test, so its length is counted
    // here too. The result is used unchecked because all 300 are in the map.
    for (auto _ : state)
        benchmark::DoNotOptimize(known.map.find(known.sources[i++ % labels].c_str())->second->name);
}

const char* const names[] = {"wiggletime", "export_dpi", "vstscanmode"};
const char* const options[] = {"autofixwidth", "segpatchcords", "prioritizepatchlines",
                               "autoconnectusesmouseposition"};

// Takes the array by reference, so that its length is known at compile time: 3 for `names`, 4 for
// `options`.
template <const auto& which> void get_preference(benchmark::State& state) {
    start_kernel();
    m_obj_init();
    size_t i = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(preferences_getlong(which[i++ % std::size(which)]));
}

template <const auto& which> void get_from_map(benchmark::State& state) {
    std::unordered_map<std::string_view, long> values;
    // A hundred other entries, so that the map holds 103 or 104 in all. The strings are never
    // freed, because the keys are only views of them.
    for (int i = 0; i < 100; ++i)
        values.emplace(*new std::string("preference" + std::to_string(i)), i);
    for (const char* name : which)
        values.emplace(name, 1);
    size_t i = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(values.find(which[i++ % std::size(which)])->second);
}

} // namespace

YARDSTICK("str_tr", find_translation<str_tr>, "unordered_map", find_in_map, 1.0);
YARDSTICK("gensym_tr", find_translation<gensym_tr>, "unordered_map", find_in_map, 1.0);
YARDSTICK("preferences_getlong", get_preference<names>, "unordered_map", get_from_map<names>, 1.0);
YARDSTICK("preferences_getlong of an option", get_preference<options>, "unordered_map",
          get_from_map<options>, 1.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
