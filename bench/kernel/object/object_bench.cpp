// Making and freeing an object that carries something besides its record.
#include "bench/support/yardstick.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <unordered_map>

namespace {

// Times object_alloc plus freeobject against new plus delete of a struct that owns a small
// std::unordered_map. The class behind the objects is built once, on the first call, and
// make_object fetches it before the timed loop. Its instances are 24 bytes larger than a bare
// object, and the extension offset points at those bytes, right behind the record.
zubclass* extended_class() {
    static zubclass* const c = [] {
        zubclass* made =
            class_new("bench extended", nullptr, nullptr, sizeof(object) + 24, nullptr, 0);
        class_obexoffset_set(made, sizeof(object));
        class_register(nullptr, made);
        return made;
    }();
    return c;
}

void make_object(benchmark::State& state) {
    zubclass* c = extended_class();
    for (auto _ : state) {
        void* x = object_alloc(c);
        benchmark::DoNotOptimize(x);
        freeobject(x);
    }
}

struct with_map {
    std::unordered_map<void*, void*> values;
    long fields[3];
};

void make_with_map(benchmark::State& state) {
    static char keys[3];
    for (auto _ : state) {
        // Three different addresses as keys give three entries; nothing is read through them.
        auto* x = new with_map{{{keys, keys}, {keys + 1, keys}, {keys + 2, keys}}, {}};
        benchmark::DoNotOptimize(x);
        delete x;
    }
}

} // namespace

YARDSTICK("object_alloc and freeobject with an extension", make_object,
          "new and delete with an unordered_map of 3", make_with_map, 2.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
