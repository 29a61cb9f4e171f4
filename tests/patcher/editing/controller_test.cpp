/*
 * Checks how a controller turns edits into steps that can be undone: what one transaction records,
 * when steps are joined, dropped or cancelled, when the patcher counts as dirty, and how the steps
 * are written and read back. The fixture moves one box, a, through a recording call, either
 * between begin and end or alone as a step of its own. The text from steps() names what can be
 * undone, the latest first, then a bar and what can be redone. Because steps of one name that
 * follow at once are joined, tests call wait() between those that must stay apart.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/editing/controller.h"
#include "patcher/functions.h"
#include "tests/patcher/support/edits.h"
#include "tests/patcher/support/records.h"
#include "zub/object.h"
#include "zub/timerthread.h"

#include <functional>
#include <string>
#include <vector>

class Editing : public EditingTest {
protected:
    void SetUp() override {
        EditingTest::SetUp();
        a = add_box("a", 3, 0);
    }
    // Only x can be chosen: y, width and height are the same in each call, whatever the box had
    // before.
    void move(_jbox* box, double left) const {
        const atom which = object_atom(box);
        const _rect rect{left, 0, 50, 20};
        jpatchercontroller_setboxrect(x, SETBOXRECT_RECORD, &which, "patching_rect"_sym, &rect);
    }
    void begin(const char* key) const {
        jpatchercontroller_begintransaction_localized(x, gensym(key));
    }
    long end() const { return jpatchercontroller_endtransaction(x); }
    void wait() const { x->endtime -= 1000; } // as if the last step were a second older

    _jbox* a = nullptr;
};

TEST_F(Editing, KeepsTheFirstPlaceForUndoAndTheLastForRedo) {
    begin("drag");
    // Fifty moves in one transaction leave one record each way. Undo needs the place before the
    // first, 3, and redo that of the last, 10 * 50 = 500.
    for (int i = 1; i <= 50; ++i)
        move(a, 10 * i);
    end();
    EXPECT_EQ(top()->do_list->count, 1);
    EXPECT_EQ(top()->undo_list->count, 1);
    EXPECT_EQ(jpatchercontroller_undo(x), 0);
    EXPECT_EQ(a->patching_rect.x, 3);
    EXPECT_EQ(steps(), "|drag");
    EXPECT_EQ(jpatchercontroller_redo(x), 0);
    EXPECT_EQ(a->patching_rect.x, 500);
    EXPECT_EQ(steps(), "drag|");
    EXPECT_EQ(jpatchercontroller_redo(x), -1);
}

TEST_F(Editing, KeepsOneRecordOfManyBoxesThatMove) {
    std::vector<_jbox*> boxes;
    // Thirds, and the sevenths below, have no short decimal form, so the exact comparisons fail if
    // a place is rounded on its way through the record.
    for (int i = 0; i < 50; ++i)
        boxes.push_back(add_box(("many" + std::to_string(i)).c_str(), i / 3.0, 0));
    begin("drag");
    for (int i = 0; i < 50; ++i)
        move(boxes[i], 1000 + i / 7.0);
    end();
    EXPECT_EQ(top()->do_list->count, 1);
    EXPECT_EQ(top()->undo_list->count, 1);
    for (int pass = 0; pass < 2; ++pass) {
        EXPECT_EQ(jpatchercontroller_undo(x), 0);
        for (int i = 0; i < 50; ++i)
            EXPECT_EQ(boxes[i]->patching_rect.x, i / 3.0);
        EXPECT_EQ(jpatchercontroller_redo(x), 0);
        for (int i = 0; i < 50; ++i)
            EXPECT_EQ(boxes[i]->patching_rect.x, 1000 + i / 7.0);
    }
}

TEST_F(Editing, TakesMoreBoxesThanAMessageHolds) {
    // The same box 40000 times: one step has to hide it, and the repeats must not record the
    // hidden state as the one to return to.
    std::vector<atom> boxes(40000, object_atom(a));
    tell_editor(x, "hide"_sym, (long)boxes.size(), boxes.data());
    EXPECT_EQ(a->hidden, 1);
    EXPECT_EQ(jpatchercontroller_undo(x), 0);
    EXPECT_EQ(a->hidden, 0);
}

TEST_F(Editing, JoinsStepsOfOneNameThatFollowAtOnce) {
    const struct {
        const char* first;
        const char* second;
        double pause;
        const char* steps;
    } cases[] = {
        {"nudge", "nudge", 0, "nudge|"},
        {"nudge", "nudge", 250, "nudge nudge|"},
        {"nudge", "push", 0, "push nudge|"},
        {"unknown", "unknown", 0, " |"}, // without a name
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.steps);
        // What is popped belongs to the caller and has to be freed. Each case needs an empty
        // stack, as steps() shows all of it.
        while (jpatchercontroller_canundo(x))
            object_free(undomanager_popundoablecommand(x->undo));
        wait();
        const _rect before = a->patching_rect;
        begin(c.first);
        move(a, before.x + 1);
        end();
        x->endtime -= c.pause;
        begin(c.second);
        move(a, before.x + 2);
        end();
        EXPECT_EQ(steps(), c.steps);
        // Undoes whatever there is, one step or two, and either way the box has to return to where
        // it began.
        while (!jpatchercontroller_undo(x))
            ;
        EXPECT_EQ(a->patching_rect.x, before.x);
        while (!jpatchercontroller_redo(x))
            ;
        EXPECT_EQ(a->patching_rect.x, before.x + 2);
    }
}

// As when two prototypes are applied at once.
TEST_F(Editing, KeepsStepsApartThatAreCalledDifferently) {
    // No pause lies between the two and the command is the same, so nothing but their names keeps
    // them apart.
    for (const char* const name : {"Prototype (Red)", "Prototype (Blue)"}) {
        begin_step(x, "applyprototype"_sym, name);
        move(a, a->patching_rect.x + 1);
        end();
    }
    EXPECT_EQ(steps(), "Prototype (Blue) Prototype (Red)|");
}

TEST_F(Editing, NamesAStepAfterTheOutermostTransaction) {
    EXPECT_EQ(end(), -1);
    EXPECT_EQ(jpatchercontroller_canceltransaction(x, 1), -1);
    EXPECT_EQ(jpatchercontroller_renametransaction_localized(x, "outer"_sym), -1);
    begin("outer");
    begin("inner");
    EXPECT_TRUE(jpatchercontroller_currenttransactionisempty(x));
    move(a, 40);
    EXPECT_FALSE(jpatchercontroller_currenttransactionisempty(x));
    // Closing the inner transaction makes no step yet. Its move goes into the step of the outer
    // one, whose name counts.
    EXPECT_EQ(end(), 0);
    EXPECT_EQ(steps(), "|");
    EXPECT_EQ(end(), 0);
    EXPECT_EQ(steps(), "outer|");
    begin("empty");
    end();
    EXPECT_EQ(steps(), "outer|");
    EXPECT_FALSE(jpatchercontroller_insidetransaction(x));
}

TEST_F(Editing, TakesBackWhatIsCancelled) {
    show(p);
    notified();
    const struct {
        const char* what;
        std::function<void()> leave;
        double place;
    } cases[] = {
        {"undone", [&] { jpatchercontroller_canceltransaction(x, 1); }, 3},
        {"kept", [&] { jpatchercontroller_canceltransaction(x, 0); }, 40},
        {"dropped", [&] { jpatchercontroller_wrapper_end(x, 1); }, 40},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // Puts the box back to 3, since the case before may have left it at 40. The step this
        // makes is then taken off the stack.
        move(a, 3);
        while (jpatchercontroller_canundo(x))
            object_free(undomanager_popundoablecommand(x->undo));
        begin("drag");
        move(a, 40);
        c.leave();
        EXPECT_EQ(a->patching_rect.x, c.place);
        EXPECT_EQ(steps(), "|");
        EXPECT_FALSE(jpatchercontroller_insidetransaction(x));
    }
}

TEST_F(Editing, LeavesTheStepBeforeAloneWhenNothingIsAddedToIt) {
    begin("drag");
    move(a, 40);
    end();
    // A transaction of the same name at once would continue this step. If it is empty or has
    // failed, the step must keep its number and its records.
    const long serial = jpatchercontroller_topserialnumber(x);
    begin("drag"); // at once
    end();
    begin("drag");
    jpatchercontroller_wrapper_end(x, 1); // an edit that failed
    EXPECT_EQ(steps(), "drag|");
    EXPECT_EQ(jpatchercontroller_topserialnumber(x), serial);
    jpatchercontroller_undo(x);
    EXPECT_EQ(a->patching_rect.x, 3);
}

TEST_F(Editing, MakesThePatcherDirtyUntilItIsAsItWasSaved) {
    const auto edit = [&](double place) {
        // Without the pause the edits would be joined into one step, and undo would take back more
        // than the last of them.
        wait();
        move(a, place);
    };
    edit(10);
    edit(20);
    EXPECT_TRUE(jpatcher_getdirty(p));
    jpatcher_marksaved(p);
    EXPECT_FALSE(jpatcher_getdirty(p));
    jpatchercontroller_undo(x); // past the save
    EXPECT_TRUE(jpatcher_getdirty(p));
    jpatchercontroller_redo(x);
    EXPECT_FALSE(jpatcher_getdirty(p));
    jpatchercontroller_undo(x);
    edit(30); // from here on no redo leads to what was saved
    EXPECT_TRUE(jpatcher_getdirty(p));
    EXPECT_FALSE(jpatchercontroller_canredo(x));
    jpatchercontroller_undo(x);
    EXPECT_TRUE(jpatcher_getdirty(p));
}

TEST_F(Editing, ReadsItsStepsBack) {
    move(a, 10);
    wait();
    move(a, 20);
    wait();
    move(a, 30);
    // Leaves two steps to undo and one to redo, with the box at 20, which is the place the written
    // file gives it.
    jpatchercontroller_undo(x);
    _dictionary* const inner = dictionary_new();
    EXPECT_EQ(undomanager_appendtodictionary(x->undo, inner, 1), 0);
    const std::string written = ::json(inner);

    // As a patcher's file holds it, with something that is no step.
    const std::string file = "{\"undo\": " + written + R"(, "boxes": [{"box": {"zubclass":
        "testbox", "id": "a", "patching_rect": [20, 0, 50, 20]}}]})";
    _jpatcher* const copy = new_patcher(file.c_str());
    auto* const other = (jpatchercontroller*)jpatcher_get_controller(copy);
    const _jbox* const box = jpatcher_getboxfromid(copy, "a"_sym);
    EXPECT_FALSE(jpatcher_getdirty(copy));
    EXPECT_EQ(jpatchercontroller_undo(other), 0);
    EXPECT_EQ(box->patching_rect.x, 10);
    EXPECT_TRUE(jpatcher_getdirty(copy));
    EXPECT_EQ(jpatchercontroller_redo(other), 0);
    EXPECT_EQ(jpatchercontroller_redo(other), 0);
    EXPECT_EQ(box->patching_rect.x, 30);
    // Serial numbers must go on above those that were read, even above that of a step which has
    // been undone, or a new step could pass for an old one.
    const long last = jpatchercontroller_topserialnumber(other);
    EXPECT_EQ(jpatchercontroller_undo(other), 0);
    jpatchercontroller_begintransaction(other, "new");
    // A record without atoms is enough to keep the transaction from being dropped as empty.
    append_do(other, "setboxrect"_sym, {});
    jpatchercontroller_endtransaction(other);
    EXPECT_GT(jpatchercontroller_topserialnumber(other), last);
    object_free(inner);

    // Only one step with one record can be used here: 5 is no step, 7 is no record, and the one
    // after it lacks a message. The rest is skipped without failing.
    _dictionary* const damaged = parse(R"({"undo": {"undostack": [5, {"name": "n", "serialnumber":
        4, "do_invocations": [7, {"arguments": []}, {"message": "sizeboxes", "arguments": [1]}]}]}})");
    EXPECT_EQ(undomanager_fromdictionary(other->undo, damaged), 0);
    EXPECT_EQ(jpatchercontroller_topserialnumber(other), 4);
    EXPECT_EQ(((undoable_command*)other->undo->undostack->head->thing)->do_list->count, 1);
    object_free(damaged);
    _dictionary* const none = parse("{}");
    EXPECT_EQ(undomanager_fromdictionary(other->undo, none), -1);
    object_free(none);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
