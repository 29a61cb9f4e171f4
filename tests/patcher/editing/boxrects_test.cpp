/*
 * Sends the messages that line up, spread, move, size and fit boxes to a patcher's controller, and
 * calls its functions for rectangles directly. The tests compare where the boxes lie, written as
 * pairs of x and y in one text, after the edit, after undo and after redo. They share p, the
 * patcher, and x, its controller, whose undo stack shows how many steps an edit left. Steps that
 * follow at once can be joined, so tests set x->endtime where that matters.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/boxsets/boxgroups.h"
#include "tests/patcher/support/edits.h"
#include "tests/patcher/support/records.h"
#include "tests/support/atoms.h"

class BoxRects : public EditingTest {
protected:
    std::vector<atom> with(std::vector<atom> first, const std::string& ids) const {
        const std::vector<atom> more = boxes(ids);
        first.insert(first.end(), more.begin(), more.end());
        return first;
    }
};

TEST_F(BoxRects, AreLinedUpAndSpreadInOneStep) {
    const atom rect = symbol_atom("patching_rect");
    const auto word = symbol_atom;
    // In the first case the boxes spread from 10 to 200 across and only from 10 to 30 down, so
    // they get one y. In the second it is the other way round and they get one x: the 14 of the
    // topmost box, not the smallest, 10.
    const struct {
        const char* message;
        std::vector<atom> how;
        const char* before; // of a, b and c
        const char* after;
    } cases[] = {
        {"alignboxes", {rect}, "10,10 100,14 200,30", "10,10 100,10 200,10"},
        {"alignboxes", {rect}, "14,10 10,100 30,200", "14,10 14,100 14,200"},
        {"alignboxes_specific",
         {rect, word("align_right")},
         "10,0 30,50 20,90",
         "30,0 30,50 30,90"},
        {"alignboxes_specific",
         {rect, word("align_middle")},
         "0,0 70,40 90,20",
         "0,20 70,20 90,20"},
        {"distribute",
         {rect, word("distribute_horizontally")},
         "0,0 200,5 60,9",
         "0,0 200,5 100,9"},
        {"distribute",
         {rect, word("distribute_vertically")},
         "0,0 9,5 8,8",
         "0,0 9,20 8,40"}, // packed
    };
    // The ids are given in this order, but distribute goes by place: between 0 and 200 it is c
    // that moves, from 60 to 100. Where 0, 5 and 8 leave no room, the boxes follow each other 20
    // apart.
    const char* const ids[] = {"a", "b", "c"};
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.message) + " " + c.before);
        // A new patcher for each case starts with an empty undo stack, so the count of 1 below
        // stands for the whole message.
        p = new_patcher();
        x = (jpatchercontroller*)jpatcher_get_controller(p);
        double at[6];
        sscanf(c.before, "%lf,%lf %lf,%lf %lf,%lf", at, at + 1, at + 2, at + 3, at + 4, at + 5);
        for (int i = 0; i < 3; ++i)
            add_box(ids[i], at[2 * i], at[2 * i + 1]);
        EXPECT_EQ(send(c.message, with(c.how, "a b c")), 0);
        EXPECT_EQ(places("a b c"), c.after);
        EXPECT_EQ(x->undo->undostack->count, 1);
        EXPECT_EQ(undone([this] { return places("a b c"); }), c.before);
        EXPECT_EQ(places("a b c"), c.after);
        x->endtime = -1000; // what follows is no part of it
        // Without the older endtime a second step could be joined to the first, and the count
        // would stay 1 even if something was recorded.
        send(c.message, with(c.how, "a b c"));
        EXPECT_EQ(x->undo->undostack->count, 1) << "they stand there already";
    }
}

TEST_F(BoxRects, OfGroupsStayTogetherWhenTheyAreLinedUp) {
    add_box("a", 0, 0);
    add_box("b", 90, 30);
    add_box("c", 100, 60);
    add_box("d", 300, 10);
    atom group[2];
    atom_setobj(group, box("b"));
    atom_setobj(group + 1, box("c"));
    // From here on b and c move as one: b goes up by 30 to 0, and c by the same 30 from 60 to 30,
    // not to 0.
    jpatcher_newboxgroup(p, nullptr, 2, group);
    const atom rect = symbol_atom("patching_rect");
    send("alignboxes", with({rect}, "a b c d"));
    EXPECT_EQ(places("a b c d"), "0,0 90,0 100,30 300,0");
    EXPECT_EQ(undone([this] { return places("a b c d"); }), "0,0 90,30 100,60 300,10");
    // With only members of the group given, they are lined up one by one. They spread 10 across
    // and 30 down, so c takes the x of b.
    send("alignboxes", with({rect}, "b c")); // within it
    EXPECT_EQ(places("b c"), "90,0 90,30");
}

// Each repeat continues the step.
TEST_F(BoxRects, AreKeptOnceWhileAnArrowKeyIsHeld) {
    add_box("a", 0, 0);
    add_box("b", 50, 0);
    for (int i = 1; i <= 5; ++i) {
        x->endtime = 1e18; // however long the machine takes
        jpatchercontroller_begintransaction(x, "nudge");
        for (const atom& box : boxes("a b")) {
            _rect rect = ((_jbox*)object_from_atom(x, &box))->patching_rect;
            // The moves add up to 1 + 2 + 3 + 4 + 5 = 15, so b ends at 65.
            rect.x += i;
            jpatchercontroller_setboxrect(x, SETBOXRECT_RECORD, &box, "patching_rect"_sym, &rect);
        }
        jpatchercontroller_endtransaction(x);
    }
    ASSERT_EQ(x->undo->undostack->count, 1);
    const auto* const step = (const undoable_command*)x->undo->undostack->head->thing;
    // Ten moves leave one record in each list: two leading atoms, then five for each box, its atom
    // and four numbers. It must not grow with the repeats.
    for (const _linklist* const records : {step->do_list, step->undo_list}) {
        EXPECT_EQ(records->count, 1);
        EXPECT_EQ(((const invocation*)records->head->thing)->count, 2 + 2 * 5);
    }
    EXPECT_EQ(undone([this] { return places("a b"); }), "0,0 50,0");
    EXPECT_EQ(places("a b"), "15,0 65,0");
}

TEST_F(BoxRects, RefuseMessagesThatLackSomething) {
    add_box("a", 1, 2);
    const atom rect = symbol_atom("patching_rect"), one = float_atom(1);
    // A result of -1 refuses the message. A 0 accepts it though there is nothing to do, as for a
    // box that doesn't exist or one that is given twice. Neither may move a or record a step.
    const struct {
        const char* message;
        std::vector<atom> atoms;
        long result;
    } cases[] = {
        {"setboxrect", with({rect, long_atom(1)}, "a"), -1},
        {"setboxrect", {rect, long_atom(1), symbol_atom("gone"), one, one, one, one}, 0},
        {"moveboxes", {rect, one, one}, -1},
        {"moveboxes", with({rect, long_atom(1), one}, "a"), -1},
        {"sizeboxes", with({rect, one, one}, "a"), -1},
        {"fixwidth", {rect}, 0},
        {"distribute", with({rect, symbol_atom("distribute_vertically")}, "a a"), 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.message);
        EXPECT_EQ(send(c.message, c.atoms), c.result);
        EXPECT_EQ(steps(), "|");
        EXPECT_EQ(places("a"), "1,2");
    }
    EXPECT_EQ(send("moveboxes", with({rect, one, one}, "a")), 0); // for edits that record it
    EXPECT_EQ(places("a"), "2,3");
    EXPECT_EQ(steps(), "|");
}

TEST_F(BoxRects, FollowTheirText) {
    _jbox* const t = new_textbox(p, "t", 5, 5, R"("text": "a rather long text", )");
    const _rect wide{5, 5, 400, t->patching_rect.height};
    // Set directly and so not recorded, which makes 400 the width that undo has to return to.
    jbox_set_patching_rect(t, &wide);
    send("fixwidth", with({symbol_atom("patching_rect")}, "t"));
    const double fitting = t->patching_rect.width;
    EXPECT_LT(fitting, 400);
    jpatchercontroller_undo(x);
    EXPECT_EQ(t->patching_rect.width, 400);
    jpatchercontroller_redo(x);
    EXPECT_EQ(t->patching_rect.width, fitting);
}

TEST_F(BoxRects, ScaleTheFontAlong) {
    _jbox* const t = new_textbox(p, "t", 5, 5, R"("text": "one two three", )");
    t->growboth = 0; // the text decides the height
    jbox_setpresentation(t, 1);
    const std::string before = saved_box(t);
    const double size = jbox_get_fontsize(t);
    const _rect larger{5, 5, 2 * t->patching_rect.width, 2 * t->patching_rect.height};
    const atom which = object_atom(t);
    jpatchercontroller_begintransaction(x, "scale");
    // The same rectangle three times: the later calls must go into the records of the first, or
    // there would be more than 3.
    for (int i = 0; i < 3; ++i)
        jpatchercontroller_setboxrect(x, SETBOXRECT_RECORD | SETBOXRECT_SCALEFONT, &which,
                                      "patching_rect"_sym, &larger);
    jpatchercontroller_endtransaction(x);
    EXPECT_GT(jbox_get_fontsize(t), size);
    EXPECT_EQ(top()->undo_list->count, 3); // the font and both places
    EXPECT_EQ(top()->do_list->count, 3);
    const std::string after = saved_box(t);
    EXPECT_EQ(undone([t] { return saved_box(t); }), before);
    EXPECT_EQ(saved_box(t), after);
}

// As the canvas does it: the box has moved already.
TEST_F(BoxRects, AreRecordedAfterAMove) {
    _jbox* const t = new_textbox(p, "t", 5, 5);
    const _rect before = t->patching_rect;
    EXPECT_EQ(jpatchercontroller_finishmoveorsizebox(x, t, "patching_rect"_sym, &before, 0), -1);
    jpatchercontroller_begintransaction(x, "move");
    const _rect moved{50, 70, before.width, before.height};
    jbox_set_patching_rect(t, &moved);
    jbox_set_fontsize(t, 30);
    // The box already has its new place, so the old one has to be passed in for undo, while redo
    // takes what the box has now.
    EXPECT_EQ(jpatchercontroller_finishmoveorsizebox(x, t, "patching_rect"_sym, &before, 12), 0);
    jpatchercontroller_endtransaction(x);
    const std::string after = saved_box(t);
    EXPECT_EQ(undone([this] { return places("t"); }), "5,5");
    EXPECT_EQ(saved_box(t), after);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
