// Edits of everything: 10,000 boxes against 1,000, in views without a window.
#include "bench/support/yardstick.h"
#include "bench/view/benchcanvas.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/fields.h"
#include "patcher/patcher.h"
#include "view/BoxComponent.h"
#include "view/PatcherComponent.h"
#include "view/typing/TextfieldComponent.h"
#include "view/typing/TextfieldTextEditor.h"
#include "view/viewcommands.h"
#include "zub/atom.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <memory>

template <int boxes> static _patcherview* crowd() {
    static _patcherview* const view = [] {
        _patcherview* const x = new_canvas(boxes, boxes, true);
        patcherview_set_locked(x, 0);
        return x;
    }();
    return view;
}

static void tell(_patcherview* view, const char* message) {
    atom done;
    object_method_typed(view, gensym(message), 0, nullptr, &done);
}

static void undo(_patcherview* view) {
    jpatchercontroller_undo(jpatcher_get_controller(view->patcher));
}

template <int boxes> static void undo_move(benchmark::State& state) {
    _patcherview* const view = crowd<boxes>();
    for (auto _ : state) {
        state.PauseTiming();
        tell(view, "selectall");
        view->canvas->getContentComponent().keyPressed(juce::KeyPress(juce::KeyPress::rightKey));
        state.ResumeTiming();
        undo(view);
    }
}

template <int boxes> static void undo_delete(benchmark::State& state) {
    _patcherview* const view = crowd<boxes>();
    for (auto _ : state) {
        state.PauseTiming();
        tell(view, "selectall");
        view->canvas->getContentComponent().keyPressed(juce::KeyPress(juce::KeyPress::deleteKey));
        state.ResumeTiming();
        undo(view);
    }
}

template <int boxes> static void paste(benchmark::State& state) {
    _patcherview* const view = crowd<boxes>();
    tell(view, "selectall");
    tell(view, "copy");
    for (auto _ : state) {
        tell(view, "paste");
        state.PauseTiming();
        undo(view);
        state.ResumeTiming();
    }
}

template <int boxes> static void open(benchmark::State& state) {
    for (auto _ : state) {
        _patcherview* const view = new_canvas(boxes, boxes, true);
        state.PauseTiming();
        object_free(view->patcher);
        state.ResumeTiming();
    }
}

YARDSTICK("opening 10,000 boxes", open<10000>, "1,000 boxes", open<1000>, 12);
YARDSTICK("undo of moving 10,000 boxes", undo_move<10000>, "1,000 boxes", undo_move<1000>, 12);
YARDSTICK("undo of deleting 10,000 boxes", undo_delete<10000>, "1,000 boxes", undo_delete<1000>,
          12);
YARDSTICK("pasting 10,000 boxes", paste<10000>, "1,000 boxes", paste<1000>, 12);

// Boxes that change all the time, as under a piece that plays, with long cords over them.
template <int boxes> static void redraw_under_cords(benchmark::State& state) {
    static _patcherview* const view = new_canvas(boxes, boxes, false);
    juce::Image image(juce::Image::ARGB, 1900, 1130, true);
    juce::RectangleList<int> changed;
    for (const linklistelem* e = view->patcher->boxes->head; e; e = e->next)
        changed.add(view->canvas->boxComponentFromBox((_jbox*)e->thing)->getBounds());
    for (auto _ : state) {
        juce::Graphics g(image);
        g.reduceClipRegion(changed);
        view->canvas->paintEntireComponent(g, true);
    }
}

YARDSTICK("redraw 400 boxes under 400 cords", redraw_under_cords<400>, "40 under 40",
          redraw_under_cords<40>, 12);

// One box: no matter how many others there are.

static juce::Image& picture() {
    static juce::Image image(juce::Image::ARGB, 1900, 1130, true);
    return image;
}

template <int boxes> static void redraw_one(benchmark::State& state) {
    _patcherview* const view = crowd<boxes>();
    auto* const box = (_jbox*)linklist_getindex(jpatcher_boxlist(view->patcher), 5);
    for (auto _ : state) {
        jbox_redraw(box);
        jpatcher_redrawpendingnow(view->patcher);
        juce::Graphics g(picture());
        g.reduceClipRegion(view->canvas->boxComponentFromBox(box)->getBounds());
        view->canvas->paintEntireComponent(g, true);
    }
}

template <int boxes> static void scroll(benchmark::State& state) {
    _patcherview* const view = crowd<boxes>();
    int by = 3;
    for (auto _ : state) {
        view->canvas->scrollBy(0, by = -by);
        juce::Graphics g(picture());
        view->canvas->paintEntireComponent(g, true);
    }
}

template <int boxes> static void drag_one(benchmark::State& state) {
    _patcherview* const view = crowd<boxes>();
    juce::Component& content = view->canvas->getContentComponent();
    view->canvas->deselectAll();
    content.mouseDown(event_at(content, 30, 18));
    content.mouseDrag(event_at(content, 40, 18));
    float x = 40;
    for (auto _ : state) {
        x = x > 60 ? 40 : x + 1;
        content.mouseDrag(event_at(content, x, 18));
    }
    view->canvas->cancelGesture();
}

template <int boxes> static void nudge_one(benchmark::State& state) {
    _patcherview* const view = crowd<boxes>();
    atom box;
    atom_setobj(&box, linklist_getindex(jpatcher_boxlist(view->patcher), 5));
    view->canvas->deselectAll();
    view->canvas->setSelectedBoxes(1, &box);
    juce::Component& content = view->canvas->getContentComponent();
    for (auto _ : state) {
        content.keyPressed(juce::KeyPress(juce::KeyPress::rightKey));
        undo(view);
    }
}

template <int boxes> static void make_one(benchmark::State& state) {
    _patcherview* const view = crowd<boxes>();
    view->canvas->deselectAll();
    for (auto _ : state) {
        patcherview_insertat(view, "newobj"_sym, {500, 300},
                             NEWOBJECTS_TOFRONT | NEWOBJECTS_SCROLL | NEWOBJECTS_AVOIDOTHERS);
        view->canvas->endEdit();
        undo(view);
    }
}

// One more digit for the last argument, and away with it.
template <int boxes> static void type_into_one(benchmark::State& state) {
    _patcherview* const view = crowd<boxes>();
    BoxComponent* const box = view->canvas->boxComponentFromBox(
        (_jbox*)linklist_getindex(jpatcher_boxlist(view->patcher), 5));
    box->beginEdit();
    TextfieldTextEditor* const editor = box->getTextfieldComponent()->getEditor();
    editor->moveCaretToEnd(false);
    for (auto _ : state)
        for (const auto& key :
             {juce::KeyPress('1', 0, '1'), juce::KeyPress(juce::KeyPress::backspaceKey)}) {
            editor->keyPressed(key);
            jpatcher_redrawpendingnow(view->patcher);
            juce::Graphics g(picture());
            g.reduceClipRegion(box->getBounds());
            view->canvas->paintEntireComponent(g, true);
        }
    view->canvas->endEdit();
}

YARDSTICK("redraw one of 10,000 boxes", redraw_one<10000>, "of 1,000 boxes", redraw_one<1000>, 1.5);
YARDSTICK("scroll over 10,000 boxes", scroll<10000>, "over 1,000 boxes", scroll<1000>, 1.5);
YARDSTICK("drag one of 10,000 boxes", drag_one<10000>, "of 1,000 boxes", drag_one<1000>, 1.5);
YARDSTICK("nudge one of 10,000 boxes, and undo", nudge_one<10000>, "of 1,000 boxes",
          nudge_one<1000>, 1.5);
YARDSTICK("N for a new box among 10,000, and undo", make_one<10000>, "among 1,000 boxes",
          make_one<1000>, 1.5);
YARDSTICK("type into one of 10,000 boxes", type_into_one<10000>, "of 1,000 boxes",
          type_into_one<1000>, 1.5);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
