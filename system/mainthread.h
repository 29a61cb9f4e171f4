// Messages that any thread may send to what belongs to the main thread.
#pragma once

#include "zub/atom.h"
#include "zub/qelem.h"

#include <tuple>
#include <type_traits>

template <auto act> struct MainThread;

template <class Result, class Object, class... Arguments, Result (*act)(Object*, Arguments...)>
struct MainThread<act> {
    static void call(Object* x, Arguments... arguments) {
        if constexpr ((std::is_same_v<Arguments, atom*> || ...)) {
            defer(x, (method)act, arguments...);
        } else {
            atom atoms[sizeof...(Arguments) + 1]{}, *next = atoms;
            (store(next++, arguments), ...);
            defer(x, (method)run, nullptr, (long)sizeof...(Arguments), atoms);
        }
    }

private:
    static void store(atom* a, long value) { atom_setlong(a, value); }
    static void store(atom* a, double value) { atom_setfloat(a, value); }
    static void store(atom* a, symbol* value) { atom_setsym(a, value); }
    static void get(const atom* a, long& value) { value = atom_getlong(a); }
    static void get(const atom* a, double& value) { value = atom_getfloat(a); }
    static void get(const atom* a, symbol*& value) { value = atom_getsym(a); }

    static void run(Object* x, symbol*, long, atom* atoms) {
        std::tuple<Arguments...> values;
        std::apply([&](Arguments&... value) { (get(atoms++, value), ...); }, values);
        std::apply([x](Arguments... value) { act(x, value...); }, values);
    }
};

// A method that calls `act` on the main thread: at once when it is called there, else later. The
// arguments of `act` are long, double or symbol*, or a whole message; nobody gets its result.
template <auto act> inline const auto on_mainthread = (method)MainThread<act>::call;

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
