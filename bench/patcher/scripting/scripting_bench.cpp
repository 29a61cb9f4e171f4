// Scripts that send to boxes by name, and that build large patchers.
#include "bench/patcher/benchpatcher.h"
#include "bench/support/yardstick.h"
#include "objects/builtin.h"
#include "patcher/scripting/scripting.h"
#include "zub/loader.h"
#include "zub/typedmess.h"

#include <string>

// Times script messages to a patcher: "send" to a box by name, and the "newdefault" and "connect"
// that build a patcher. Small helpers fill the atoms, and new_scripted() makes patchers for both
// parts. Sending is set against the same int given straight to the box's object. Building is set
// against itself in smaller pieces, so its ratio shows how the time grows with the number of
// boxes.
static atom symbol_atom(const char* name) {
    atom a;
    atom_setsym(&a, gensym(name));
    return a;
}

static atom long_atom(long value) {
    atom a;
    atom_setlong(&a, value);
    return a;
}

static _jpatcher* new_scripted() {
    _jpatcher* const x = new_benchpatcher();
    // The static initializer runs this setup once per process, after the first patcher has been
    // made.
    static const bool started = [] {
        objects_init();
        internals_initclass();
        return true;
    }();
    (void)started;
    return x;
}

// --- While people play

static _jpatcher* playing() {
    static _jpatcher* const made = [] {
        _jpatcher* const x = new_scripted();
        // A hundred named boxes, store0 to store99, so that store50 has to be found among others.
        for (int i = 0; i < 100; ++i) {
            atom atoms[] = {symbol_atom("newdefault"),
                            symbol_atom(("store" + std::to_string(i)).c_str()), symbol_atom("int")};
            jpatcher_script(x, nullptr, 3, atoms);
        }
        return x;
    }();
    return made;
}

static void script_send(benchmark::State& state) {
    _jpatcher* const x = playing();
    // Filled before the loop, so making the symbols is not timed.
    atom atoms[] = {symbol_atom("send"), symbol_atom("store50"), long_atom(5)};
    for (auto _ : state)
        typedmess(x, "script"_sym, 3, atoms);
}

static void send(benchmark::State& state) {
    // The name is looked up once, outside the loop, which leaves only the typed message as
    // yardstick.
    void* const object = jbox_get_object(jpatcher_getnamedbox(playing(), gensym("store50")));
    atom value = long_atom(5);
    for (auto _ : state)
        typedmess(object, "int"_sym, 1, &value);
}

YARDSTICK("script send", script_send, "the typed message alone", send, 2.0);

// --- Building

// A chain of object boxes, each joined to the one before.
static void build(int count) {
    _jpatcher* const x = new_scripted();
    std::string last;
    for (int i = 0; i < count; ++i) {
        const std::string name = "box" + std::to_string(i);
        // Box 250 comes to x = 50 * 60 = 3000 and y = 2 * 22 = 44, with the object "+ 250".
        atom box[] = {symbol_atom("newdefault"), symbol_atom(name.c_str()), long_atom(i % 100 * 60),
                      long_atom(i / 100 * 22),   symbol_atom("+"),          long_atom(i)};
        jpatcher_script(x, nullptr, 6, box);
        atom cord[] = {symbol_atom("connect"), symbol_atom(last.c_str()), long_atom(0),
                       symbol_atom(name.c_str()), long_atom(0)};
        // The first box has none before it to join, so its cord is not sent.
        if (i)
            jpatcher_script(x, nullptr, 5, cord);
        last = name;
    }
    object_free(x);
}

static void build_5000(benchmark::State& state) {
    for (auto _ : state)
        build(5000);
}

// Ten times 500 is also 5,000 boxes. Linear building gives a ratio near 1, while time that grew
// with the square would give 5000² / (10 * 500²) = 10, well above the limit of 3.
static void build_500(benchmark::State& state) {
    for (auto _ : state)
        for (int i = 0; i < 10; ++i)
            build(500);
}

YARDSTICK("5,000 boxes by script", build_5000, "10 times 500 boxes", build_500, 3.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
