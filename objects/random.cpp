// random: a whole number below a limit.
#include "zub/random.h"

#include "objects/keepvalues.h"
#include "objects/object_class.h"

#include <algorithm>
#include <atomic>
#include <ctime>

// Draws numbers with ran1s, whose whole state lies in the object, so every random has a sequence
// of its own. A bang draws one number and brings it below range. random_seed starts the sequence
// anew, from the number given or from the clock if that is 0. Range and state are kept together,
// so a restored object can go on where the sequence stood.
struct random_object {
    object ob;
    outlet* out;
    int32_t range;
    int32_t seed;
    int32_t table[32];
    int32_t last; // 0: the next number starts a new sequence
};

static zubclass* s_random_class;

// Sixtieths of a second. Two objects that ask within one of them get different ones.
static long next_tick() {
    static std::atomic<long> used;
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    const long tick = now.tv_sec * 60 + now.tv_nsec * 60 / 1000000000;
    long before = used;
    long mine;
    // Takes the clock's tick or one more than the last used, whichever is larger: if 630 is used
    // and the clock still says 630, this gives 631. When another thread gets in between, the
    // exchange fails, before receives the new value and mine is worked out again.
    do
        mine = std::max(tick, before + 1);
    while (!used.compare_exchange_weak(before, mine));
    return mine;
}

// The numbers of neighbouring seeds run in parallel: seeds from the clock lie far apart.
static long scattered_seed() {
    auto bits = (uint64_t)next_tick() * 0x9e3779b97f4a7c15;
    bits = (bits ^ bits >> 30) * 0xbf58476d1ce4e5b9;
    bits = (bits ^ bits >> 27) * 0x94d049bb133111eb;
    // The remainder lies between 0 and 2147483645, so the seed lies between 1 and 2147483646 and
    // is never 0.
    return 1 + (long)((bits ^ bits >> 31) % 2147483646);
}

static void random_seed(random_object* x, long n) {
    // The sign is dropped, so -5 and 5 give the same sequence. Negating as unsigned avoids the
    // overflow that the smallest long would cause.
    const long seed = n ? (long)(n < 0 ? -(unsigned long)n : n) : scattered_seed();
    x->seed = (int32_t)seed;
    x->last = 0;
}

static void random_in1(random_object* x, long n) {
    // The lower bound of 1 also keeps random_bang from dividing by zero.
    x->range = (int32_t)std::clamp(n, 1L, 2147483647L);
}

static void* random_new(long range, long seed) {
    auto* x = (random_object*)object_alloc(s_random_class);
    if (!x)
        return nullptr;
    random_in1(x, range);
    random_seed(x, seed);
    inlet4(x, x, "int", "in1");
    x->out = intout(x);
    return x;
}

static void random_bang(random_object* x) {
    const long drawn = ran1s(&x->seed, x->table, &x->last);
    const long range = x->range;
    // Small ranges are scaled: with range 10 and a remainder of 20000, 200000 >> 15 is 6. The
    // largest remainder, 32766, gives 9, so the range itself is never reached. Larger ranges take
    // the remainder of the draw directly.
    outlet_int(x->out, range <= 32766 ? range * (drawn % 32767) >> 15 : drawn % range);
}

static void random_assist(random_object*, void*, long kind, long index, char* text) {
    write_answer(text, kind == ASSIST_OUTLET ? " Random Number Output"
                       : index               ? " Set the Random Number Range"
                                             : " Causes Random Number Output");
}

extern "C" void random_initclass() {
    zubclass* c = class_new("random", (method)random_new, nullptr, sizeof(random_object), nullptr,
                            ATYPE_DEFLONG, ATYPE_DEFLONG, 0);
    class_addmethod(c, (method)random_bang, "bang", 0);
    class_addmethod(c, (method)random_in1, "in1", ATYPE_LONG, 0);
    class_addmethod(c, (method)random_seed, "seed", ATYPE_LONG, 0);
    class_addmethod(c, (method)random_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)stdinletinfo, "inletinfo", ATYPE_CANT, 0);
    class_keepvalues<random_object>(
        c,
        [](auto* x) {
            // The order is the format: range, seed and last, then the 32 numbers of the table, 35
            // atoms in all. The function below reads them by position, so table[0] comes from
            // all[3].
            std::vector all{long_value(x->range), long_value(x->seed), long_value(x->last)};
            for (const int32_t n : x->table)
                all.push_back(long_value(n));
            return all;
        },
        [](auto* x, const atom* all) {
            random_in1(x, long_of(all[0]));
            x->seed = (int32_t)long_of(all[1]);
            x->last = (int32_t)long_of(all[2]);
            for (int32_t& n : x->table)
                n = (int32_t)std::clamp(long_of(all[3 + (&n - x->table)]), 0L, 2147483647L);
        });
    s_random_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
