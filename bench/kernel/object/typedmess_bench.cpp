// Messages to objects whose classes have few and many methods. The yardstick is what a program
// would write without the dispatcher: a map from names to functions, and a call through it. Below
// it stands the plain virtual call, the limit to approach.
#include "bench/support/yardstick.h"
#include "kernel/object/class.h"
#include "tests/support/start_kernel.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <string>
#include <unordered_map>

namespace {

struct counter {
    object ob;
    long sum;
};

void* counter_int(counter* x, long n) {
    x->sum += n;
    return nullptr;
}

struct virtual_counter {
    virtual ~virtual_counter() = default;
    virtual void* add(long n) {
        sum += n;
        return nullptr;
    }
    long sum = 0;
};

symbol* selector(int i) {
    return gensym(("message" + std::to_string(i)).c_str());
}

// An object of a class with that many messages.
counter* object_with(int messages) {
    start_kernel();
    static std::unordered_map<int, counter*> made;
    counter*& x = made[messages];
    if (!x) {
        const std::string name = "counter" + std::to_string(messages);
        zubclass* c = class_new(name.c_str(), nullptr, nullptr, sizeof(counter), nullptr, 0);
        for (int i = 0; i < messages; ++i)
            class_addmethod(c, (method)counter_int, selector(i)->name, ATYPE_LONG, 0);
        class_register(gensym("nobox"), c);
        x = (counter*)object_alloc(c);
    }
    return x;
}

template <int messages> void typed(benchmark::State& state) {
    counter* x = object_with(messages);
    symbol* name = selector(messages / 2);
    atom one = {ATYPE_LONG, {.as_long = 1}};
    for (auto _ : state) {
        benchmark::DoNotOptimize(name);
        typedmess(x, name, 1, &one);
    }
}

template <int messages> void plain(benchmark::State& state) {
    counter* x = object_with(messages);
    symbol* name = selector(messages / 2);
    for (auto _ : state) {
        benchmark::DoNotOptimize(name);
        object_method(x, name, 1);
    }
}

template <int messages> void in_map(benchmark::State& state) {
    counter* x = object_with(messages);
    std::unordered_map<symbol*, void* (*)(counter*, long)> methods;
    for (int i = 0; i < messages; ++i)
        methods[selector(i)] = counter_int;
    symbol* name = selector(messages / 2);
    for (auto _ : state) {
        benchmark::DoNotOptimize(name);
        methods.find(name)->second(x, 1);
    }
}

void virtual_call(benchmark::State& state) {
    virtual_counter counter;
    virtual_counter* x = &counter;
    for (auto _ : state) {
        benchmark::DoNotOptimize(x);
        x->add(1);
    }
}

} // namespace

YARDSTICK("object_method, 5 messages", plain<5>, "unordered_map and a call", in_map<5>, 2.0);
YARDSTICK("object_method, 40 messages", plain<40>, "unordered_map and a call", in_map<40>, 2.0);
YARDSTICK("typedmess, 5 messages", typed<5>, "unordered_map and a call", in_map<5>, 4.0);
YARDSTICK("typedmess, 40 messages", typed<40>, "unordered_map and a call", in_map<40>, 4.0);
YARDSTICK("unordered_map and a call, 5 messages", in_map<5>, "virtual call", virtual_call, 1000);
YARDSTICK("object_method, 5 messages", plain<5>, "virtual call", virtual_call, 1000);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
