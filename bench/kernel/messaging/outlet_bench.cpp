// Messages through cords and buses against a loop over functions that are stored the standard way.
#include "bench/support/yardstick.h"
#include "zub/atom.h"
#include "zub/bus.h"
#include "zub/class.h"
#include "zub/connection.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/symbol.h"

#include <functional>
#include <memory>
#include <unordered_map>
#include <vector>

namespace {

// Sends messages from outlets to counter objects and compares the time with std::function calls
// that add to the same kind of count. outlet_to builds an outlet with the wanted number of cords,
// each to a counter of its own, and the benchmarks keep it in a static, so it is built once and
// outside the timed loop. Bangs, ints and floats are measured against call_functions, lists and
// other messages against call_functions_by_name, which also looks the method up. The last pair
// sets 50 receivers on a bus against 50 cords from one outlet.
struct counter {
    object ob;
    long count;
};

void count_bang(counter* x) {
    ++x->count;
}

void count_int(counter* x, long value) {
    x->count += value;
}

// The comparison yields 0 or 1, so the 1.5 that send_float sends adds 1 to the count.
void count_float(counter* x, double value) {
    x->count += value > 0;
}

// Adds the number of atoms, so the three from three_atoms add 3. The symbol isn't looked at, which
// lets one function serve the eight names of the loop below as well as list and set.
void count_atoms(counter* x, symbol*, long argc, atom*) {
    x->count += argc;
}

counter* counter_new() {
    // The class is built by the first call and shared by all counters. Eight names from the loop
    // and five single ones make 13 messages, the same names that call_functions_by_name puts in
    // its map.
    static zubclass* const c = [] {
        zubclass* made = class_new("bench_counter", nullptr, nullptr, sizeof(counter), nullptr, 0);
        // As many messages as a usual class has.
        for (const char* name : {"clear", "open", "read", "write", "dump", "goto", "next", "prev"})
            class_addmethod(made, (method)count_atoms, name, ATYPE_GIMME, 0);
        class_addmethod(made, (method)count_bang, "bang", 0);
        class_addmethod(made, (method)count_int, "int", ATYPE_LONG, 0);
        class_addmethod(made, (method)count_float, "float", ATYPE_FLOAT, 0);
        class_addmethod(made, (method)count_atoms, "list", ATYPE_GIMME, 0);
        class_addmethod(made, (method)count_atoms, "set", ATYPE_GIMME, 0);
        class_register(gensym("nobox"), made);
        return made;
    }();
    return (counter*)object_alloc(c);
}

// An outlet with cords to so many objects.
outlet* outlet_to(const char* type, int receivers) {
    // The outlet gets a counter as its owner, and that one has no cord: outlet_to("int", 10) makes
    // 11 counters, 10 of them receivers.
    outlet* out = outlet_new(counter_new(), type);
    for (int i = 0; i < receivers; ++i)
        outlet_add(out, counter_new());
    return out;
}

template <int receivers> void send_bang(benchmark::State& state) {
    static outlet* const out = outlet_to("bang", receivers);
    for (auto _ : state)
        outlet_bang(out);
}

// One loop for all cords: two copies of it can differ by a tenth, just by where
// they lie in memory.
__attribute__((noinline)) void send_ints(benchmark::State& state, outlet* out) {
    for (auto _ : state)
        outlet_int(out, 1);
}

template <int receivers> void send_int(benchmark::State& state) {
    static outlet* const out = outlet_to("int", receivers);
    send_ints(state, out);
}

// Its watchpoint is gone, and another cord of the program has one.
void send_int_unwatched(benchmark::State& state) {
    static outlet* const out = [] {
        outlet* const made = outlet_to("int", 1);
        outlet* const other = outlet_to("int", 1);
        // Both outlets are watched at first, each at the target of its first cord; then only made
        // loses its monitor. other keeps one, so send_ints times an unwatched cord while a watched
        // one exists.
        for (outlet* const each : {made, other})
            outlet_addmonitor(each, counter_new(), each->connections->target, gensym("monitor"), 1);
        outlet_removemonitor(made, made->connections->target, gensym("monitor"), 1);
        return made;
    }();
    send_ints(state, out);
}

template <int receivers> void send_float(benchmark::State& state) {
    static outlet* const out = outlet_to("float", receivers);
    for (auto _ : state)
        outlet_float(out, 1.5);
}

atom* three_atoms() {
    static atom atoms[3];
    for (atom& a : atoms)
        atom_setlong(&a, 1);
    return atoms;
}

template <int receivers> void send_list(benchmark::State& state) {
    static outlet* const out = outlet_to(nullptr, receivers);
    atom* const atoms = three_atoms();
    for (auto _ : state)
        outlet_list(out, nullptr, 3, atoms);
}

template <int receivers> void send_anything(benchmark::State& state) {
    static outlet* const out = outlet_to(nullptr, receivers);
    atom* const atoms = three_atoms();
    symbol* const set = gensym("set");
    for (auto _ : state)
        outlet_anything(out, set, 3, atoms);
}

template <int receivers> void call_functions(benchmark::State& state) {
    // Holding the counters by unique_ptr keeps their addresses fixed while the vector grows, as
    // the lambdas below store plain pointers to them.
    std::vector<std::unique_ptr<counter>> counters;
    std::vector<std::function<void(long)>> functions;
    for (int i = 0; i < receivers; ++i) {
        counters.push_back(std::make_unique<counter>());
        functions.push_back([x = counters.back().get()](long value) { x->count += value; });
    }
    // Lets the functions escape, so the compiler has to assume they may change and can't turn the
    // calls into direct ones.
    benchmark::DoNotOptimize(functions.data());
    for (auto _ : state) {
        for (auto& function : functions)
            function(1);
        // Forces the counts out to memory, so the additions of one pass can't be merged with those
        // of the next.
        benchmark::ClobberMemory();
    }
}

typedef void (*atoms_function)(counter*, symbol*, long, atom*);

template <int receivers> void call_functions_by_name(benchmark::State& state) {
    // Declared before the functions because their lambdas hold a reference to it, and so destroyed
    // after them. The keys are compared by address, which works since gensym gives one symbol per
    // text.
    std::unordered_map<symbol*, atoms_function> methods;
    for (const char* name : {"clear", "open", "read", "write", "dump", "goto", "next", "prev",
                             "bang", "int", "float", "list", "set"})
        methods[gensym(name)] = count_atoms;
    std::vector<std::unique_ptr<counter>> counters;
    std::vector<std::function<void(symbol*, long, atom*)>> functions;
    for (int i = 0; i < receivers; ++i) {
        counters.push_back(std::make_unique<counter>());
        functions.push_back([x = counters.back().get(), &methods](symbol* s, long n, atom* a) {
            auto found = methods.find(s);
            if (found != methods.end())
                found->second(x, s, n, a);
        });
    }
    atom* const atoms = three_atoms();
    symbol* const set = gensym("set");
    benchmark::DoNotOptimize(functions.data());
    for (auto _ : state) {
        for (auto& function : functions)
            function(set, 3, atoms);
        benchmark::ClobberMemory();
    }
}

// Fifty receive objects, each with an outlet of its own on the bus.
void send_on_bus(benchmark::State& state) {
    static through* const bus = [] {
        // The class has to exist before through_new makes an object of it.
        through_initclass();
        through* made = through_new(gensym("bench bus"));
        for (int i = 0; i < 50; ++i)
            through_add(made, nullptr, outlet_to(nullptr, 1));
        return made;
    }();
    for (auto _ : state)
        through_scheduler_int(bus, nullptr, nullptr, 0, 1);
}

void send_through_cords(benchmark::State& state) {
    static outlet* const out = [] {
        outlet* made = outlet_to(nullptr, 0);
        // Each receiver is an outlet with one cord to a counter, just as on the bus, so a pass
        // ends in 50 counters either way.
        for (int i = 0; i < 50; ++i)
            outlet_add(made, outlet_to(nullptr, 1));
        return made;
    }();
    for (auto _ : state)
        outlet_int(out, 1);
}
} // namespace

YARDSTICK("outlet_bang, 1 cord", send_bang<1>, "vector<function>", call_functions<1>, 2.5);
YARDSTICK("outlet_int, 1 cord", send_int<1>, "vector<function>", call_functions<1>, 2.5);
YARDSTICK("outlet_int, cord no longer watched", send_int_unwatched, "never watched", send_int<1>,
          1.05);
YARDSTICK("outlet_float, 1 cord", send_float<1>, "vector<function>", call_functions<1>, 2.5);
YARDSTICK("outlet_bang, 10 cords", send_bang<10>, "vector<function>", call_functions<10>, 1.2);
YARDSTICK("outlet_int, 10 cords", send_int<10>, "vector<function>", call_functions<10>, 1.2);
YARDSTICK("outlet_float, 10 cords", send_float<10>, "vector<function>", call_functions<10>, 1.2);
YARDSTICK("outlet_list, 1 cord", send_list<1>, "function, unordered_map", call_functions_by_name<1>,
          3.0);
YARDSTICK("outlet_list, 10 cords", send_list<10>, "function, unordered_map",
          call_functions_by_name<10>, 3.0);
YARDSTICK("outlet_anything, 1 cord", send_anything<1>, "function, unordered_map",
          call_functions_by_name<1>, 3.0);
YARDSTICK("outlet_anything, 10 cords", send_anything<10>, "function, unordered_map",
          call_functions_by_name<10>, 3.0);
YARDSTICK("bus with 50 receivers", send_on_bus, "outlet with 50 cords", send_through_cords, 1.5);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
