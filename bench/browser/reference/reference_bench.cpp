// What happens at each key in the filters of the reference and of the lists of objects.
#include "bench/support/yardstick.h"
#include "files/paths/pathobject.h"
#include "files/searchpath/searchpath.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/objectcategories.h"
#include "patcher/startupclasses.h"
#include "tests/support/start_kernel.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>
#include <string_view>
#include <vector>

namespace {

// Times two filters over 1,000 object names: the one of a refbar box, which gets its entries and
// its filter text by messages, and objdata_performfilter, which sorts matches into categories.
// Each has a yardstick that does the bare work, a substring search over the same names and a copy
// of lists that are already filtered. The box and the object table are each built once and shared
// by later runs. Both draw their names from name_of.
constexpr int names = 1000;

// Scatters the numbers so that the names do not arrive in order: 0, 1 and 2 give object.0,
// object.7919 and object.5831. Since 10007 is prime and larger than the number of names, no two of
// them are equal.
std::string name_of(int i) {
    return "object." + std::to_string(i * 7919 % 10007);
}

// --- The reference's list

void* reference() {
    static void* const box = [] {
        start_kernel();
        jpatcher_api_init();
        _dictionary *entries = dictionary_new(), *all = dictionary_new();
        // Every name gets an empty dictionary, so an entry has nothing but its key to match.
        for (int i = 0; i < names; ++i)
            dictionary_appenddictionary(entries, gensym(name_of(i).c_str()), dictionary_new());
        dictionary_appenddictionary(all, "Operators"_sym, entries);
        // The box is made inside a new patcher, and the entries follow by message once it exists.
        void* const made =
            newobject_sprintf(object_new("nobox"_sym, "jpatcher"_sym), "@zubclass refbar");
        object_method(made, "dictionary_categories"_sym, all);
        return made;
    }();
    return box;
}

void filter_reference(benchmark::State& state) {
    void* const box = reference();
    // The symbol is made ahead of the loop, which leaves gensym out of the measured time.
    symbol* const typed = gensym("99");
    for (auto _ : state)
        object_method(box, "perform_filter_contains"_sym, typed);
}

void find_in_names(benchmark::State& state) {
    std::vector<std::string> all;
    for (int i = 0; i < names; ++i)
        all.push_back(name_of(i));
    for (auto _ : state) {
        // Each comparison adds 0 or 1, and the count is handed to DoNotOptimize so that the search
        // cannot be dropped.
        long found = 0;
        for (const std::string& each : all)
            found += std::string_view(each).find("99") != std::string_view::npos;
        benchmark::DoNotOptimize(found);
    }
}

// --- Objects by category

void load_table() {
    static const bool loaded = [] {
        start_kernel();
        char folder[] = "/tmp/zub_bench.XXXXXX";
        const std::filesystem::path support = mkdtemp(folder);
        std::filesystem::create_directory(support / "interfaces");
        std::string text = "{";
        // A comma precedes each entry but the first. The remainder spreads the names over eleven
        // categories: entry 12 goes to "Group 1".
        for (int i = 0; i < names; ++i)
            text += (i ? ", \"" : "\"") + name_of(i) + "\": {\"category\": [\"Group " +
                    std::to_string(i % 11) + "\"], \"digest\": \"Does this and that\"}";
        // The stream is a temporary, so the file is flushed and closed at the end of this
        // statement, before objdata_load reads it.
        std::ofstream(support / "interfaces/obj-qlookup.json") << text << "}";
        path_setsupportpath(pathid_fromdiskpath(support));
        // The result is taken before the folder is removed, and 0 counts as success.
        const bool read = objdata_load() == 0;
        std::filesystem::remove_all(support);
        return read;
    }();
    // Stops the program, because a filter over an empty table would give a meaninglessly short
    // time.
    if (!loaded)
        abort();
}

// Looks at the lowest bit of the last character, which is set for odd digits: object.7919 passes
// and object.5831 passes, while object.0 does not. The name must have at least one character.
bool every_other(const symbol* name) {
    return name->name[strlen(name->name) - 1] & 1;
}

void filter_objects(benchmark::State& state) {
    load_table();
    // The callback ignores all but the name, so its own share of the time stays small.
    for (auto _ : state)
        benchmark::DoNotOptimize(objdata_performfilter(
            [](symbol* name, const char*, long, symbol*) { return every_other(name); }, 0, 0,
            nullptr));
}

void build_lists(benchmark::State& state) {
    load_table();
    // Filtered once before the loop. What is timed below is the assembly of the lists, without the
    // decision about each name.
    const objcategories ready = objdata_performfilter(
        [](symbol* name, const char*, long, symbol*) { return every_other(name); }, 0, 0, nullptr);
    for (auto _ : state) {
        objcategories made;
        for (const objcategory& each : ready) {
            // Starts an empty category that the inner loop then fills entry by entry, as a filter
            // would when it meets its matches one at a time.
            made.push_back({each.name, {}});
            for (const auto& entry : each.entries)
                made.back().entries.push_back(entry);
        }
        benchmark::DoNotOptimize(made);
    }
}

} // namespace

YARDSTICK("filter 1,000 names of the reference", filter_reference, "string_view::find",
          find_in_names, 3.0);
YARDSTICK("objects that pass a filter, by category", filter_objects, "lists of ready matches",
          build_lists, 2.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
