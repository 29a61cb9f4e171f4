// Lookups in hash tables, small and large, with and without their lock.
#include "bench/support/yardstick.h"
#include "kernel/containers/hashtab.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <algorithm>
#include <mutex>
#include <random>
#include <string>
#include <unordered_map>
#include <vector>

namespace {

// Times lookups in a hashtab against an unordered_map, for 10, 100 and 10,000 keys, with and
// without a lock. no_mutex has the two methods that lock_guard calls and does nothing in them, so
// one template serves both cases of the map. Both sides store the keys in the order of names() and
// ask for them in the order of asked(), so they do the same lookups.
struct no_mutex {
    void lock() {}
    void unlock() {}
};

// The list only grows: a call for 100 after one for 10 adds 90 symbols. It can be longer than
// count, so callers must keep to the first count elements.
const std::vector<symbol*>& names(long count) {
    static std::vector<symbol*> all;
    while ((long)all.size() < count)
        all.push_back(gensym(("key" + std::to_string(all.size())).c_str()));
    return all;
}

// The keys in the order in which they are looked up.
std::vector<symbol*> asked(long count, bool mixed) {
    std::vector<symbol*> keys(names(count).begin(), names(count).begin() + count);
    // The fixed seed gives the same mixed order to the table and to the map.
    if (mixed)
        std::shuffle(keys.begin(), keys.end(), std::mt19937(1));
    return keys;
}

template <long count, bool readonly, bool mixed = false>
void look_up_in_hashtab(benchmark::State& state) {
    const auto& keys = names(count);
    _hashtab* const table = hashtab_new(0);
    // Decides whether the table is used without its lock: LOOKUP passes true, LOCKED_LOOKUP false.
    hashtab_readonly(table, readonly);
    for (long i = 0; i < count; ++i)
        hashtab_storelong(table, keys[i], i);
    const auto order = asked(count, mixed);
    long i = 0;
    for (auto _ : state) {
        void* value;
        hashtab_lookup(table, order[i], &value);
        benchmark::DoNotOptimize(value);
        // Steps by 7 and wraps by subtraction: with 10 keys 0, 7, 4, 1, 8. As 7 shares no factor
        // with the sizes used, all keys are asked for before one repeats. A count below 7 could
        // push the index past the end.
        i = i + 7 < count ? i + 7 : i + 7 - count;
    }
    object_free(table);
}
template <long count, class Mutex, bool mixed = false>
void look_up_in_map(benchmark::State& state) {
    const auto& keys = names(count);
    std::unordered_map<void*, void*> map;
    Mutex mutex;
    for (long i = 0; i < count; ++i)
        map[keys[i]] = (void*)i;
    const auto order = asked(count, mixed);
    long i = 0;
    for (auto _ : state) {
        // Held until the end of the round, so each lookup pays for one lock and one unlock.
        std::lock_guard hold(mutex);
        const auto found = map.find(order[i]);
        // All keys asked for are in the map, but the test for a missing one is kept as part of a
        // full lookup.
        void* value = found == map.end() ? nullptr : found->second;
        benchmark::DoNotOptimize(value);
        i = i + 7 < count ? i + 7 : i + 7 - count;
    }
}

} // namespace

// These two macros end with a semicolon themselves, so their uses below have none.
#define LOOKUP(count)                                                                              \
    YARDSTICK("hashtab_lookup, " #count " keys", (look_up_in_hashtab<count, true>),                \
              "unordered_map", (look_up_in_map<count, no_mutex>), 1.0);
#define LOCKED_LOOKUP(count)                                                                       \
    YARDSTICK("locked hashtab_lookup, " #count " keys", (look_up_in_hashtab<count, false>),        \
              "unordered_map, mutex", (look_up_in_map<count, std::mutex>), 1.0);

LOOKUP(10)
LOOKUP(100)
LOOKUP(10000)
YARDSTICK("hashtab_lookup, 10000 keys in mixed order", (look_up_in_hashtab<10000, true, true>),
          "unordered_map", (look_up_in_map<10000, no_mutex, true>), 1.0);
LOCKED_LOOKUP(10)
LOCKED_LOOKUP(100)
LOCKED_LOOKUP(10000)

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
