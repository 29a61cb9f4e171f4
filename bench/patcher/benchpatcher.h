// A patcher full of boxes, for benchmarks.
#pragma once

#include "kernel/object/symbol_literal.h"
#include "tests/support/start_kernel.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/eventcontext.h"
#include "zub/inlet.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/outlet.h"

#include <vector>

// Builds a patcher with 10,000 boxes in a grid once per process and lends it to benchmarks, so
// that none of them pays for it inside its loop. made_benchpatcher() gets the patcher from
// new_benchpatcher(), whose first call starts the kernel and registers the box class; both must be
// done before a box can be made. Each box then takes the patcher as its creation argument. What
// made_benchpatcher() returns is shared, so a benchmark that changes boxes changes them for the
// others too.
struct benchpatcher {
    _jpatcher* patcher;
    std::vector<_jbox*> boxes; // in rows of 100, without gaps
};

inline zubclass* s_benchbox_class;

// One inlet and two outlets.
inline void* benchbox_new(symbol*, long count, atom* atoms) {
    auto* const box = (_jbox*)object_alloc(s_benchbox_class);
    // A result other than zero means failure: the half-made box is freed here and the caller gets
    // null.
    if (jbox_new(box, boxflag_drawfirstin | boxflag_growboth, count, atoms)) {
        object_free(box);
        return nullptr;
    }
    box->firstin = &box->header;
    outlet_new(box, nullptr);
    outlet_new(box, nullptr);
    jbox_ready(box);
    return box;
}

inline _jpatcher* new_benchpatcher() {
    static const bool started = [] {
        start_kernel();
        eventcontext_startup();
        scheduler_init();
        jpatcher_api_init();
        s_benchbox_class = class_new("benchbox", (method)benchbox_new, (method)jbox_free,
                                     sizeof(_jbox), nullptr, ATYPE_GIMME, 0);
        jbox_initclass(s_benchbox_class, 0);
        return !class_register("box"_sym, s_benchbox_class);
    }();
    (void)started;
    return (_jpatcher*)object_new_typed("nobox"_sym, "jpatcher"_sym, 0, nullptr);
}

inline const benchpatcher& made_benchpatcher() {
    static const benchpatcher made = [] {
        benchpatcher all = {new_benchpatcher(), {}};
        atom argument;
        atom_setobj(&argument, all.patcher);
        for (int i = 0; i < 10000; ++i) {
            auto* const box = (_jbox*)object_new_typed("box"_sym, "benchbox"_sym, 1, &argument);
            // Box i stands in column i % 100 and row i / 100, edge to edge with its neighbours:
            // box 4550 covers x from 3000 to 3060 and y from 990 to 1012.
            jbox_setrect(box, "patching_rect"_sym, i % 100 * 60, i / 100 * 22, 60, 22);
            all.boxes.push_back(box);
        }
        return all;
    }();
    return made;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
