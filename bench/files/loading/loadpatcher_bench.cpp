// Making a box by its name, against making the object directly.
#include "bench/support/yardstick.h"
#include "tests/support/start_kernel.h"
#include "zub/class.h"
#include "zub/loader.h"
#include "zub/object.h"

namespace {

// Compares newload, which is given just a name, with object_new_typed, which is told the class
// namespace as well. Both make and free an object of one tiny class with the same two arguments.
// The class is registered once, on the first call of this function, so neither side has to load
// anything from disk.
symbol* object_name() {
    static symbol* const name = [] {
        start_kernel();
        // Static, because the constructor below may not capture anything if it is to become a
        // plain function pointer. It reads c when an object is made, after class_new has returned.
        static zubclass* c;
        c = class_new(
            "benchnewload",
            (method) + [](symbol*, long, atom*) -> void* { return object_alloc(c); }, nullptr,
            sizeof(object), nullptr, ATYPE_GIMME, 0);
        class_register(gensym("box"), c);
        return gensym("benchnewload");
    }();
    return name;
}

void load_by_name(benchmark::State& state) {
    symbol* name = object_name();
    atom arguments[2] = {{ATYPE_LONG, {1}}, {ATYPE_LONG, {2}}};
    // Freeing is inside the loop on both sides, so it adds the same work to each.
    for (auto _ : state)
        object_free(newload(name, 2, arguments));
}

void make_object(benchmark::State& state) {
    symbol *name = object_name(), *box = gensym("box");
    atom arguments[2] = {{ATYPE_LONG, {1}}, {ATYPE_LONG, {2}}};
    for (auto _ : state)
        object_free(object_new_typed(box, name, 2, arguments));
}

YARDSTICK("newload of a loaded class", load_by_name, "object_new_typed", make_object, 1.5);

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
