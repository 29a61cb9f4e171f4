// Lists by key in a coll of 100,000 rows, sent to nobody, against a map that threads share and that
// copies the same list out.
#include "bench/support/yardstick.h"
#include "kernel/object/classic.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>
#include <mutex>
#include <unordered_map>
#include <vector>

namespace {

// Loads the coll external from its shared library, stores 100,000 rows in it and times sending it
// one key after another. The yardstick finds the same keys in an unordered_map under a mutex and
// copies each list out. Both start at key 1 and follow next_key, so they ask for the same rows in
// the same order. The object and the map are built once and kept.
constexpr long row_count = 100000;

void* coll() {
    static void* const x = [] {
        // RTLD_NOW resolves all functions at once, so a missing one is reported here and not in
        // the middle of a measurement.
        void* const code = dlopen(EXTERNALS_FOLDER "/coll.zbo/Contents/Linux/coll.so", RTLD_NOW);
        if (!code) {
            fprintf(stderr, "%s\n", dlerror());
            exit(1);
        }
        ((void (*)(void*))dlsym(code, "ext_main"))(nullptr);
        void* const made = object_new_typed("box"_sym, "coll"_sym, 0, nullptr);
        // The first atom is the key and the other three are its list: row 10 is stored as 10 11 12
        // 13.
        for (long i = 0; i < row_count; ++i) {
            atom row[4];
            for (long j = 0; j < 4; ++j)
                atom_setlong(row + j, i + j);
            typedmess(made, "store"_sym, 4, row);
        }
        return made;
    }();
    return x;
}

// Far apart, so that neither side lives from its last row.
long next_key(long key) {
    // For keys below 100,000 the product stays near 10 to the 14th, which a 64-bit long holds. The
    // remainder is again an existing key, so neither side has to handle a miss: 1 leads to 27590.
    return (key * 1103515245 + 12345) % row_count;
}

void send_keys(benchmark::State& state) {
    void* const x = coll();
    // The method is looked up once, and the loop calls it through the pointer without sending a
    // message by name.
    const auto number = (void (*)(void*, long))zgetfn(x, "int"_sym);
    long key = 1;
    for (auto _ : state) {
        number(x, key);
        key = next_key(key);
    }
}

void look_up_keys(benchmark::State& state) {
    // j starts at 1 because the key is not part of the list here: key 10 holds 11, 12 and 13, as
    // in the coll.
    static const auto* const rows = [] {
        auto* const made = new std::unordered_map<long, std::vector<atom>>;
        for (long i = 0; i < row_count; ++i)
            for (long j = 1; j < 4; ++j)
                atom_setlong(&(*made)[i].emplace_back(), i + j);
        return made;
    }();
    long key = 1;
    static std::mutex lock;
    for (auto _ : state) {
        // A new vector each round, so every lookup also pays for allocating its copy.
        std::vector<atom> copy;
        {
            // The copy is made while the lock is held and used after it is released, as a reader
            // among several threads would have to do.
            std::lock_guard hold(lock);
            copy = rows->find(key)->second;
        }
        benchmark::DoNotOptimize(copy.data());
        key = next_key(key);
    }
}

YARDSTICK("coll: a key of 100,000", send_keys, "unordered_map, mutex", look_up_keys, 3.0);

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
