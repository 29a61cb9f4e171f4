// Chains of objects against the same chain of plain C++ objects, lists against the bare outlet
// calls that they make, and expressions against muParser, which knows doubles alone.
#include "bench/support/yardstick.h"
#include "kernel/object/classic.h"
#include "objects/builtin.h"
#include "objects/expression.h"
#include "zub/atom.h"
#include "zub/inlet.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/symbol.h"

#include <muParser.h>

#include <cmath>
#include <memory>
#include <vector>

namespace {

// Times messages sent through outlets against cheaper calls that do similar work, and expressions
// against muParser. The outlet benchmarks build their objects once in static locals, connect them
// to an outlet that plays the part of a patch cord, and then only send through it in the timed
// loop. Statics matter here because the benchmark library calls a function again with other
// iteration counts, and the same objects then serve every run. Objects come from make, which
// starts the object system before it creates anything; code that needs the system earlier calls
// start_objects itself, and repeated calls cost only a check.
void start_objects() {
    static const bool started = [] {
        objects_init();
        internals_initclass();
        return true;
    }();
    benchmark::DoNotOptimize(started);
}

// The atoms live in the by-value vector, so they last until the constructor returns. An empty list
// passes a count of 0.
void* make(const char* name, std::vector<atom> arguments) {
    start_objects();
    return object_new_typed(gensym("box"), gensym(name), (long)arguments.size(), arguments.data());
}

atom number(long value) {
    atom a;
    atom_setlong(&a, value);
    return a;
}

atom word(const char* text) {
    atom a;
    atom_setsym(&a, gensym(text));
    return a;
}

// Both chains use this length, so each pass makes the same number of hops on either side.
constexpr int chain_length = 10;

void chained_operators(benchmark::State& state) {
    // Must be declared before cord, whose initialiser connects to it.
    static void* const first = [] {
        void* before = nullptr;
        void* start = nullptr;
        for (int i = 0; i < chain_length; ++i) {
            void* x = make("+", {number(1)});
            // The first object has no predecessor and is remembered as the head; each later one is
            // connected to outlet 0 of the one before. The outlet of the last stays unconnected.
            if (before)
                outlet_add(outlet_nth(before, 0), x);
            else
                start = x;
            before = x;
        }
        return start;
    }();
    static outlet* const cord = [] {
        outlet* out = outlet_new(nullptr, "int");
        outlet_add(out, first);
        return out;
    }();
    long n = 0;
    for (auto _ : state)
        outlet_int(cord, n++);
}

// Does in one virtual call what a link of the object chain does: store the number, add, pass the
// sum on. With ten links, receive(5) on the first hands 6 to the second, and the tenth computes
// 15.
struct Adder {
    virtual ~Adder() = default;
    virtual void receive(long n) {
        left = n;
        // The last link has no next. It gives its sum to DoNotOptimize, as otherwise the compiler
        // could drop the additions of the whole chain.
        if (next)
            next->receive(left + right);
        else
            benchmark::DoNotOptimize(left + right);
    }
    long left = 0, right = 1;
    // Not owned. The vector of unique_ptr in chained_virtual_calls keeps the links alive.
    Adder* next = nullptr;
};

void chained_virtual_calls(benchmark::State& state) {
    std::vector<std::unique_ptr<Adder>> chain;
    for (int i = 0; i < chain_length; ++i) {
        chain.push_back(std::make_unique<Adder>());
        if (i)
            chain[i - 1]->next = chain[i].get();
    }
    Adder* first = chain[0].get();
    // Hides where the pointer comes from, so the compiler cannot resolve the virtual calls in
    // advance and inline them.
    benchmark::DoNotOptimize(first);
    long n = 0;
    for (auto _ : state)
        first->receive(n++);
}

// An object's outlets end in objects that only store.
void* with_ends(void* x) {
    // Each outlet gets an int of its own and is connected to that object's inlet 1, not to the
    // object itself.
    for (long i = 0; i < outlet_count(x); ++i)
        outlet_add(outlet_nth(x, i), inlet_nth(make("int", {}), 1));
    return x;
}

void trigger_three(benchmark::State& state) {
    static void* const x = with_ends(make("trigger", {word("i"), word("i"), word("i")}));
    static outlet* const cord = [] {
        outlet* out = outlet_new(nullptr, "int");
        outlet_add(out, x);
        return out;
    }();
    for (auto _ : state)
        outlet_int(cord, 1);
}

void unpack_three(benchmark::State& state) {
    static void* const x = with_ends(make("unpack", {number(0), number(0), number(0)}));
    // Made without a type, unlike the cords that carry an int, because a list goes through this
    // one.
    static outlet* const cord = [] {
        outlet* out = outlet_new(nullptr, nullptr);
        outlet_add(out, x);
        return out;
    }();
    atom atoms[] = {number(1), number(2), number(3)};
    for (auto _ : state)
        outlet_list(cord, nullptr, 3, atoms);
}

// The message to the object and its three.
template <bool list> void bare_calls(benchmark::State& state) {
    static void* const x = with_ends(make("unpack", {number(0), number(0), number(0)}));
    static outlet* const cord = [] {
        outlet* out = outlet_new(nullptr, list ? nullptr : "int");
        // The receiver suits the message: a list goes to a messfilt without arguments, an int to
        // an inlet that only stores.
        outlet_add(out, list ? make("messfilt", {}) : inlet_nth(make("int", {}), 1));
        return out;
    }();
    // The unpack receives nothing here. Only its outlets are borrowed, so that the loop below
    // calls the same kind of outlets, with the same ends, as unpack_three does.
    outlet* const outlets[] = {outlet_nth(x, 0), outlet_nth(x, 1), outlet_nth(x, 2)};
    atom atoms[] = {number(1), number(2), number(3)};
    for (auto _ : state) {
        if (list)
            outlet_list(cord, nullptr, 3, atoms);
        else
            outlet_int(cord, 1);
        // Runs i through 2, 1, 0, so 3 leaves the last outlet first and 1 leaves the first outlet
        // last.
        for (int i = 3; i-- > 0;)
            outlet_int(outlets[i], atoms[i].value.as_long);
    }
}

void pack_three(benchmark::State& state) {
    static void* const x = [] {
        void* made = make("pack", {number(0), number(0), number(0)});
        // The packed list ends in a messfilt without arguments, the same end that bare_list sends
        // to.
        outlet_add(outlet_nth(made, 0), make("messfilt", {}));
        return made;
    }();
    static outlet* const cord = [] {
        outlet* out = outlet_new(nullptr, "int");
        outlet_add(out, x);
        return out;
    }();
    for (auto _ : state)
        outlet_int(cord, 1);
}

void bare_list(benchmark::State& state) {
    static void* const x = make("messfilt", {});
    static outlet* const cord = outlet_new(nullptr, "int");
    // This initialiser also connects cord, so cord has to be declared first. Doing it in here
    // makes sure that the connection is added once and not again at each run.
    static outlet* const out = [] {
        outlet_add(cord, inlet_nth(make("int", {}), 1));
        outlet* made = outlet_new(nullptr, nullptr);
        outlet_add(made, x);
        return made;
    }();
    atom atoms[] = {number(1), number(2), number(3)};
    for (auto _ : state) {
        outlet_int(cord, 1);
        outlet_list(out, nullptr, 3, atoms);
    }
}

constexpr int receivers = 1000;

// Makes a new int at each call, so no two cords share an end.
void* storing_end() {
    return inlet_nth(make("int", {}), 1);
}

void send_to_receivers(benchmark::State& state) {
    // The cord reaches the send alone. The receives are found through the shared name "bench", and
    // each passes the number to an end of its own.
    static outlet* const cord = [] {
        for (int i = 0; i < receivers; ++i)
            outlet_add(outlet_nth(make("receive", {word("bench")}), 0), storing_end());
        outlet* out = outlet_new(nullptr, "int");
        outlet_add(out, make("send", {word("bench")}));
        return out;
    }();
    for (auto _ : state)
        outlet_int(cord, 1);
}

void outlet_to_receivers(benchmark::State& state) {
    static outlet* const out = [] {
        // The outlet is created before the first call of make in this function, so the system has
        // to be started explicitly.
        start_objects();
        outlet* made = outlet_new(nullptr, "int");
        for (int i = 0; i < receivers; ++i)
            outlet_add(made, storing_end());
        return made;
    }();
    for (auto _ : state)
        outlet_int(out, 1);
}

// Element 0 is written for expr_new, element 1 is the same formula for muParser. With a = 1 and b
// = 2 both mean (2.5 + 2) / 2 - 1 = 1.25.
constexpr const char* arithmetic[] = {"($f1 * 2.5 + $f2) / ($f1 + 1.) - $f2 * 0.5",
                                      "(a * 2.5 + b) / (a + 1) - b * 0.5"};
constexpr const char* functions[] = {"sin($f1) * 0.5 + sqrt($f2)", "sin(a) * 0.5 + sqrt(b)"};

template <const char* const* text> void evaluate(benchmark::State& state) {
    start_objects();
    atom inputs[EXPR_INPUTS];
    const atom source = word(text[0]);
    expr* x = expr_new(1, &source, inputs);
    // Refers into the expression's own inputs, so changing a is enough to change the next
    // evaluation.
    double& a = x->inputs[0].value.as_float;
    x->inputs[1].value.as_float = 2;
    ex_ex result;
    for (auto _ : state) {
        a += 0.1;
        ex_eval(x, x->inputs, x->nodes, &result);
        benchmark::DoNotOptimize(result.value.as_float);
    }
    freeobject(x);
}

template <const char* const* text> void evaluate_muparser(benchmark::State& state) {
    mu::Parser parser;
    double a = 0, b = 2;
    // muParser keeps the addresses, so Eval sees each new value of a without another call.
    parser.DefineVar("a", &a);
    parser.DefineVar("b", &b);
    parser.SetExpr(text[1]);
    for (auto _ : state) {
        // A changing input keeps the result from being a constant. muParser parses the text at the
        // first Eval and reuses the outcome after that.
        a += 0.1;
        benchmark::DoNotOptimize(parser.Eval());
    }
}

} // namespace

YARDSTICK("ten chained + 1", chained_operators, "ten virtual calls", chained_virtual_calls, 12);
// A trigger receives an int, so its yardstick sends an int before the three outlet calls. That of
// unpack, below, sends a list instead.
YARDSTICK("trigger i i i", trigger_three, "bare outlet calls", bare_calls<false>, 1.3);
YARDSTICK("unpack 0 0 0", unpack_three, "bare outlet calls", bare_calls<true>, 1.3);
YARDSTICK("pack 0 0 0", pack_three, "bare outlet calls", bare_list, 1.3);
YARDSTICK("expression of operators", evaluate<arithmetic>, "muParser",
          evaluate_muparser<arithmetic>, 2);
YARDSTICK("expression with functions", evaluate<functions>, "muParser",
          evaluate_muparser<functions>, 2);
YARDSTICK("send to 1,000 receivers", send_to_receivers, "outlet with 1,000 cords",
          outlet_to_receivers, 4);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
