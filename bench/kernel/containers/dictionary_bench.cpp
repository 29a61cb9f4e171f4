// Looking up and storing in dictionaries of several sizes. The yardstick keeps the order of its
// keys as the dictionary does: a map beside a vector.
#include "bench/support/yardstick.h"
#include "kernel/containers/dictionary.h"
#include "tests/support/start_kernel.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

namespace {

// Times lookups in dictionaries of 10, 100 and 10,000 keys, and the filling and freeing of whole
// ones, against ordered_map. Each function is a template on the number of keys and on locking, and
// the macro at the end sets up the four pairs for one size. Without locking, the dictionary is set
// to read-only and the yardstick leaves its mutex alone. Both sides use the symbols of names().
struct ordered_map {
    std::unordered_map<symbol*, atom> values;
    std::vector<symbol*> order;
    std::recursive_mutex lock;

    // insert_or_assign reports true only for a new key. Storing a known key again changes its
    // value and leaves its place in order. The method takes no lock; that is up to the caller.
    void store(symbol* key, const atom& value) {
        if (values.insert_or_assign(key, value).second)
            order.push_back(key);
    }
};

const std::vector<symbol*>& names() {
    static const std::vector<symbol*> made = [] {
        start_kernel();
        std::vector<symbol*> symbols;
        for (int i = 0; i < 10000; ++i)
            symbols.push_back(gensym(("key" + std::to_string(i)).c_str()));
        return symbols;
    }();
    return made;
}

// The caller owns the result and frees it with object_free. keys may not exceed 10,000, the number
// of names, or name[i] would read past the end.
_dictionary* make_dictionary(bool locking, int keys) {
    const auto& name = names();
    _dictionary* d = dictionary_new();
    // Set before the keys go in, so that filling runs in the same mode as the later lookups.
    if (!locking)
        dictionary_readonly(d, 1);
    for (int i = 0; i < keys; ++i)
        dictionary_appendlong(d, name[i], i);
    return d;
}

template <int keys, bool locking> void get(benchmark::State& state) {
    _dictionary* d = make_dictionary(locking, keys);
    const auto& name = names();
    int i = 0;
    for (auto _ : state) {
        long value;
        dictionary_getlong(d, name[i], &value);
        benchmark::DoNotOptimize(value);
        // Goes round without a division: with 10 keys, 9 is followed by 0.
        i = i + 1 < keys ? i + 1 : 0;
    }
    object_free(d);
}

template <int keys, bool locking> void get_in_map(benchmark::State& state) {
    const auto& name = names();
    ordered_map map;
    for (int i = 0; i < keys; ++i)
        map.store(name[i], {ATYPE_LONG, {.as_long = i}});
    int i = 0;
    for (auto _ : state) {
        // defer_lock leaves the mutex open. Without locking, hold then does nothing; with it, the
        // mutex is released at the end of each round.
        std::unique_lock hold(map.lock, std::defer_lock);
        if (locking)
            hold.lock();
        // Every name below keys was stored above, so find succeeds and needs no test.
        benchmark::DoNotOptimize(map.values.find(name[i])->second.value.as_long);
        i = i + 1 < keys ? i + 1 : 0;
    }
}

// A whole dictionary is filled and freed: the time of one new key, times the number of keys.
template <int keys, bool locking> void fill(benchmark::State& state) {
    // Makes the symbols before the clock starts; otherwise the first round would pay for 10,000
    // calls of gensym.
    names();
    for (auto _ : state)
        object_free(make_dictionary(locking, keys));
}

template <int keys, bool locking> void fill_map(benchmark::State& state) {
    const auto& name = names();
    for (auto _ : state) {
        ordered_map map;
        for (int i = 0; i < keys; ++i) {
            // The lock is taken for each key and not once for the whole filling, so 100 keys lock
            // it 100 times.
            std::unique_lock hold(map.lock, std::defer_lock);
            if (locking)
                hold.lock();
            map.store(name[i], {ATYPE_LONG, {.as_long = i}});
        }
        benchmark::DoNotOptimize(map.order.data());
    }
}

} // namespace

// #keys puts the number into the titles, and the parentheses keep the template arguments together.
// The last line has no semicolon, because each use below brings its own.
#define DICTIONARY_YARDSTICKS(keys)                                                                \
    YARDSTICK("dictionary_getlong, " #keys " keys", (get<keys, false>), "unordered_map, vector",   \
              (get_in_map<keys, false>), 2.0);                                                     \
    YARDSTICK("locked dictionary_getlong, " #keys " keys", (get<keys, true>),                      \
              "the same, recursive_mutex", (get_in_map<keys, true>), 2.0);                         \
    YARDSTICK("fill and free a dictionary, " #keys " keys", (fill<keys, false>),                   \
              "unordered_map, vector", (fill_map<keys, false>), 4.0);                              \
    YARDSTICK("fill and free a locked dictionary, " #keys " keys", (fill<keys, true>),             \
              "the same, recursive_mutex", (fill_map<keys, true>), 4.0)

DICTIONARY_YARDSTICKS(10);
DICTIONARY_YARDSTICKS(100);
DICTIONARY_YARDSTICKS(10000);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
