// The messages of a dict box against the dictionary calls that they end in.
#include "bench/support/yardstick.h"
#include "kernel/containers/dictobj.h"
#include "objects/builtin.h"
#include "tests/support/start_kernel.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/typedmess.h"

// Sends set and get to a dict box through typedmess and compares them with direct calls of
// dictionary_appendlong and dictionary_get_ex. The box and the plain dictionary are statics, made
// on first use after start_kernel, so they outlast the single benchmark. What set_in_box stores
// under "key" is therefore still in the box when get_from_box runs after it.
static void* box() {
    start_kernel();
    static void* const x = object_new_typed(gensym("box"), gensym("dict"), 0, nullptr);
    return x;
}

static _dictionary* plain() {
    start_kernel();
    static _dictionary* const d = dictionary_new();
    // Puts the key in before a timed loop starts, so set_plain meets a key that already exists and
    // get_plain finds one.
    dictionary_appendlong(d, gensym("key"), 1);
    return d;
}

static void set_in_box(benchmark::State& state) {
    void* const x = box();
    // Only the arguments, key and value; the message's name goes to typedmess on its own, as a
    // symbol.
    atom message[] = {{ATYPE_SYM, {.as_sym = gensym("key")}}, {ATYPE_LONG, {.as_long = 1}}};
    symbol* const set = gensym("set");
    for (auto _ : state)
        typedmess(x, set, 2, message);
}

static void set_plain(benchmark::State& state) {
    _dictionary* const d = plain();
    symbol* const key = gensym("key");
    for (auto _ : state)
        dictionary_appendlong(d, key, 1);
}

static void get_from_box(benchmark::State& state) {
    void* const x = box();
    atom key = {ATYPE_SYM, {.as_sym = gensym("key")}};
    symbol* const get = gensym("get");
    for (auto _ : state)
        typedmess(x, get, 1, &key);
}

static void get_plain(benchmark::State& state) {
    _dictionary* const d = plain();
    symbol* const key = gensym("key");
    for (auto _ : state) {
        long count = 0;
        atom* atoms = nullptr;
        dictionary_get_ex(d, key, &count, &atoms, nullptr);
        benchmark::DoNotOptimize(atoms);
    }
}

YARDSTICK("dict, \"set\" of one key", set_in_box, "dictionary_appendlong", set_plain, 8.0);
YARDSTICK("dict, \"get\" of one key", get_from_box, "dictionary_get_ex", get_plain, 8.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
