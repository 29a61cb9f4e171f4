// Big patchers: 10,000 boxes, each joined to the next by a cord. The yardstick does the same to ten
// patchers of 1,000: a step that looks at all cords for every box would take ten times as long.
#include "bench/support/yardstick.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/cords/jpatchline.h"
#include "tests/support/start_kernel.h"
#include "zub/atom.h"
#include "zub/clock.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/typedmess.h"

#include <memory>
#include <vector>

namespace {

// Set at the end of start() and read by box_new(), so start() has to run before the first box is
// made.
zubclass* s_class;

void* box_new(symbol*, long count, atom* atoms) {
    auto* x = (_jbox*)object_alloc(s_class);
    if (jbox_new(x, boxflag_drawfirstin, count, atoms)) {
        object_free(x);
        return nullptr;
    }
    x->firstin = &x->header;
    outlet_new(x, nullptr);
    jbox_ready(x);
    return x;
}

void start() {
    static const bool started = [] {
        start_kernel();
        jpatcher_api_init();
        zubclass* c = class_new("cordbox", (method)box_new, (method)jbox_free, sizeof(_jbox),
                                nullptr, ATYPE_GIMME, 0);
        c->flags |= CLASS_FLAG_NEWDICTIONARY;
        jbox_initclass(c, 0);
        class_addmethod(c, (method)nullfn, "int", ATYPE_LONG, 0);
        class_register("box"_sym, c);
        s_class = c;
        return true;
    }();
    (void)started;
}

// A patcher with its boxes and cords. With star, all cords leave box 0; otherwise each box is
// joined to the next. The destructor frees the patcher alone, as boxes holds plain pointers that
// may already be stale: remove() frees the boxes first. Copying is forbidden because two copies
// would free the same patcher.
struct patch {
    explicit patch(long count, bool star = false) {
        start();
        _dictionary* d = dictionary_new();
        atom a;
        atom_setobj(&a, d);
        patcher = object_new_typed("nobox"_sym, "jpatcher"_sym, 1, &a);
        object_free(d);
        // Columns are 80 apart and each box lies one unit lower than the one before: box 250 is at
        // (4000, 250).
        for (long i = 0; i < count; ++i)
            add_box((double)(i % 100) * 80, (double)i);
        // All cords are made between this call and jpatchline_endsort(), which must follow it.
        jpatchline_beginsort();
        // Starts at 1, so count boxes get count - 1 cords: 9,999 in one big patcher, 9,990 in ten
        // small ones.
        for (long i = 1; i < count; ++i)
            connect(boxes[star ? 0 : i - 1], boxes[i]);
        jpatchline_endsort();
    }
    ~patch() { object_free(patcher); }
    patch(const patch&) = delete;

    void add_box(double x, double y) {
        _dictionary* d = dictionary_new();
        // Put in as a reference, because the dictionary is freed below while the patcher has to
        // live on.
        dictionary_appendobject_flags(d, "#P"_sym, patcher, KFLAG_REF);
        atom rect[4];
        const double values[] = {x, y, 60, 20};
        for (int i = 0; i < 4; ++i)
            atom_setfloat(rect + i, values[i]);
        dictionary_appendatoms(d, "patching_rect"_sym, 4, rect);
        atom a;
        atom_setobj(&a, d);
        boxes.push_back((_jbox*)object_new_typed("box"_sym, "cordbox"_sym, 1, &a));
        object_free(d);
    }

    // The cord's arguments are the patcher, the source box and its outlet number, then the
    // destination box and its inlet number. Both numbers are 0, the only outlet and the first
    // inlet.
    void connect(_jbox* from, _jbox* to) {
        atom atoms[5];
        atom_setobj(atoms, patcher);
        atom_setobj(atoms + 1, from);
        atom_setlong(atoms + 2, 0);
        atom_setobj(atoms + 3, to);
        atom_setlong(atoms + 4, 0);
        object_new_typed("nobox"_sym, "jpatchline"_sym, 5, atoms);
    }

    // Sends one message for all boxes: the attribute's name, two floats, then an atom for each
    // box, 10,003 atoms for 10,000 boxes. The list is built anew in each call and so is timed, but
    // both sides of the yardstick add up to the same number of boxes.
    void drag() {
        std::vector<atom> atoms(3);
        atom_setsym(&atoms[0], "patching_rect"_sym);
        atom_setfloat(&atoms[1], 1);
        atom_setfloat(&atoms[2], 1);
        for (_jbox* box : boxes)
            atom_setobj(&atoms.emplace_back(), box);
        // The data pointer is taken only now, since emplace_back() may have moved the atoms while
        // the list grew.
        object_method_typed(patcher, "moveboxes"_sym, (long)atoms.size(), atoms.data(), nullptr);
    }

    void* patcher;
    std::vector<_jbox*> boxes;
};

// Each patch dies at the end of its loop step, so freeing is timed along with making, and only one
// patch exists at a time.
template <long patchers> void make(benchmark::State& state) {
    for (auto _ : state)
        for (long i = 0; i < patchers; ++i)
            patch made(10000 / patchers);
}

// The patches are made before the loop and dragged again in each pass. With star, one outlet has
// 9,999 cords in the big patcher and 999 in each small one.
template <long patchers, bool star = false> void drag(benchmark::State& state) {
    std::vector<std::unique_ptr<patch>> all;
    for (long i = 0; i < patchers; ++i)
        all.push_back(std::make_unique<patch>(10000 / patchers, star));
    for (auto _ : state)
        for (auto& each : all)
            each->drag();
}

template <long patchers> void remove(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        std::vector<std::unique_ptr<patch>> all;
        for (long i = 0; i < patchers; ++i)
            all.push_back(std::make_unique<patch>(10000 / patchers));
        state.ResumeTiming();
        // Freeing a box leaves the vector as it is, so the loop may go on. The patchers themselves
        // go when all leaves its scope, with the clock still running.
        for (auto& each : all)
            for (_jbox* box : each->boxes)
                object_free(box);
    }
}

YARDSTICK("make and free 10000 boxes and cords", make<1>, "ten times 1000", make<10>, 1.5);
YARDSTICK("drag 10000 boxes with cords", drag<1>, "ten times 1000", drag<10>, 1.5);
YARDSTICK("drag 10000 boxes joined to one outlet", drag<1, true>, "ten times 1000", drag<10, true>,
          1.5);
YARDSTICK("delete 10000 boxes with cords", remove<1>, "ten times 1000", remove<10>, 1.5);

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
