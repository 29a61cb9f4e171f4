// Dragging many boxes, with the undo of it.
#include "bench/patcher/benchpatcher.h"
#include "bench/support/yardstick.h"
#include "patcher/editing/controller.h"
#include "patcher/patcher.h"
#include "zub/jpatchercontroller.h"

#include <juce_data_structures/juce_data_structures.h>

// Times a long drag with its undo records in two ways: through the patcher's controller, and
// through juce::UndoManager with a Move for each box and step. Both use the same 500 boxes, which
// shown_boxes() makes once, and both take the next rect from place(), so a pass is 500,000 changes
// on either side. A change must be in the box before the next step, because place() starts from
// the box's current rect.
static constexpr int dragged = 500, steps = 1000;

// As while a window shows them.
static const std::vector<_jbox*>& shown_boxes() {
    static const std::vector<_jbox*> boxes = [] {
        _jpatcher* const patcher = new_benchpatcher();
        patcher->visibleviews = 1;
        std::vector<_jbox*> made;
        atom argument;
        atom_setobj(&argument, patcher);
        for (int i = 0; i < dragged; ++i)
            made.push_back((_jbox*)object_new_typed("box"_sym, "benchbox"_sym, 1, &argument));
        return made;
    }();
    return boxes;
}

static _rect place(const _jbox* box, int step) {
    const _rect& r = box->patching_rect;
    // Four steps make a round: (+3, +2), (-3, +2), (+3, -2), (-3, -2) add up to zero. As 1,000 is
    // a multiple of 4, a pass ends where it began.
    return {r.x + (step % 2 ? -3 : 3), r.y + (step % 4 < 2 ? 2 : -2), r.width, r.height};
}

// 500 boxes follow the mouse, 1,000 times, in one transaction.
static void drag(benchmark::State& state) {
    const std::vector<_jbox*>& boxes = shown_boxes();
    void* const controller = jpatcher_get_controller(boxes[0]->patcher);
    symbol* const name = "patching_rect"_sym;
    for (auto _ : state) {
        jpatchercontroller_begintransaction(controller, "drag");
        for (int step = 0; step < steps; ++step)
            for (_jbox* box : boxes) {
                atom which;
                atom_setobj(&which, box);
                const _rect to = place(box, step);
                jpatchercontroller_setboxrect(controller, SETBOXRECT_RECORD, &which, name, &to);
            }
        jpatchercontroller_endtransaction(controller);
    }
}

// Notes the old rect when it is constructed, so it has to be made just before it is performed. The
// setter returns 0 on success while JUCE expects true, hence the negations; JUCE drops an action
// whose perform() returns false.
struct Move : juce::UndoableAction {
    Move(_jbox* b, const _rect& r) : box(b), from(b->patching_rect), to(r) {}

    bool perform() override { return !jbox_set_rect_for_sym(box, "patching_rect"_sym, &to); }
    bool undo() override { return !jbox_set_rect_for_sym(box, "patching_rect"_sym, &from); }

    _jbox* box;
    _rect from, to;
};

static void drag_with_juce(benchmark::State& state) {
    const std::vector<_jbox*>& boxes = shown_boxes();
    // juce::UndoManager is a ChangeBroadcaster, and its change messages need a MessageManager to
    // exist.
    juce::MessageManager::getInstance();
    for (auto _ : state) {
        // New in each pass, so the history starts empty. It owns the actions given to perform()
        // and deletes them, which is timed too.
        juce::UndoManager manager;
        manager.beginNewTransaction("drag");
        for (int step = 0; step < steps; ++step)
            for (_jbox* box : boxes)
                manager.perform(new Move(box, place(box, step)));
    }
}

YARDSTICK("dragging 500 boxes", drag, "juce::UndoManager", drag_with_juce, 1.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
