// Edits of everything: 10,000 boxes against 1,000, in windows.
#include "bench/support/yardstick.h"
#include "bench/view/benchcanvas.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/editing/newobjects.h"
#include "patcher/fields.h"
#include "patcher/patcher.h"
#include "view/boxes/BoxComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "view/commands/viewcommands.h"
#include "view/typing/TextfieldComponent.h"
#include "view/typing/TextfieldTextEditor.h"
#include "zub/atom.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <vector>

// Times edits, painting and gestures in patchers of 10,000 boxes against 1,000. Edits of
// everything go through edit_in_turns, which prepares its views untimed, times the edit and cleans
// up untimed again. Work on a single box, and scrolling, use the one window that crowd keeps for
// each number of boxes and draw into a shared picture. These views live as long as the program and
// are used again by later runs, so a benchmark has to leave the boxes as it found them. Windows
// are painted only while the message loop runs, which happens here for 50 ms at a time.
static void paint_windows() {
    juce::MessageManager::getInstance()->runDispatchLoopUntil(50);
}

// Each number of boxes has one window, made on the first call and shared by the benchmarks that
// ask for it. The loop runs once before the view is handed out, so that the first painting of the
// window isn't timed with the work.
template <int boxes> static _patcherview* crowd() {
    static _patcherview* const view = [] {
        _patcherview* const x = open_window(new_crowd(boxes, boxes, true));
        patcherview_set_locked(x, 0);
        paint_windows();
        return x;
    }();
    return view;
}

// Sends a message without arguments. What the method answers goes into an atom that nobody reads,
// so a message that fails goes unnoticed here.
static void tell(_patcherview* view, const char* message) {
    atom done;
    object_method_typed(view, gensym(message), 0, nullptr, &done);
}

static void undo(_patcherview* view) {
    tell(view, "undo");
}

// Edits of all boxes touch 10,000 of them on either side, in one patcher or in ten that take turns:
// one small patcher alone would stay in the processor's caches, which none does between two edits
// by hand, and would be done within a moment in which the machine happens to be idle. What is
// measured is one turn.
template <int boxes> constexpr int turns = 10000 / boxes;

// Unlocks the view, since the edits that follow are those of an unlocked patcher.
static _patcherview* show_once(int boxes) {
    _patcherview* const view = open_window(new_crowd(boxes, boxes, true));
    patcherview_set_locked(view, 0);
    return view;
}

// Another view, in the other layout, marks what this one selects.
static _patcherview* show_twice(int boxes) {
    // All boxes are added to the presentation first, or the second view, which shows that layout,
    // would have none of them to mark. The first view is returned: edits start there, and the
    // other has to follow.
    _patcherview* const view = show_once(boxes);
    tell(view, "selectall");
    tell(view, "addtopresentation");
    _patcherview* const other = open_window(view->patcher);
    patcherview_set_presentation(other, 1);
    patcherview_set_locked(other, 0);
    return view;
}

// The function that opens a view is a template argument, because the lambda that fills the static
// list captures nothing. The list belongs to the instantiation: undo_move and undo_delete pass the
// same types through undo_key and so share their views, while each command in run has its own.
template <int boxes, auto show = show_once, class Before, class Edit, class After>
static void edit_in_turns(benchmark::State& state, Before before, Edit edit, After after) {
    static const std::vector<_patcherview*> views = [] {
        std::vector<_patcherview*> made;
        for (int i = 0; i < turns<boxes>; ++i)
            made.push_back(show(boxes));
        return made;
    }();
    // One pass counts as turns<boxes> iterations, so the time reported is that of one patcher.
    // With 1,000 boxes ten views are edited and the time is divided by ten; with 10,000 there is
    // one view and one iteration.
    while (state.KeepRunningBatch(turns<boxes>)) {
        state.PauseTiming();
        std::for_each(views.begin(), views.end(), before);
        // Repaints left over from the preparation are handled here, while the clock stands still.
        paint_windows();
        state.ResumeTiming();
        std::for_each(views.begin(), views.end(), edit);
        state.PauseTiming();
        std::for_each(views.begin(), views.end(), after);
        state.ResumeTiming();
    }
}

static void nothing(_patcherview*) {
}

// The key press makes the change untimed, and only its undo is timed. Each pass thus ends with the
// boxes where they were, ready for the next press.
template <int boxes> static void undo_key(benchmark::State& state, int key) {
    const auto press = [key](_patcherview* view) {
        tell(view, "selectall");
        view->canvas->getContentComponent().keyPressed(juce::KeyPress(key));
    };
    edit_in_turns<boxes>(state, press, undo, nothing);
}

template <int boxes> static void undo_move(benchmark::State& state) {
    undo_key<boxes>(state, juce::KeyPress::rightKey);
}

template <int boxes> static void undo_delete(benchmark::State& state) {
    undo_key<boxes>(state, juce::KeyPress::deleteKey);
}

template <int boxes> static void paste(benchmark::State& state) {
    // The copy is taken once, from the shared crowd, and pasted into the other views again and
    // again. It leaves everything in the crowd selected, which is why benchmarks that work on one
    // box there deselect first.
    tell(crowd<boxes>(), "selectall");
    tell(crowd<boxes>(), "copy");
    const auto paste_and_record = [](_patcherview* view) {
        tell(view, "paste");
        record_waitingboxes(); // else the next edit does it
    };
    // The undo comes after the clock has stopped and takes the pasted boxes away. Without it the
    // patchers would grow with each pass and later pastes would be slower.
    edit_in_turns<boxes>(state, nothing, paste_and_record, undo);
}

template <int boxes> static void undo_move_in_two(benchmark::State& state) {
    const auto press = [](_patcherview* view) {
        tell(view, "selectall");
        view->canvas->getContentComponent().keyPressed(juce::KeyPress(juce::KeyPress::rightKey));
    };
    const auto undo_there = [](_patcherview* view) { tell(view, "undo"); };
    edit_in_turns<boxes, show_twice>(state, press, undo_there, nothing);
}

template <int boxes> static void select_in_two(benchmark::State& state) {
    // Deselecting is the untimed preparation, so that selecting all has every box to mark again,
    // in both views.
    edit_in_turns<boxes, show_twice>(
        state, patcherview_deselectall, [](_patcherview* view) { tell(view, "selectall"); },
        nothing);
}

// A command for all boxes but the uppermost one, there and back.
template <int boxes, symbol_text command> static void run(benchmark::State& state) {
    const auto select = [](_patcherview* view) {
        tell(view, "selectall");
        // The end of the box list is the uppermost box. It stays unselected, so that there is one
        // box left for the others to be moved past. The list must not be empty, as tail is used
        // unchecked.
        auto* const last = (_jbox*)jpatcher_boxlist(view->patcher)->tail->thing;
        view->canvas->deselectBox(view->canvas->boxComponentFromBox(last));
    };
    const auto there_and_back = [](_patcherview* view) {
        tell(view, command.text);
        undo(view);
    };
    edit_in_turns<boxes>(state, select, there_and_back, nothing);
}

template <int boxes> static void open(benchmark::State& state) {
    while (state.KeepRunningBatch(turns<boxes>)) {
        // The time covers building the patchers as well as opening their windows. They are freed
        // with the clock stopped, and before the next pass, so that at most 10,000 boxes from here
        // exist at once.
        _jpatcher* opened[turns<boxes>];
        for (_jpatcher*& patcher : opened)
            open_window(patcher = new_crowd(boxes, boxes, true));
        state.PauseTiming();
        std::for_each(std::begin(opened), std::end(opened), object_free);
        state.ResumeTiming();
    }
}

// Ten times the boxes should take about ten times as long if the work grows in step with their
// number. A limit of 12 leaves a little room above that, but none for work that grows with the
// square, which would come to 100.
YARDSTICK("opening 10,000 boxes", open<10000>, "1,000 boxes", open<1000>, 12);
YARDSTICK("undo of moving 10,000 boxes", undo_move<10000>, "1,000 boxes", undo_move<1000>, 12);
YARDSTICK("undo of deleting 10,000 boxes", undo_delete<10000>, "1,000 boxes", undo_delete<1000>,
          12);
YARDSTICK("pasting 10,000 boxes", paste<10000>, "1,000 boxes", paste<1000>, 12);

YARDSTICK("undo of moving 10,000 boxes in two views", undo_move_in_two<10000>, "1,000 boxes",
          undo_move_in_two<1000>, 12);
YARDSTICK("selecting 10,000 boxes in two views", select_in_two<10000>, "1,000 boxes",
          select_in_two<1000>, 12);
// The parentheses around run<10000, command> keep the preprocessor from taking its comma for one
// between two arguments of YARDSTICK.
#define COMMAND(name, command)                                                                     \
    YARDSTICK(name " 10,000 boxes, and undo", (run<10000, command>), "1,000 boxes",                \
              (run<1000, command>), 12)
COMMAND("bringing to the front", "bfront");
COMMAND("sending backward", "backward");
COMMAND("putting into the background", "includebg");
COMMAND("hiding", "hide");
COMMAND("distributing", "distribute_vertically");
COMMAND("grouping", "boxgroup_create");

// Gives the box's area in the coordinates of the canvas, as the clip region needs it. The box must
// have a component in this view; there is no check.
static juce::Rectangle<int> place_on_canvas(_patcherview* view, _jbox* box) {
    const BoxComponent* const shown = view->canvas->boxComponentFromBox(box);
    return view->canvas->getLocalArea(shown, shown->getLocalBounds());
}

// One box: no matter how many others there are.

static _jbox* box_in_sight(_patcherview* view) {
    return jpatcher_getboxfromid(view->patcher, "obj-5"_sym);
}

static juce::Image& picture() {
    static juce::Image image(juce::Image::ARGB, 1900, 1130, true);
    return image;
}

template <int boxes> static void redraw_one(benchmark::State& state) {
    _patcherview* const view = crowd<boxes>();
    _jbox* const box = box_in_sight(view);
    for (auto _ : state) {
        jbox_redraw(box);
        jpatcher_redrawpendingnow(view->patcher);
        juce::Graphics g(picture());
        // Only the area of the box is painted. The time should therefore depend on what lies there
        // and not on how many boxes the patcher has.
        g.reduceClipRegion(place_on_canvas(view, box));
        view->canvas->paintEntireComponent(g, true);
    }
}

template <int boxes> static void scroll(benchmark::State& state) {
    _patcherview* const view = crowd<boxes>();
    int by = 3;
    for (auto _ : state) {
        // The sign changes before each call, so the steps are -3, 3, -3 and so on. The view stays
        // near its place however many rounds there are.
        view->canvas->scrollBy(0, by = -by);
        juce::Graphics g(picture());
        view->canvas->paintEntireComponent(g, true);
    }
}

// A window's height further each time, so that all that is seen is new.
template <bool across> static void page(benchmark::State& state) {
    // Not the shared crowd: the two sides differ in their cords and not in the number of boxes, so
    // each has its own canvas.
    static _patcherview* const view = new_canvas(new_crowd(10000, 10000, true, across));
    int by = 1000;
    for (auto _ : state) {
        const int before = view->canvas->getViewport().getViewPositionY();
        view->canvas->scrollBy(0, by);
        // At either end of the patcher the position no longer changes, and the direction turns.
        // That one round paints the same place again; the next moves away from it.
        if (view->canvas->getViewport().getViewPositionY() == before)
            by = -by;
        juce::Graphics g(picture());
        view->canvas->paintEntireComponent(g, true);
    }
}

template <int boxes> static void drag_one(benchmark::State& state) {
    _patcherview* const view = crowd<boxes>();
    juce::Component& content = view->canvas->getContentComponent();
    view->canvas->deselectAll();
    content.mouseDown(event_at(content, 30, 18));
    // A first drag before the loop, so that the rounds time a gesture already under way and not
    // its beginning.
    content.mouseDrag(event_at(content, 40, 18));
    float x = 40;
    for (auto _ : state) {
        // The position runs from 40 to 61 and starts again at 40, so every round moves the mouse.
        x = x > 60 ? 40 : x + 1;
        content.mouseDrag(event_at(content, x, 18));
    }
    // The crowd is shared, so the gesture must not stay open for the next benchmark, nor leave the
    // box elsewhere.
    view->canvas->cancelGesture();
}

template <int boxes> static void nudge_one(benchmark::State& state) {
    _patcherview* const view = crowd<boxes>();
    atom box;
    atom_setobj(&box, box_in_sight(view));
    view->canvas->deselectAll();
    view->canvas->setSelectedBoxes(1, &box);
    juce::Component& content = view->canvas->getContentComponent();
    // A reference into the box itself, so that it shows the position after each step, while x
    // keeps the one from the start.
    const _rect& place = ((const _jbox*)atom_getobj(&box))->patching_rect;
    const double x = place.x;
    for (auto _ : state) {
        content.keyPressed(juce::KeyPress(juce::KeyPress::rightKey));
        const bool moved = place.x != x;
        undo(view);
        if (!moved || place.x != x) // what does nothing takes no time
            return state.SkipWithError("the box didn't move there and back");
    }
}

template <int boxes> static void make_one(benchmark::State& state) {
    _patcherview* const view = crowd<boxes>();
    view->canvas->deselectAll();
    for (auto _ : state) {
        // Each round adds one box and takes it away by undo, so that the number of boxes stays
        // what the name of the benchmark says.
        patcherview_insertat(view, "newobj"_sym, {500, 300},
                             NEWOBJECTS_TOFRONT | NEWOBJECTS_SCROLL | NEWOBJECTS_AVOIDOTHERS);
        view->canvas->endEdit();
        undo(view);
    }
}

// One more digit for the last argument, and away with it.
template <int boxes> static void type_into_one(benchmark::State& state) {
    _patcherview* const view = crowd<boxes>();
    BoxComponent* const box = view->canvas->boxComponentFromBox(box_in_sight(view));
    // The editor is fetched only after editing has begun, as it belongs to the edit that is open.
    box->beginEdit();
    TextfieldTextEditor* const editor = box->getTextfieldComponent()->getEditor();
    editor->moveCaretToEnd(false);
    for (auto _ : state)
        for (const auto& key :
             {juce::KeyPress('1', 0, '1'), juce::KeyPress(juce::KeyPress::backspaceKey)}) {
            editor->keyPressed(key);
            jpatcher_redrawpendingnow(view->patcher);
            juce::Graphics g(picture());
            // The area is asked for after each key, as the box may change its size with the text.
            // A round is two keys, each with its own painting, and leaves the text as it was.
            g.reduceClipRegion(view->canvas->getLocalArea(box, box->getLocalBounds()));
            view->canvas->paintEntireComponent(g, true);
        }
    view->canvas->endEdit();
}

// These do the same work on one box on both sides, so the times should be nearly equal; anything
// that walks through all boxes would push them towards ten to one.
YARDSTICK("redraw one of 10,000 boxes", redraw_one<10000>, "of 1,000 boxes", redraw_one<1000>, 1.5);
YARDSTICK("scroll over 10,000 boxes", scroll<10000>, "over 1,000 boxes", scroll<1000>, 1.5);
YARDSTICK("page through 10,000 long, flat cords", page<true>, "10,000 short ones", page<false>, 5);
YARDSTICK("drag one of 10,000 boxes", drag_one<10000>, "of 1,000 boxes", drag_one<1000>, 1.5);
YARDSTICK("nudge one of 10,000 boxes, and undo", nudge_one<10000>, "of 1,000 boxes",
          nudge_one<1000>, 1.5);
YARDSTICK("N for a new box among 10,000, and undo", make_one<10000>, "among 1,000 boxes",
          make_one<1000>, 1.5);
YARDSTICK("type into one of 10,000 boxes", type_into_one<10000>, "of 1,000 boxes",
          type_into_one<1000>, 1.5);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
