// Telling a patcher's views about a change, and finding one of many boxes by its id.
#include "bench/support/yardstick.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "tests/support/start_kernel.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/timerthread.h"

#include <juce_core/juce_core.h>

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

// Times two operations of a patcher that holds 10,000 boxes and 4 views: telling its views about a
// box, and finding a box by its id. The benchmarks share one Document, built when it is first
// asked for. The notice is set against a juce::ListenerList with as many listeners, the lookup
// against an unordered_map keyed by the same id symbols. Both sides of a pair take the boxes in
// the same order, so they touch the same records.
static constexpr int box_count = 10000;
static constexpr int view_count = 4;

// The object header comes first, so the pointer from object_alloc serves both as object and as
// countingview.
struct countingview {
    object ob;
    long heard;
};

// Reads the first atom without looking at the count, so a notice must carry at least one. The
// comparison adds 0 or 1, just as CountingListener does.
static void hear(countingview* view, symbol*, long, atom* atoms) {
    view->heard += atom_getsym(atoms) == "redraw"_sym;
}

// A patcher of many boxes in a few views. The boxes are bare records.
struct Document {
    _jpatcher* patcher;
    std::vector<_jbox*> boxes;

    Document() {
        start_kernel();
        defer_init();
        sched_init();
        jpatcher_api_init();
        zubclass* box_class =
            class_new("barebox", nullptr, nullptr, sizeof(_jbox), nullptr, ATYPE_CANT, 0);
        zubclass* view_class = class_new("countingview", nullptr, nullptr, sizeof(countingview),
                                         nullptr, ATYPE_CANT, 0);
        class_addmethod(view_class, (method)hear, "boxnotify", ATYPE_GIMME, 0);
        class_register("nobox"_sym, box_class);
        class_register("nobox"_sym, view_class);
        atom argument;
        atom_setobj(&argument, dictionary_new());
        patcher = (_jpatcher*)object_new_typed("nobox"_sym, "jpatcher"_sym, 1, &argument);
        for (int i = 0; i < box_count; ++i) {
            // A bare object_alloc stands in for a box constructor, so the patcher and the id are
            // set by hand here, before the box is linked.
            auto* box = (_jbox*)object_alloc(box_class);
            box->patcher = (object*)patcher;
            box->id = jpatcher_newobjid(patcher);
            jpatcher_linkbox(patcher, box);
            boxes.push_back(box);
        }
        for (int i = 0; i < view_count; ++i)
            jpatcher_linkview(patcher, object_alloc(view_class));
    }
};

static Document& document() {
    static auto* const made = new Document; // kept to the end, as the classes are
    return *made;
}

static void notify_views(benchmark::State& state) {
    Document& d = document();
    size_t i = 0;
    for (auto _ : state)
        jpatcher_boxnotify(d.patcher, d.boxes[i++ % box_count], "redraw"_sym);
}

struct Listener {
    virtual ~Listener() = default;
    virtual void changed(const juce::Identifier& what, _jbox* box) = 0;
};

struct CountingListener : Listener {
    long heard = 0;
    void changed(const juce::Identifier& what, _jbox* box) override {
        // Static, so the text becomes an Identifier once, and each call costs just a comparison.
        static const juce::Identifier redraw("redraw");
        heard += what == redraw;
        benchmark::DoNotOptimize(box);
    }
};

static void call_listeners(benchmark::State& state) {
    Document& d = document();
    juce::ListenerList<Listener> list;
    CountingListener listeners[view_count];
    for (auto& l : listeners)
        list.add(&l);
    const juce::Identifier redraw("redraw");
    size_t i = 0;
    // The lambda takes i by reference and ++i follows the whole call, so all four listeners hear
    // about the same box.
    for (auto _ : state)
        list.call([&](Listener& l) { l.changed(redraw, d.boxes[i % box_count]); }), ++i;
    benchmark::DoNotOptimize(listeners[0].heard);
}

YARDSTICK("jpatcher_boxnotify to 4 views", notify_views, "juce::ListenerList::call", call_listeners,
          10.0);

static void find_box(benchmark::State& state) {
    Document& d = document();
    size_t i = 0;
    // Steps of 7 avoid a plain walk in order. As 7 and 10,000 share no factor, each box comes up
    // once before any repeats: 0, 7 and so on to 9996, then 10003 % 10000 = 3.
    for (auto _ : state)
        benchmark::DoNotOptimize(
            jpatcher_getboxfromid(d.patcher, d.boxes[i++ * 7 % box_count]->id));
}

static void find_in_map(benchmark::State& state) {
    Document& d = document();
    std::unordered_map<symbol*, _jbox*> boxes;
    // Filled before the timed loop. The keys are symbol pointers, so the map hashes addresses and
    // compares no text.
    for (_jbox* box : d.boxes)
        boxes[box->id] = box;
    size_t i = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(boxes.find(d.boxes[i++ * 7 % box_count]->id));
}

YARDSTICK("jpatcher_getboxfromid, 10000 boxes", find_box, "std::unordered_map::find", find_in_map,
          2.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
