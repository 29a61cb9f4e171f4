// Musical time: positions and units against their bare formulas, due clocks against a priority
// queue, and scheduling a time value against setting a clock.
#include "bench/support/yardstick.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/timerthread.h"
#include "zub/timevalue.h"

#include <queue>
#include <utility>
#include <vector>

namespace {

// Compares reading, converting and scheduling in musical time with plain arithmetic, a priority
// queue and an ordinary clock. The benchmarks share the one global transport, which is set up and
// resumed here by whichever of them runs first; later calls only return it. Clocks, time values
// and their owner class are likewise made once and kept, because a benchmark function may be
// entered several times with growing numbers of passes. What a benchmark has scheduled it unsets
// or stops at its end, so that nothing of it stays pending for the next.
itm* running() {
    static itm* const x = [] {
        sched_init();
        itm_initclass();
        itm_resume(itm_getglobal());
        return itm_getglobal();
    }();
    return x;
}

void read_position(benchmark::State& state) {
    itm* const x = running();
    for (auto _ : state)
        benchmark::DoNotOptimize(itm_getticks(x));
}

void compute_position(benchmark::State& state) {
    running();
    double ticks = 100, time = 5, rate = 0.96;
    for (auto _ : state) {
        // Makes the compiler take ticks as possibly changed, so the sum is worked out anew in each
        // pass.
        benchmark::DoNotOptimize(ticks);
        benchmark::DoNotOptimize(ticks + (clock_returntime() - time) * rate);
    }
}

void parse_units(benchmark::State& state) {
    itm* const x = running();
    atom value[2];
    // The list reads 250 hz, a period of 1000 / 250 = 4 ms.
    atom_setfloat(value, 250);
    atom_setsym(value + 1, "hz"_sym);
    for (auto _ : state) {
        double ticks, ms;
        symbol* unit;
        itm_barbeatunits record;
        char filled;
        itm_parse(x, 2, value, 0, &ticks, &ms, &unit, &record, &filled);
        benchmark::DoNotOptimize(ms);
    }
}

void format_units(benchmark::State& state) {
    itm* const x = running();
    atom atoms[5];
    for (auto _ : state) {
        // Count and pointer are handed over by address, so they are set again in each pass to
        // offer the whole array of five atoms.
        atom* values = atoms;
        long count = 5;
        itm_format(x, 0, "hz"_sym, &count, &values, 4, 0);
        benchmark::DoNotOptimize(atoms);
    }
}

void divide(benchmark::State& state) {
    double value = 250;
    for (auto _ : state) {
        benchmark::DoNotOptimize(value);
        benchmark::DoNotOptimize(1000 / value);
    }
}

constexpr int clock_count = 200;

struct caller {
    object ob;
    itmclock* clock;
    long every;
};

long s_calls;

// Each clock sets itself again. An iteration is one call.
void dispatch(benchmark::State& state) {
    itm* const x = running();
    static auto* const all = [] {
        // The vector gets its full size at once and does not grow, for each clock holds the
        // address of its caller. The intervals run from 10 to 209 ticks, so the clocks drift
        // apart.
        auto* made = new std::vector<caller>(clock_count);
        for (int i = 0; i < clock_count; ++i) {
            caller& c = (*made)[(size_t)i];
            c.every = 10 + i;
            const auto call = +[](caller* self) {
                ++s_calls;
                itmclock_delay(self->clock, running(), nullptr, 0, (double)self->every);
            };
            c.clock = itmclock_new(&c, nullptr, (method)call, nullptr, 0);
        }
        return made;
    }();
    for (caller& c : *all)
        itmclock_delay(c.clock, x, nullptr, 0, (double)c.every);
    // Kept between runs, so that the time given to the scheduler only moves forward.
    static double now = systimer_gettime();
    s_calls = 0;
    long wanted = 0;
    // One poll may call several clocks. If the first calls three, s_calls is 3 and the next two
    // passes poll nothing; over many passes that makes one call for each.
    for (auto _ : state)
        for (++wanted; s_calls < wanted;)
            sched_takepoll(1, &(now += 20));
    for (caller& c : *all)
        itmclock_unset(c.clock);
}

zubclass* owner_class() {
    static zubclass* const c = [] {
        zubclass* made = class_new("benchtimeowner", nullptr, nullptr, sizeof(object), nullptr, 0);
        class_register("nobox"_sym, made);
        return made;
    }();
    return c;
}

void nothing(void*) {
}

void schedule_value(benchmark::State& state) {
    running();
    static timevalue* const t = [] {
        timevalue* made =
            time_new(object_alloc(owner_class()), nullptr, (method)nothing, TIME_CLOCKS);
        time_setvalue(made, "1n"_sym, 0, nullptr);
        return made;
    }();
    // The same time value is scheduled again and again without being stopped, as set_clock does
    // with its clock.
    for (auto _ : state)
        time_schedule(t, nullptr);
    time_stop(t);
}

void schedule_fixed(benchmark::State& state) {
    running();
    static timevalue* const t = [] {
        timevalue* made =
            time_new(object_alloc(owner_class()), nullptr, (method)nothing, TIME_CLOCKS);
        atom ms;
        // The same 500 ms that set_clock uses, so the two differ only in the way they are
        // scheduled.
        atom_setlong(&ms, 500);
        time_setvalue(made, nullptr, 1, &ms);
        return made;
    }();
    for (auto _ : state)
        time_schedule(t, nullptr);
    time_stop(t);
}

void set_clock(benchmark::State& state) {
    running();
    static struct clock* const c = clock_new(nullptr, (method)nothing);
    for (auto _ : state)
        clock_fdelay(c, 500);
    clock_unset(c);
}

void install_clocks(benchmark::State& state) {
    itm* const x = running();
    static std::vector<itmclock*>* const all = [] {
        auto* made = new std::vector<itmclock*>;
        for (int i = 0; i < clock_count; ++i)
            made->push_back(itmclock_new(nullptr, nullptr, (method)nothing, nullptr, 0));
        return made;
    }();
    // All 200 are pending before the loop starts, so each pass moves one clock among 199 others.
    // The product is taken first: for i = 30 the delay is 100000 + 1110 % 1000 = 100110.
    for (int i = 0; i < clock_count; ++i)
        itmclock_delay((*all)[(size_t)i], x, nullptr, 0, 100000 + 37 * i % 1000);
    size_t i = 0;
    for (auto _ : state) {
        itmclock_delay((*all)[i], x, nullptr, 0, (double)(100000 + 7 * i % 1000));
        i = (i + 1) % clock_count;
    }
    for (itmclock* c : *all)
        itmclock_unset(c);
}

void queue_up(benchmark::State& state) {
    std::priority_queue<std::pair<double, int>> queue;
    // Times are stored negated, because std::priority_queue keeps the largest on top and the
    // earliest is wanted there. For i = 30 the entry is -110.
    for (int i = 0; i < clock_count; ++i)
        queue.push({-37 * i % 1000, i});
    int i = 0;
    for (auto _ : state) {
        const auto first = queue.top();
        queue.pop();
        // Puts the entry back at a later time, by 50 when i is 150 (1050 % 1000), so the queue
        // keeps its 200 entries.
        queue.push({first.first - 7 * i % 1000, first.second});
        i = (i + 1) % clock_count;
    }
}

YARDSTICK("itm_getticks", read_position, "the formula", compute_position, 4.0);
YARDSTICK("itm_parse of 250 hz", parse_units, "1000 / 250", divide, 12.0);
YARDSTICK("itm_format of 4 ms in hz", format_units, "1000 / 4", divide, 12.0);
YARDSTICK("a transport clock among 200 set again", install_clocks, "std::priority_queue", queue_up,
          5.0);
YARDSTICK("a due transport clock called", dispatch, "std::priority_queue", queue_up, 10.0);
YARDSTICK("time_schedule of 1n", schedule_value, "clock_fdelay", set_clock, 3.0);
YARDSTICK("time_schedule of 500 ms", schedule_fixed, "clock_fdelay", set_clock, 3.0);

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
