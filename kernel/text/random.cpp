// Random numbers.
#include "zub/random.h"

#include <ctime>

static int32_t shared_state = 1;
static int32_t shared_table[32];
static int32_t shared_last;

// Threads share the table without a lock: whole words are all they need.
static int32_t get(const int32_t& word) {
    return __atomic_load_n(&word, __ATOMIC_RELAXED);
}
static void set(int32_t& word, int32_t value) {
    __atomic_store_n(&word, value, __ATOMIC_RELAXED);
}

// The minimal standard generator: 16807 * state modulo 2147483647, never leaving 32 bits.
static int32_t step(int32_t state) {
    const int32_t next = 16807 * (state % 127773) - 2836 * (state / 127773);
    return next < 0 ? next + 2147483647 : next;
}

// Shuffles the sequence through a table: entry 0, as it stood, chooses the slot whose value comes
// out and is replaced.
static int32_t draw(int32_t& state, int32_t* table, int32_t& last) {
    int32_t s = get(state);
    if (s <= 0 || !get(last)) {
        s = s > 0 ? s : (int32_t) - (int64_t)s;
        if (s <= 0 || s == 2147483647) // these would never leave 0
            s = 1;
        for (int i = 39; i >= 0; --i) {
            s = step(s);
            if (i < 32)
                set(table[i], s);
        }
    }
    const int slot = get(table[0]) / 67108864;
    s = step(s);
    const int32_t value = get(table[slot]);
    set(table[slot], s);
    set(state, s);
    set(last, value);
    return value;
}

void rand_setseed(long seed) {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    const long ticks = now.tv_sec * 60 + now.tv_nsec * 60 / 1000000000;
    set(shared_state, (int32_t)seed ? (int32_t)seed : (int32_t)ticks);
}

long rerand() {
    return draw(shared_state, shared_table, shared_last);
}
long ran1(int32_t* state) {
    return draw(*state, shared_table, shared_last);
}
long ran1s(int32_t* state, int32_t* table, int32_t* last) {
    return draw(*state, table, *last);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
