// Setting and unsetting clocks while others wait.
#include "bench/support/yardstick.h"
#include "zub/clock.h"
#include "zub/object.h"

#include <map>
#include <mutex>
#include <vector>

namespace {

// Times of a patcher's clocks: anywhere in the next second. Made on the way, for a processor learns
// a list of them by heart.
struct random_times {
    uint64_t state = 88172645463325252;

    double operator()() {
        state ^= state << 13;
        state ^= state >> 7;
        state ^= state << 17;
        return 1e12 + static_cast<double>(state >> 40) * 6e-5;
    }
};

// Sets and unsets one clock while `pending` others wait.
template <int pending> void set_clock(benchmark::State& state) {
    random_times next;
    std::vector<struct clock*> others(pending);
    for (struct clock*& each : others) {
        each = clock_new(
            nullptr, (method) + [](void*) {});
        clock_fset(each, next());
    }
    struct clock* c = clock_new(
        nullptr, (method) + [](void*) {});
    for (auto _ : state) {
        clock_fset(c, next());
        clock_unset(c);
    }
    freeobject(c);
    for (struct clock* each : others)
        freeobject(each);
}

template <int pending> void insert_in_map(benchmark::State& state) {
    random_times next;
    std::mutex mutex;
    std::multimap<double, void*> map;
    for (int i = 0; i < pending; ++i)
        map.emplace(next(), nullptr);
    for (auto _ : state) {
        std::multimap<double, void*>::iterator place;
        {
            std::lock_guard hold(mutex);
            place = map.emplace(next(), nullptr);
        }
        std::lock_guard hold(mutex);
        map.erase(place);
    }
}

} // namespace

YARDSTICK("clock set and unset, 10 pending", set_clock<10>, "multimap, mutex", insert_in_map<10>,
          1.0);
YARDSTICK("clock set and unset, 1000 pending", set_clock<1000>, "multimap, mutex",
          insert_in_map<1000>, 1.0);
YARDSTICK("clock set and unset, 10000 pending", set_clock<10000>, "multimap, mutex",
          insert_in_map<10000>, 1.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
