// Edits that make, change and remove boxes.

#include "kernel/messaging/debugger.h"
#include "kernel/object/owned.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/scripting/scripting.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/patcher/support/steps.h"
#include "tests/support/folder.h"
#include "tests/support/searched.h"
#include "zub/attr.h"
#include "zub/loader.h"
#include "zub/object_attr.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/textfield.h"

#include <cstring>
#include <thread>

TEST_F(Edits, RemoveBoxesWithTheirCordsAndBringThemBack) {
    // Three of the four cords go with the boxes: a to b and b to c lie between removed ones, while
    // a to d ends at a box that stays and has a colour and two corners to bring back. The cord
    // from d to e isn't touched.
    make({"a", "b", "c", "d", "e"});
    connect(box("a"), 0, box("b"), 0);
    connect(box("b"), 1, box("c"), 1);
    _jpatchline* const outside = connect(box("a"), 0, box("d"), 0);
    connect(box("d"), 0, box("e"), 0);
    const _jrgba red{1, 0, 0, 1};
    jpatchline_set_color(outside, &red);
    atom points[] = {float_atom(5), float_atom(60), float_atom(80), float_atom(60)};
    object_attr_setvalueof(outside, "midpoints"_sym, 4, points);
    expect_one_step([&] { call(jpatchercontroller_removeobjects, {"b", "a", "c"}); });
    EXPECT_EQ(boxes_of(p), "e d");
    jpatchercontroller_undo(x);
    EXPECT_EQ(sent_order(box("a")), "d b"); // from right to left, as before
    // No box at all, or only an unknown name, gives -1. The count of 0 shows that the refused
    // calls have left no step behind, after the one real removal was undone.
    EXPECT_EQ(call(jpatchercontroller_removeobjects, {}), -1);
    EXPECT_EQ(call(jpatchercontroller_removeobjects, {"gone"}), -1);
    EXPECT_EQ(steps(), 0);
}

TEST_F(Edits, MakeBoxesThatComeBackWhereTheyEndedUp) {
    make({"a"});
    _dictionary* const d = parse(R"({"zubclass": "textbox", "patching_rect": [10, 12, 60, 20]})");
    x->position = {200, 300};
    expect_one_step([&] {
        // The record says 10,12, but with ATPOSITION the controller's 200,300 counts. View and
        // position are reset before this function returns, so a later redo can't lean on them and
        // must place the box by what the step has kept.
        jpatchercontroller_setpatcherview(x, view);
        void* const made = jpatchercontroller_createobject(
            x, d, NEWOBJECTS_TOFRONT | NEWOBJECTS_ATPOSITION | NEWOBJECTS_PROTOTYPE);
        EXPECT_EQ(made, p->boxes->tail->thing);
        jpatchercontroller_setpatcherview(x, nullptr);
        x->position = {0, 0};
    });
    EXPECT_EQ(((_jbox*)p->boxes->tail->thing)->patching_rect.x, 200);
    object_free(d);
    EXPECT_EQ(jpatchercontroller_newobjects(x, 0, 0, nullptr), 0); // makes nothing
    EXPECT_EQ(steps(), 1);
}

// Boxes change without edits, too: a slider is moved, for example.
TEST_F(Edits, RedoBoxesAsTheyWereWhenTheyWereUndone) {
    _dictionary* const d = parse(R"({"zubclass": "textbox", "id": "a", "hint": "old"})");
    auto* const made = (_jbox*)jpatchercontroller_createobject(x, d, 0);
    object_free(d);
    // This change comes after the step and belongs to none. Undo therefore has to keep the box as
    // it is when it goes; a redo from the record that first made it would say "old".
    jbox_set_hintstring(made, "new");
    jpatchercontroller_undo(x);
    EXPECT_EQ(boxes_of(p), "");
    jpatchercontroller_redo(x);
    ASSERT_EQ(boxes_of(p), "a");
    EXPECT_STREQ(jbox_get_hintstring(box("a")), "new");
}

TEST_F(Edits, KeepWhatWasChangedInsideABoxThatGoesAgain) {
    make({"a"});
    _dictionary* const d = parse(R"({"zubclass": "newobj", "id": "s", "text": "p verse"})");
    jpatchercontroller_createobject(x, d, 0);
    object_free(d);
    const auto inside = [this] { return (_jpatcher*)jbox_get_object(box("s")); };
    call(jpatchercontroller_removeobjects, {"s"});
    jpatchercontroller_undo(x);
    new_textbox(inside(), "new", 0, 0); // the step of another patcher
    // Redo removes s a second time, now with a box inside that the first removal hadn't seen. It
    // must keep the contents anew, or the next undo would bring s back without them.
    jpatchercontroller_redo(x);
    EXPECT_EQ(boxes_of(p), "a");
    jpatchercontroller_undo(x);
    EXPECT_EQ(boxes_of(inside()), "new");
}

// Steps of a part, and of a part in it.
TEST_F(Edits, GoOnInsidePartsThatComeBack) {
    make({"a"});
    _dictionary* const part = parse(R"({"zubclass": "newobj", "id": "s", "text": "p verse"})");
    jpatchercontroller_createobject(x, part, 0);
    // Finds the parts by id at each call, since a part that comes back may be another patcher, and
    // a kept pointer would lead to the one that went. Both parts are made from one record, so the
    // box is called s on both levels.
    const auto inside = [this](bool deeper = false) {
        auto* const outer = (_jpatcher*)jbox_get_object(box("s"));
        return deeper ? (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(outer, "s"_sym)) : outer;
    };
    const auto add = [](_jpatcher* to, const char* id) {
        _dictionary* const d = parse(R"({"zubclass": "textbox"})");
        dictionary_appendsym(d, "id"_sym, gensym(id));
        jpatchercontroller_createobject(to->controller, d, 0);
        object_free(d);
    };
    jpatchercontroller_createobject(inside()->controller, part, 0);
    object_free(part);
    add(inside(), "b");
    add(inside(true), "c");
    add(inside(true), "d");
    // Leaves c done and d undone in the inner part, so its history has something to bring back in
    // both directions.
    jpatchercontroller_undo(inside(true)->controller);
    jpatcher_set_locked(inside(), 0);
    jpatcher_set_locked(inside(true), 1);
    for (int i = 0; i < 2; ++i) {
        // The first round removes s by an edit, the second by redo of that removal. Both times
        // undo brings it back.
        i ? jpatchercontroller_redo(x) : call(jpatchercontroller_removeobjects, {"s"});
        jpatchercontroller_undo(x);
        EXPECT_FALSE(inside()->askedlocked); // when its window opens again
        EXPECT_TRUE(inside(true)->askedlocked);
        EXPECT_EQ(boxes_of(inside(true)), "c");
        // The inner part goes from c to d c, to nothing, and back to c; the outer one from b s to
        // s and back. Each round ends as it began, so the second can expect the same as the first.
        jpatchercontroller_redo(inside(true)->controller);
        EXPECT_EQ(boxes_of(inside(true)), "d c");
        jpatchercontroller_undo(inside(true)->controller);
        jpatchercontroller_undo(inside(true)->controller);
        EXPECT_EQ(boxes_of(inside(true)), "");
        jpatchercontroller_redo(inside(true)->controller);
        EXPECT_EQ(boxes_of(inside()), "b s");
        jpatchercontroller_undo(inside()->controller);
        EXPECT_EQ(boxes_of(inside()), "s");
        jpatchercontroller_redo(inside()->controller);
    }
    call(jpatchercontroller_duplicateboxes, {"s"});
    auto* const copy = (_jpatcher*)jbox_get_object(p->boxes->tail->thing);
    EXPECT_EQ(boxes_of(copy), "b s");
    // A copy has the contents as they stand, but none of the steps that led there.
    EXPECT_FALSE(jpatchercontroller_canundo(copy->controller));

    // A script edits it while somebody types another name into its box.
    jpatchercontroller_beginentertext(x, box("s"));
    // e arrives between the beginning and the end of the typing, and then "int 5" replaces the
    // whole part. Undo has to bring the part back as it was at the end, with e and the step that
    // made it, not as it was when the typing began.
    add(inside(), "e");
    jpatchercontroller_entertext(x, box("s"), 0, "int 5");
    jpatchercontroller_undo(x);
    EXPECT_EQ(boxes_of(inside()), "e b s");
    jpatchercontroller_undo(inside()->controller);
    EXPECT_EQ(boxes_of(inside()), "b s");
}

TEST_F(Edits, BringBackTheCordsOutsideOfAnInlet) {
    make({"a"});
    _dictionary* const d = parse(R"({"zubclass": "newobj", "id": "s", "text": "p verse",
        "patcher": {"boxes": [
            {"box": {"zubclass": "inlet", "id": "i", "patching_rect": [10, 10, 30, 30]}},
            {"box": {"zubclass": "inlet", "id": "j", "patching_rect": [90, 10, 30, 30]}},
            {"box": {"zubclass": "outlet", "id": "o", "patching_rect": [10, 90, 30, 30]}}]}})");
    jpatchercontroller_createobject(x, d, 0);
    object_free(d);
    connect(box("a"), 0, box("s"), 0);
    connect(box("a"), 1, box("s"), 1);
    connect(box("s"), 0, box("a"), 1);
    void* const inside = ((_jpatcher*)jbox_get_object(box("s")))->controller;
    const atom ports[] = {symbol_atom("i"), symbol_atom("o")};
    // i at x 10 is inlet 0 and j at 90 is inlet 1. Without i, j becomes number 0, so its cord
    // changes from a:1-s:1 to a:1-s:0, while the cords of i and o go. Undo has to give j its old
    // number as well, or two cords would end at one inlet.
    jpatchercontroller_removeobjects(inside, 2, ports);
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(cords_of(p), "a:1-s:0"); // the other inlet is the first now
        jpatchercontroller_undo(inside);
        EXPECT_EQ(p->lines->count, 3);
        EXPECT_TRUE(jpatcher_getpatchline(p, box("a"), 0, box("s"), 0));
        EXPECT_TRUE(jpatcher_getpatchline(p, box("a"), 1, box("s"), 1));
        EXPECT_TRUE(jpatcher_getpatchline(p, box("s"), 0, box("a"), 1));
        jpatchercontroller_redo(inside);
    }
    jpatchercontroller_undo(inside);

    const auto replace_by = [&](const char* name, long count) {
        // Replaces the first count of the ports by one kind of box. A new box goes by the id of
        // the one it replaces, so the names in ports can be used for a second replacement within
        // the same step.
        _dictionary* const other =
            parse((R"({"boxes": [{"box": {"zubclass": ")" + std::string(name) + "\"}}]}").c_str());
        jpatchercontroller_replaceboxes(inside, other, count, ports, 0);
        object_free(other);
    };
    const std::string all = cords_of(p);
    jpatchercontroller_begintransaction(inside, "replace");
    // i and o both become inlets at x 10, left of j at 90, and the lower one counts as the first.
    // So the cords from a move up by one, from inlets 0 and 1 to 1 and 2. With the cord of the
    // outlet gone, two are left.
    replace_by("inlet", 2); // the outlet has become the first inlet, without its cord
    jpatchercontroller_endtransaction(inside);
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(p->lines->count, 2);
        EXPECT_TRUE(jpatcher_getpatchline(p, box("a"), 0, box("s"), 1));
        EXPECT_TRUE(jpatcher_getpatchline(p, box("a"), 1, box("s"), 2));
        jpatchercontroller_undo(inside);
        EXPECT_EQ(cords_of(p), all);
        jpatchercontroller_redo(inside);
    }
    jpatchercontroller_undo(inside);

    // One step that replaces an inlet twice.
    jpatchercontroller_begintransaction(inside, "replace");
    // The inlet that comes first can keep the cord, the textbox after it can't. Undo has to lead
    // to the state before the whole step, with all three cords, and not to the inlet in between.
    for (const char* name : {"inlet", "textbox"})
        replace_by(name, 1);
    jpatchercontroller_endtransaction(inside);
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(p->lines->count, 2);
        jpatchercontroller_undo(inside);
        EXPECT_EQ(p->lines->count, 3);
        jpatchercontroller_redo(inside);
    }
}

// A new inlet goes before those at the same x. The cords outside know them by their numbers.
TEST_F(Edits, KeepTheNumbersOfInletsAtOneX) {
    _dictionary* d = parse(R"({"zubclass": "newobj", "id": "s", "text": "p verse",
        "patcher": {"boxes": []}})");
    jpatchercontroller_createobject(x, d, 0);
    object_free(d);
    const auto inside = [](const _jpatcher* around) {
        return (_jpatcher*)jbox_get_object(jpatcher_getboxfromid((void*)around, gensym("s")));
    };
    // Puts the numbers of i, j and k together in this order: "321" says that k, which was made
    // last, is the first inlet and i the third.
    const auto numbers = [inside](const _jpatcher* around) {
        std::string text;
        for (const char* id : {"i", "j", "k"})
            text += std::to_string((long)object_method(
                jpatcher_getboxfromid(inside(around), gensym(id)), "getindex"_sym));
        return text;
    };
    void* const controller = inside(p)->controller;
    for (const char* id : {"i", "j", "k"}) {
        d = parse(R"({"zubclass": "inlet", "patching_rect": [10, 10, 30, 30]})");
        dictionary_appendsym(d, "id"_sym, gensym(id));
        jpatchercontroller_createobject(controller, d, 0);
        object_free(d);
    }
    EXPECT_EQ(numbers(p), "321");
    // Goes through a saved record and back. The three still share one place there, so the record
    // itself must keep the numbers apart.
    d = dictionary_new();
    jpatcher_appendtodictionary(p, d);
    void* saved = nullptr;
    dictionary_getdictionary(d, "patcher"_sym, &saved);
    EXPECT_EQ(numbers(new_patcher(::json((_dictionary*)saved).c_str())), "321");
    object_free(d);
    // The middle one is removed because its return shows the difference: if undo treated it like a
    // new inlet, it would become number 1 and give "312".
    const atom middle = symbol_atom("j");
    jpatchercontroller_removeobjects(controller, 1, &middle);
    jpatchercontroller_undo(controller);
    EXPECT_EQ(numbers(p), "321");

    const long before = jpatchercontroller_topserialnumber(controller);
    jpatchercontroller_begintransaction(controller, nullptr);
    // At 90 i lies furthest right and keeps number 3. Back at 10 it counts as newly arrived and
    // becomes number 1, hence "132". The transaction ends with i where it began, so it leaves no
    // step, and the old "321" has to come back.
    for (const double place : {90, 10}) { // dragged away and back
        const _pt corner{place, 10};
        jbox_set_patching_position(jpatcher_getboxfromid(inside(p), "i"_sym), &corner);
        EXPECT_EQ(numbers(p), place == 90 ? "321" : "132");
    }
    jpatchercontroller_endtransaction(controller);
    EXPECT_EQ(jpatchercontroller_topserialnumber(controller), before);
    EXPECT_EQ(numbers(p), "321");

    // Here the numbers change because of a new inlet at x 0, which stays. If the end of the
    // transaction put the old order back, as it does after the drag above, this inlet would lose
    // its number 1.
    jpatchercontroller_begintransaction(controller, nullptr);
    _jbox* const first = new_box( // by a message, which is no edit
        inside(p), R"({"id": "l", "patching_rect": [0, 10, 30, 30]})", "inlet");
    jpatchercontroller_endtransaction(controller);
    EXPECT_EQ((long)object_method(first, "getindex"_sym), 1);
}

// Outlets send from right to left. Less than a point apart, boxes have no order of their own.
TEST_F(Edits, KeepTheOrderInWhichOutletsSend) {
    make({"a", "b", "c"});
    connect(box("a"), 0, box("b"), 0);
    connect(box("a"), 0, box("c"), 0);
    const auto move = [this](const char* id, double left, double top) {
        const atom box = symbol_atom(id);
        const _rect rect{left, top, 60, 20};
        jpatchercontroller_setboxrect(x, SETBOXRECT_RECORD, &box, "patching_rect"_sym, &rect);
    };
    // Two pairs of places, for b and for c: the very same one, and two that are only 0.2 apart
    // although they lie on either side of 61.
    const _pt places[][2] = {{{60, 60}, {60, 60}}, {{60.9, 10}, {61.1, 90}}};
    for (const auto& [b, c] : places)
        for (const double from : {0, 200}) { // b has been left of c, or right of it
            // c is put down first, then b comes to it from the left or from the right, so the
            // order may hang on where b has been. The places can't tell that afterwards, so undo
            // must restore the order itself instead of working it out anew.
            move("c", 100, 0);
            move("b", from, 0);
            move("c", c.x, c.y);
            move("b", b.x, b.y);
            for (const double to : {0, 200}) {
                const std::string before = sent_order(box("a"));
                move("b", to, 0);
                const std::string after = sent_order(box("a"));
                jpatchercontroller_undo(x);
                EXPECT_EQ(sent_order(box("a")), before) << from << " " << to;
                jpatchercontroller_redo(x);
                EXPECT_EQ(sent_order(box("a")), after) << from << " " << to;
                jpatchercontroller_undo(x);
            }
        }
}

// ... and to whichever inlet of a subpatcher lies there now: as it will when its file is opened.
TEST_F(Edits, SendFirstToAnInletThatMovedBehindOthers) {
    make({"a"});
    new_box(p,
            R"({"id": "s", "text": "p", "patching_rect": [100, 90, 200, 20], "patcher": {"boxes": [
        {"box": {"zubclass": "inlet", "id": "i", "patching_rect": [10, 10, 20, 20]}},
        {"box": {"zubclass": "inlet", "id": "j", "patching_rect": [90, 10, 20, 20]}}]}})",
            "newobj");
    new_textbox(p, "b", 150, 90);
    // s reaches from 100 to 300, and b begins at 150. The first inlet of s lies left of b, so b
    // hears first. When i moves to x 200 inside, behind j at 90, it becomes the second inlet,
    // further right than b, and this cord comes first.
    _jpatchline* const cord = connect(box("a"), 0, box("s"), 0);
    connect(box("a"), 0, box("b"), 0);
    // The record of a cord states its place among those of its outlet, and 0 is the first one.
    const auto is_first = [cord] { return json(cord).find("order 0") != std::string::npos; };
    EXPECT_FALSE(is_first());
    void* const inside = jpatcher_get_controller(jbox_get_object(box("s")));
    const atom i = symbol_atom("i");
    const _rect rect{200, 10, 20, 20};
    jpatchercontroller_setboxrect(inside, SETBOXRECT_RECORD, &i, "patching_rect"_sym, &rect);
    // Each turn ends with redo, so the second one starts where the first did.
    for (int turns = 2; turns--;) {
        EXPECT_TRUE(is_first());
        jpatchercontroller_undo(inside);
        EXPECT_FALSE(is_first());
        jpatchercontroller_redo(inside);
    }
}

// An abstraction is edited by itself. The boxes that hold it have their cords by these numbers.
TEST_F(Edits, KeepTheNumbersOfInletsWhileTheirPatcherIsInNoBox) {
    // Both inlets are at x 10, and index gives i the number 2 and j the number 1. No box around
    // them could tell the numbers, so these must last through loading, saving, and loading again
    // inside of a box.
    _jpatcher* const alone = new_patcher(R"({"boxes": [
        {"box": {"zubclass": "inlet", "id": "i", "index": 2, "patching_rect": [10, 10, 30, 30]}},
        {"box": {"zubclass": "inlet", "id": "j", "index": 1, "patching_rect": [10, 60, 30, 30]}}
    ]})");
    _dictionary* const d = dictionary_new();
    jpatcher_appendtodictionary(alone, d);
    void* saved = nullptr;
    dictionary_getdictionary(d, "patcher"_sym, &saved);
    _dictionary* const holder = parse(R"({"zubclass": "newobj", "id": "s", "text": "p verse"})");
    // The saved record still belongs to d, and both d and holder are freed below, so holder gets a
    // copy of its own.
    dictionary_appenddictionary(holder, "patcher"_sym, dictionary_clone((_dictionary*)saved));
    jpatchercontroller_createobject(x, holder, 0);
    object_free(holder);
    object_free(d);
    auto* const inside = (_jpatcher*)jbox_get_object(box("s"));
    EXPECT_EQ((long)object_method(jpatcher_getboxfromid(inside, "i"_sym), "getindex"_sym), 2);
    EXPECT_EQ((long)object_method(jpatcher_getboxfromid(inside, "j"_sym), "getindex"_sym), 1);
}

TEST_F(Edits, RemoveOnceWhatIsNamedTwice) {
    make({"a", "b", "c"});
    atom boxes[3], lines[2];
    atom_setobj(&boxes[0], box("a"));
    atom_setobj(&boxes[1], box("b"));
    atom_setobj(&boxes[2], box("a"));
    atom_setobj(&lines[0], connect(box("b"), 0, box("c"), 0));
    lines[1] = lines[0];
    // The cord goes first, since removing b would take it along and leave the atoms pointing at
    // nothing. In both calls one object is named twice, and the second mention must not touch what
    // is already gone.
    expect_one_step([&] { jpatchercontroller_removelines(x, 2, lines); });
    expect_one_step([&] { jpatchercontroller_removeobjects(x, 3, boxes); });
    EXPECT_EQ(boxes_of(p), "c");
}

TEST_F(Edits, LeaveBoxesThatTheDebuggerStepsThrough) {
    make({"a", "b"});
    // Stands for a message that b is still handling. The whole removal is given up, so a stays as
    // well although no message is in it. The call then returns 0, not the -1 that unknown names
    // give.
    msg_stack_push(msg_stack_current(), box("b"), "bang"_sym, 0, nullptr);
    EXPECT_EQ(call(jpatchercontroller_removeobjects, {"a", "b"}), 0);
    msg_stack_pop(msg_stack_current());
    EXPECT_EQ(boxes_of(p), "b a");
    EXPECT_NE(posted().find("object in use by debugger"), std::string::npos);
    EXPECT_EQ(steps(), 0);
}

// It keeps all boxes then: a step that removed none would bring each back beside itself.
TEST_F(Edits, LeaveAllBoxesWhileTheDebuggerHoldsAMessage) {
    make({"a"});
    _dictionary* const d = parse(R"({"boxes": [{"box": {"zubclass": "textbox", "id": "n"}}]})");
    _dictionary* const one = parse(R"({"zubclass": "textbox", "id": "b"})");
    jpatchercontroller_createobject(x, one, 0);
    const std::string before = file();
    // While this is set, undo, removal and replacement must all refuse and leave the patcher as it
    // is. Undo is among them because taking back the making of b would remove a box, too.
    g_msg_debug_intraceloop = 1;
    EXPECT_FALSE(jpatchercontroller_canundo(x));
    EXPECT_EQ(jpatchercontroller_undo(x), -1);
    call(jpatchercontroller_removeobjects, {"a"});
    EXPECT_NE(posted().find("object in use by debugger"), std::string::npos);
    const atom a = symbol_atom("a");
    EXPECT_EQ(jpatchercontroller_replaceboxes(x, d, 1, &a, 0), -1);
    EXPECT_NE(posted().find("object in use by debugger"), std::string::npos);
    g_msg_debug_intraceloop = 0;
    EXPECT_EQ(file(), before);
    EXPECT_EQ(steps(), 1);
    // The refused undo must not have used up the step: now it removes b as usual.
    jpatchercontroller_undo(x);
    EXPECT_EQ(boxes_of(p), "a");
    object_free(d);
    object_free(one);
}

TEST_F(Edits, ReplaceNothingByNothing) {
    make({"a"});
    const atom a = symbol_atom("a");
    // A record without boxes, one with an empty list, and one whose only entry is no box. With
    // nothing to put in its place, a has to stay, so the call gives -1 and leaves no step.
    for (const char* empty : {"{}", R"({"boxes": []})", R"({"boxes": [3]})"}) {
        _dictionary* const d = parse(empty);
        EXPECT_EQ(jpatchercontroller_replaceboxes(x, d, 1, &a, 0), -1) << empty;
        object_free(d);
    }
    EXPECT_EQ(steps(), 0);
}

TEST_F(Edits, TypeATextWithItsPlace) {
    new_textbox(p, "a", 5, 5, R"("text": "old", )");
    // The beginning is where the old state has to be noted: when entertext comes, the box already
    // says "half" and is 99 wide instead of 60. Undo must lead to "old" at 60, redo to "new" at
    // 99.
    jpatchercontroller_beginentertext(x, box("a"));
    object_method(box("a"), "settext"_sym, "half"); // while it is typed
    jbox_setrect(box("a"), "patching_rect"_sym, 5, 5, 99, 20);
    const auto text = [&] {
        return std::string((const char*)object_method(box("a")->textfield, "getptr"_sym));
    };
    jpatchercontroller_entertext(x, box("a"), 0, "new");
    jpatchercontroller_undo(x);
    EXPECT_EQ(text(), "old");
    EXPECT_EQ(box("a")->patching_rect.width, 60);
    jpatchercontroller_redo(x);
    EXPECT_EQ(text(), "new");
    EXPECT_EQ(box("a")->patching_rect.width, 99);
    // Without a beginning, as scripts do it.
    expect_one_step([&] { jpatchercontroller_entertext(x, box("a"), 0, "newest"); });
}

TEST_F(Edits, KeepTheOldTextWhileAScriptTypesElsewhere) {
    new_textbox(p, "a", 5, 5, R"("text": "old", )");
    new_textbox(p, "b", 5, 50, R"("text": "other", )");
    const auto text = [&](const char* id) {
        return std::string((const char*)object_method(box(id)->textfield, "getptr"_sym));
    };
    jpatchercontroller_beginentertext(x, box("a"));
    object_method(box("a"), "settext"_sym, "half");
    // This text for b has no beginning of its own and arrives while the typing in a is open. It
    // must not use up what was noted for a, or the undo of a would stop at "half".
    jpatchercontroller_entertext(x, box("b"), 0, "scripted");
    jpatchercontroller_entertext(x, box("a"), 0, "new");
    // The steps lie in the order in which the typing ended, so a is undone first although it was
    // begun before b was changed.
    jpatchercontroller_undo(x);
    EXPECT_EQ(text("a"), "old");
    EXPECT_EQ(text("b"), "scripted");
    jpatchercontroller_undo(x);
    EXPECT_EQ(text("b"), "other");
}

// Undo of typing takes back only the typing.
TEST_F(Edits, LeaveWhatOthersDoToABoxThatIsTypedInto) {
    make({"a", "c"});
    newobject_sprintf(p, "@zubclass newobj @id b @text \"t i i\" @patching_rect 10 10 60 22");
    new_textbox(p, "d", 5, 5, R"("text": "old", )");
    const auto text = [&](const char* id) {
        return std::string((const char*)object_method(box(id)->textfield, "getptr"_sym));
    };
    // b holds an object that a new text can replace, while d is a textbox with plain text. Both
    // have to follow the same rules.
    for (const char* const id : {"b", "d"}) {
        SCOPED_TRACE(id);
        const auto place = [&] { return box(id)->patching_rect; };
        const auto move = [&](double x, double y) {
            jbox_setrect(box(id), "patching_rect"_sym, x, y, place().width, place().height);
        };
        const auto expect = [&](const std::string& typed, double x, const std::string& cords) {
            EXPECT_EQ(text(id), typed);
            EXPECT_EQ(place().x, x);
            EXPECT_EQ(place().y, 100);
            EXPECT_EQ(cords_of(p), cords);
        };
        const std::string old = text(id), in = "a:0-" + std::string(id) + ":0",
                          out = std::string(id) + ":0-c:0";
        const double width = place().width;
        // Meanwhile.
        jpatchercontroller_beginentertext(x, box(id));
        type_text(x, box(id), "t");
        // The move to 200 and both cords fall into the time in which the editor is open. Undo may
        // take back the text and the width that came with it, but neither the place nor the cords.
        move(200, 100);
        connect(box("a"), 0, box(id), 0);
        connect(box(id), 0, box("c"), 0);
        type_text(x, box(id), "t i b");
        jpatchercontroller_entertext(x, box(id), 0, nullptr);
        jpatchercontroller_undo(x);
        expect(old, 200, in + ", " + out);
        EXPECT_EQ(place().width, width);
        jpatchercontroller_redo(x);
        expect("t i b", 200, in + ", " + out);
        // And since.
        move(300, 100);
        // Now the changes come after the step: the box is at 300, and the cord from a is deleted.
        // Undo and redo must not return to 200, nor bring that cord back from what they have kept.
        object_free(jpatcher_getpatchline(p, box("a"), 0, box(id), 0));
        for (int turn = 0; turn < 2; ++turn) {
            jpatchercontroller_undo(x);
            expect(old, 300, out);
            EXPECT_EQ(place().width, width);
            jpatchercontroller_redo(x);
            expect("t i b", 300, out);
        }
        // The move to 400 comes before the undo, the new cord while the old text is there. Redo
        // has to leave both of them.
        move(400, 100);
        jpatchercontroller_undo(x);
        connect(box("a"), 0, box(id), 0);
        jpatchercontroller_redo(x);
        EXPECT_EQ(place().x, 400);
        EXPECT_NE(cords_of(p).find(in), std::string::npos);
        // Takes away the two cords, since expect compares all cords of the patcher and the next
        // box has to start with none.
        for (const auto& [from, to] : {std::pair("a", id), {id, "c"}})
            object_free(jpatcher_getpatchline(p, box(from), 0, box(to), 0));
    }
    // As a message box that is set: the open editor keeps its own text.
    jpatchercontroller_beginentertext(x, box("d"));
    type_text(x, box("d"), "ne");
    // The message comes while "ne" has been typed. From then on "set" is what the box has apart
    // from the typing, so undo leads there and not to the text from before the beginning.
    object_method(box("d"), "settext"_sym, "set");
    type_text(x, box("d"), "new");
    jpatchercontroller_entertext(x, box("d"), 0, nullptr);
    jpatchercontroller_undo(x);
    EXPECT_EQ(text("d"), "set");
}

// The object with the old text has them, too, unless they belong to the new one's name.
TEST_F(Edits, LeaveContentsThatCameSinceABoxGotAnotherText) {
    load_shippedboxes();
    const auto contents = [this] {
        // Gathers in one record what the object writes for either message, and asks first whether
        // it has a method for it.
        const Owned<_dictionary> d(new_record());
        void* const held = jbox_get_object(box("b"));
        for (symbol* const message : {"appendtodictionary"_sym, "appendprogress"_sym})
            if (zgetfn(held, message))
                object_method(held, message, d.get());
        return ::json(d.get());
    };
    // 477 is told to the object before its text changes, 488 after that, and 499 after undo, so
    // each number shows whether it was carried over. The flag marks the case whose new name
    // already belongs to the contents of another box.
    const struct {
        const char *text, *typed, *before, *since, *last;
        bool others = false;
    } cases[] = {
        {"text", "text words", "append 477", "append 488", "append 499"},
        {"coll", "coll retyped", "store 1 477", "store 2 488", "store 3 499"},
        {"coll @embed 0", "coll retyped @embed 0", "store 1 477", "store 2 488", "store 3 499"},
        {"table", "table retyped", "1 477", "2 488", "3 499"},
        {"dict @embed 1", "dict retyped @embed 1", "set a 477", "set b 488", "set c 499"},
        {"dict", "dict retyped", "set a 477", "set b 488", "set c 499"},
        {"coll", "coll taken", "store 1 477", "store 2 488", "store 3 499", true},
    };
    // Keeps contents alive under the name "taken", so a box that gets this name joins them instead
    // of bringing its own.
    newobject_sprintf(p, "@zubclass newobj @id other @text \"coll taken\"");
    send_text(jbox_get_object(box("other")), 0, "store 7 7");
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.text) + ", " + c.typed);
        new_box(p, (R"({"id": "b", "text": ")" + std::string(c.text) + "\"}").c_str(), "newobj");
        const auto expect = [&](const char* number, bool there) {
            EXPECT_EQ(contents().find(number) != std::string::npos, there) << number << contents();
        };
        const auto tell = [&](const char* message) {
            send_text(jbox_get_object(box("b")), 0, message);
        };
        tell(c.before);
        jpatchercontroller_beginentertext(x, box("b"));
        jpatchercontroller_entertext(x, box("b"), 0, c.typed);
        tell(c.since);
        jpatchercontroller_undo(x);
        // The old object still has 477 and takes over 488, unless that went into the shared
        // contents. Redo carries 477 and 499 the other way. In the last case it carries nothing,
        // so of the three numbers only 488 is found there.
        expect("477", true);
        expect("488", !c.others);
        tell(c.last);
        jpatchercontroller_redo(x);
        expect("477", !c.others);
        expect("488", true);
        expect("499", !c.others);
        object_free(box("b"));
    }
}

// Also where the new text names a file that isn't there.
TEST_F(Edits, LeaveContentsThatCameSinceABoxGotTheNameOfAMissingFile) {
    load_shippedboxes();
    using Messages = std::vector<const char*>;
    // The wanted text comes from since and differs from what before tells, as the 101 of the
    // second take does from the 99 of the first. So finding it shows that the newer contents are
    // there, not just some.
    const struct {
        const char *text, *typed;
        Messages before, since;
        const char* wanted;
    } cases[] = {
        {"text", "text story", {}, {"append 488"}, "488"},
        {"text", "text story.txt", {"append 477"}, {"clear", "append 488"}, "488"},
        {"seq", "seq take", {}, {"record", "144", "60", "101", "stop"}, "144,60,101"},
        {"seq",
         "seq take",
         {"record", "144", "60", "99", "stop"},
         {"record", "144", "60", "101", "stop"},
         "144,60,101"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.text) + ", " + c.typed + (c.before.empty() ? "" : ", filled"));
        new_box(p, (R"({"id": "b", "text": ")" + std::string(c.text) + "\"}").c_str(), "newobj");
        const auto tell = [&](const Messages& all) {
            for (const char* const each : all)
                send_text(jbox_get_object(box("b")), 0, each);
        };
        const auto expect = [&] {
            const std::string now = saved_box(box("b"));
            EXPECT_NE(now.find(c.wanted), std::string::npos) << now;
        };
        tell(c.before);
        jpatchercontroller_beginentertext(x, box("b"));
        jpatchercontroller_entertext(x, box("b"), 0, c.typed);
        tell(c.since);
        // The same question is asked with the new text, with the old one after undo, and with the
        // new one after redo. The newer contents have to go along each time, with no file to read
        // them from.
        expect();
        jpatchercontroller_undo(x);
        expect();
        jpatchercontroller_redo(x);
        expect();
        object_free(box("b"));
    }
}

// A text that names nothing was mostly mistyped. The next one counts as if it had come first, also
// after undo, in a copy of the box, and in a file that was opened again.
TEST_F(Edits, KeepWhatABoxHeldWhoseTextNamesNothing) {
    load_shippedboxes();
    const TestFolder folder;
    folder.write("verse.zubpat", R"({"patcher": {"boxes": []}})");
    const Searched searched(folder.id());
    const char* const part =
        R"(, "patcher": {"boxes": [{"box": {"zubclass": "newobj", "id": "i", "text": "int 477"}}]})";
    // 477 marks what the box holds, whether it lies in a subpatcher, came by a message, is the
    // data of an object that doesn't exist, or was put into a file's patcher without saving. The
    // last column is the text after which it must be there again.
    const struct {
        const char *text, *more, *message, *wrong, *typed;
        bool edited = false; // an unsaved edit of a file, which neither copies nor files have
    } cases[] = {
        {"p inner", part, nullptr, "synt", "p synth"},
        {"p inner", part, nullptr, "", "p synth"},
        {"coll @embed 1", "", "store 1 477", "ccoll", "coll"},
        {"coll words @embed 1", "", "store 1 477", "ccoll words @embed 1", "coll words @embed 1"},
        {"table", "", "1 477", "tabel", "table"},
        {"absent 477", R"(, "data": 477)", nullptr, "absend 477", "absent 3"},
        {"verse", "", nullptr, "vers", "verse", true},
        {"verse", "", nullptr, "vers", "verse 3", true},
    };
    const auto type = [](_jpatcher* in, const char* id, const char* text) {
        jpatchercontroller_beginentertext(in->controller, jpatcher_getboxfromid(in, gensym(id)));
        jpatchercontroller_entertext(in->controller, jpatcher_getboxfromid(in, gensym(id)), 0,
                                     text);
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.text) + ", " + c.wrong + ", " + c.typed);
        // Looks where the contents lie in each state. A box without an object keeps them under
        // "data", the patcher of an edited file is saved by itself, and other boxes have them in
        // their own record.
        const auto contents = [&](_jpatcher* in, const char* id) {
            _jbox* const there = jpatcher_getboxfromid(in, gensym(id));
            auto* const inner = (_jpatcher*)jbox_get_object(there);
            return there->bogus                             ? saved_box(there, "data")
                   : c.edited && jpatcher_is_patcher(inner) ? saved(inner)
                                                            : saved_box(there);
        };
        // Types the right text into the box and wants its contents back, with no "predecessor"
        // left over in the record.
        const auto expect = [&](_jpatcher* in, const char* id) {
            type(in, id, c.typed);
            EXPECT_NE(contents(in, id).find("477"), std::string::npos) << contents(in, id);
            EXPECT_EQ(contents(in, id).find("predecessor"), std::string::npos);
        };
        new_box(p, (R"({"id": "b", "text": ")" + std::string(c.text) + "\"" + c.more + "}").c_str(),
                "newobj");
        if (c.message)
            send_text(jbox_get_object(box("b")), 0, c.message);
        if (c.edited) {
            // The file in the folder has no boxes, so a 477 that is found later can only come from
            // this unsaved edit.
            auto* const inner = (_jpatcher*)jbox_get_object(box("b"));
            object_method(inner, "allowmod"_sym);
            newobject_sprintf(inner, "@zubclass newobj @id i @text \"int 477\"");
            jpatcher_set_dirty(inner, 1);
        }
        type(p, "b", c.wrong);
        // A second wrong text follows the first, so the contents have to pass through two boxes
        // that have no object. Two undos and one redo then leave the first wrong text in place,
        // after the contents have been back for a moment.
        type(p, "b", "wrong again");
        EXPECT_TRUE(box("b")->bogus);
        jpatchercontroller_undo(x);
        jpatchercontroller_undo(x);
        jpatchercontroller_redo(x);
        if (!c.edited) {
            // The patcher is saved while the text is wrong, so the file has to carry the contents
            // along. The same holds for the copy that is made below.
            folder.write("all.zubpat", saved(p));
            auto* const opened = (_jpatcher*)fileload("all.zubpat", folder.id());
            ASSERT_TRUE(opened);
            expect(opened, "b");
            object_free(opened);
            const atom self = symbol_atom("b");
            jpatchercontroller_duplicateboxes(x, 1, &self);
            _jbox* const copy = (_jbox*)p->boxes->tail->thing;
            ASSERT_NE(copy, box("b"));
            expect(p, copy->id->name);
        }
        expect(p, "b");
        // Undo leads back to the wrong text. Typing the right one must then work once more, so the
        // first time must not have used the contents up.
        jpatchercontroller_undo(x);
        expect(p, "b");
        object_free(box("b"));
    }
    posted();
}

TEST_F(Edits, LeaveAParameterOneWhoseObjectGetsAnotherText) {
    newobject_sprintf(p, "@zubclass newobj @id b @text \"dict verses\"");
    const auto held = [this] { return jbox_get_object(box("b")); };
    object_attr_setlong(held(), "parameter_enable"_sym, 1);
    atom name = symbol_atom("Verses");
    object_attr_attr_setvalueof(held(), "valueof"_sym, "parameter_longname"_sym, 1, &name);
    jpatchercontroller_beginentertext(x, box("b"));
    jpatchercontroller_entertext(x, box("b"), 0, "dict others");
    // The name reads "others" after the typing, "verses" after undo, and "others" after redo. It
    // follows the text, while the parameter stays on and keeps its long name through all three
    // states, as the text says nothing about them.
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(object_attr_getsym(held(), "name"_sym), i % 2 ? "verses"_sym : "others"_sym);
        EXPECT_TRUE(object_attr_getlong(held(), "parameter_enable"_sym));
        EXPECT_NE(saved_box(box("b"), "saved_attribute_attributes").find("Verses"),
                  std::string::npos);
        i % 2 ? jpatchercontroller_redo(x) : jpatchercontroller_undo(x);
    }
}

// Unless the new text says so.
TEST_F(Edits, SwitchAParameterOffWhereItsTextDoes) {
    newobject_sprintf(p, "@zubclass newobj @id b @text \"dict verses\"");
    const auto held = [this] { return jbox_get_object(box("b")); };
    object_attr_setlong(held(), "parameter_enable"_sym, 1);
    atom name = symbol_atom("Verses");
    object_attr_attr_setvalueof(held(), "valueof"_sym, "parameter_longname"_sym, 1, &name);
    const auto type = [this](const char* text) {
        jpatchercontroller_beginentertext(x, box("b"));
        jpatchercontroller_entertext(x, box("b"), 0, text);
    };
    // This text states what is the case already, so the long name must stay. The next one says 0,
    // and that has to win over the setting that would otherwise be carried over from the old
    // object.
    type("dict others @parameter_enable 1");
    EXPECT_TRUE(object_attr_getlong(held(), "parameter_enable"_sym));
    EXPECT_NE(saved_box(box("b"), "saved_attribute_attributes").find("Verses"), std::string::npos);
    type("dict others @parameter_enable 0");
    EXPECT_FALSE(object_attr_getlong(held(), "parameter_enable"_sym));
    jpatchercontroller_undo(x);
    EXPECT_TRUE(object_attr_getlong(held(), "parameter_enable"_sym));
}

// As when a button is played while a box is dragged.
TEST_F(Edits, DontTakeCopiesAlongThatAScriptMakesMeanwhile) {
    make({"a", "b"});
    // The script message below finds the box by this name and not by its id.
    jbox_set_varname(box("b"), "b"_sym);
    const long count = steps();
    jpatchercontroller_begintransaction(x, "drag");
    const atom a = object_atom(box("a"));
    const _rect there{70, 70, 50, 20};
    jpatchercontroller_setboxrect(x, SETBOXRECT_RECORD, &a, "patching_rect"_sym, &there);
    const atom script[] = {symbol_atom("duplicate"), symbol_atom("b")};
    // The copy is made while the transaction of the drag is open, but it must not become a part of
    // it. The count rises by one, for the drag, and its undo moves a back while all three boxes
    // stay.
    jpatcher_script(p, nullptr, 2, (atom*)script);
    EXPECT_EQ(linklist_getsize(p->boxes), 3);
    jpatchercontroller_endtransaction(x);
    EXPECT_EQ(steps(), count + 1);
    jpatchercontroller_undo(x);
    EXPECT_EQ(linklist_getsize(p->boxes), 3);
    EXPECT_NE(box("a")->patching_rect.x, 70);
}

TEST_F(Edits, TypeAnotherObjectIntoABox) {
    make({"a", "c"});
    newobject_sprintf(p, "@zubclass newobj @id b @varname osc @text \"t i\"");
    connect(box("a"), 0, box("b"), 0);
    connect(box("b"), 0, box("c"), 0);
    const std::vector<atom> boxes{symbol_atom("a"), symbol_atom("b")};
    // The group and the cords belong to the box, so both have to outlast the exchange of the
    // object in it, here a trigger for an int.
    jpatchercontroller_jboxgroup_create(x, 2, boxes.data());
    expect_one_step([&] {
        jpatchercontroller_beginentertext(x, box("b"));
        jpatchercontroller_entertext(x, box("b"), 0, "int 5");
    });
    EXPECT_EQ(object_classname(jbox_get_object(box("b"))), "int"_sym);
    EXPECT_TRUE(jboxgroup_boxisgrouped(box("b")));
    EXPECT_EQ(cords_of(p), "a:0-b:0, b:0-c:0");
    jpatchercontroller_undo(x);
    EXPECT_EQ(object_classname(jbox_get_object(box("b"))), "trigger"_sym);
}

// Redo makes the new box from its record, which then also says what is as usual.
TEST_F(Edits, KeepTheLooksOfAnObjectWhoseNewTextIsUndoneTwice) {
    newobject_sprintf(p, "@zubclass newobj @id b @text \"t i\" @background 1 @ignoreclick 1");
    const std::string before = file();
    jpatchercontroller_beginentertext(x, box("b"));
    jpatchercontroller_entertext(x, box("b"), 0, "textbox");
    // Here the text changes the class of the box itself, not just that of an object inside. Undo
    // therefore has to make the first box again with its two settings, and as the whole file is
    // compared, it may not add any others.
    ASSERT_EQ(object_classname(box("b")), "textbox"_sym);
    for (int i = 0; i < 2; ++i) {
        jpatchercontroller_undo(x);
        EXPECT_EQ(file(), before);
        jpatchercontroller_redo(x);
    }
}

TEST_F(Edits, LeaveNoSizeOfADeviceBehind) {
    const std::string before = file();
    const atom place[] = {float_atom(10), float_atom(20), float_atom(300), float_atom(200)};
    // Whole files are compared, not just the one attribute: undo has to lead to exactly the text
    // from before, with no entry left over, and redo to exactly the text from after.
    jpatchercontroller_setpatcherattr(x, "openrect"_sym, 4, place);
    const std::string now = file();
    EXPECT_NE(now, before);
    jpatchercontroller_undo(x);
    EXPECT_EQ(file(), before);
    jpatchercontroller_redo(x);
    EXPECT_EQ(file(), now);
}

TEST_F(Edits, UndoASettingOfASubpatcherThatCameBack) {
    newobject_sprintf(p, "@zubclass newobj @id s @text p");
    const auto inner = [&] { return jbox_get_object(box("s")); };
    // The setting is aimed at the subpatcher itself, by pointer. After s was removed and brought
    // back, that object is gone, so the second undo works only if the step finds the patcher that
    // is in the box now.
    const atom patcher = object_atom(inner()), title = symbol_atom("verse");
    jpatchercontroller_setattr(x, 1, &patcher, "title"_sym, 0, 1, &title);
    ASSERT_EQ(object_attr_getsym(inner(), "title"_sym), "verse"_sym);
    call(jpatchercontroller_removeobjects, {"s"});
    jpatchercontroller_undo(x);
    ASSERT_EQ(object_attr_getsym(inner(), "title"_sym), "verse"_sym);
    jpatchercontroller_undo(x);
    EXPECT_EQ(object_attr_getsym(inner(), "title"_sym), ps_);
}

TEST_F(Edits, LeaveCornersOutsideThatWereMovedSince) {
    make({"a"});
    _dictionary* const d = parse(R"({"zubclass": "newobj", "id": "s", "text": "p verse",
        "patching_rect": [100, 200, 50, 22], "patcher": {"boxes": [
            {"box": {"zubclass": "inlet", "id": "i", "patching_rect": [10, 10, 30, 30]}}]}})");
    jpatchercontroller_createobject(x, d, 0);
    object_free(d);
    auto* const cord = (_jpatchline*)connect(box("a"), 0, box("s"), 0);
    const auto bend = [cord](double height) {
        atom points[] = {float_atom(5), float_atom(height), float_atom(110), float_atom(height)};
        object_attr_setvalueof(cord, "midpoints"_sym, 4, points);
    };
    // 0 stands for a cord without corners; the heights used here are 60 and 80, so the two can't
    // be mistaken for each other.
    const auto height = [cord] { return cord->trail->count ? cord->trail->points[0].y : 0; };
    bend(60);
    void* const inside = ((_jpatcher*)jbox_get_object(box("s")))->controller;
    const atom inlet = symbol_atom("i");
    const _rect there{70, 70, 30, 30};
    // i is the only inlet and stays number 0 wherever it lies, so the cord outside keeps its ends.
    // The step may then not put back corners that it has seen: once the cord is bent to 80, undo
    // must not return it to 60.
    jpatchercontroller_setboxrect(inside, SETBOXRECT_RECORD, &inlet, "patching_rect"_sym, &there);
    jpatchercontroller_undo(inside);
    EXPECT_EQ(height(), 60);
    jpatchercontroller_redo(inside);
    bend(80);
    for (int i = 0; i < 2; ++i) {
        jpatchercontroller_undo(inside);
        EXPECT_EQ(height(), 80);
        jpatchercontroller_redo(inside);
        EXPECT_EQ(height(), 80);
    }
}

TEST_F(Edits, LeaveCornersOutsideToCordsWhoseInletsChangePlaces) {
    make({"a"});
    _dictionary* const d = parse(R"({"zubclass": "newobj", "id": "s", "text": "p verse",
        "patching_rect": [100, 200, 50, 22], "patcher": {"boxes": [
            {"box": {"zubclass": "inlet", "id": "i", "patching_rect": [10, 10, 30, 30]}},
            {"box": {"zubclass": "inlet", "id": "j", "patching_rect": [90, 10, 30, 30]}}]}})");
    jpatchercontroller_createobject(x, d, 0);
    object_free(d);
    _jpatchline* const cords[] = {(_jpatchline*)connect(box("a"), 0, box("s"), 0),
                                  (_jpatchline*)connect(box("a"), 0, box("s"), 1)};
    const auto bend = [](_jpatchline* cord, double height) {
        atom points[] = {float_atom(5), float_atom(height), float_atom(110), float_atom(height)};
        object_attr_setvalueof(cord, "midpoints"_sym, 4, points);
    };
    // Gives inlet and height of each cord in the fixed order of the array, which is "0:60 1:90 "
    // before the move. The same two pointers are read to the end, so the cords have to be
    // renumbered and not made anew.
    const auto heights = [&cords] {
        std::string all;
        for (const _jpatchline* const cord : cords)
            all += std::to_string(cord->inletnum) + ":" +
                   (cord->trail->count ? std::to_string((long)cord->trail->points[0].y) : "-") +
                   " ";
        return all;
    };
    bend(cords[0], 60);
    bend(cords[1], 90);
    void* const inside = ((_jpatcher*)jbox_get_object(box("s")))->controller;
    const atom inlet = symbol_atom("i");
    const _rect there{170, 10, 30, 30};
    // At 170 i lies to the right of j at 90, so they change numbers and each cord goes with its
    // inlet: the one at 60 now ends at 1, the one at 90 at 0. The later height of 80 stays with
    // its cord in both directions.
    jpatchercontroller_setboxrect(inside, SETBOXRECT_RECORD, &inlet, "patching_rect"_sym, &there);
    EXPECT_EQ(heights(), "1:60 0:90 ");
    bend(cords[0], 80);
    for (int i = 0; i < 2; ++i) {
        jpatchercontroller_undo(inside);
        EXPECT_EQ(heights(), "0:80 1:90 ");
        jpatchercontroller_redo(inside);
        EXPECT_EQ(heights(), "1:80 0:90 ");
    }
}

// As when a clock plays a box of a group.
TEST_F(Edits, LetAttributesOfGroupedBoxesChangeOnAnyThread) {
    make({"a", "b"});
    call(jpatchercontroller_jboxgroup_create, {"a", "b"});
    // The thread is joined at once, so nothing runs beside it. What matters is that it isn't the
    // one that made the boxes, and that the change neither fails nor breaks up the group.
    std::thread([this] { EXPECT_EQ(object_attr_touch(box("a"), "hidden"_sym), 0); }).join();
    EXPECT_TRUE(jboxgroup_boxisgrouped(box("a")));
}

TEST_F(Edits, ReplaceBoxesByCopiesOfAnother) {
    make({"a", "b", "c"});
    connect(box("a"), 0, box("b"), 0);
    _dictionary* const d =
        parse(R"({"boxes": [{"box": {"zubclass": "textbox", "id": "x", "text": "copy"}}]})");
    expect_one_step([&] {
        // One box is offered for two. b keeps its id while its contents become the copy's, so the
        // cord from a still ends there.
        call([&](auto* x, long n,
                 atom* boxes) { return jpatchercontroller_replaceboxes(x, d, n, boxes, 0); },
             {"b", "c"});
    });
    EXPECT_EQ(saved_box(box("b"), "text"), R"("copy")");
    EXPECT_EQ(cords_of(p), "a:0-b:0");
    object_free(d);
}

// What was copied has the ids of boxes that are still there.
TEST_F(Edits, ReplaceABoxBySeveralWithTheirCordsAndGroup) {
    make({"a", "b"});
    const std::string before = boxes_of(p);
    connect(box("a"), 0, box("b"), 0);
    _dictionary* const d = parse(R"({"boxes": [
        {"box": {"zubclass": "textbox", "id": "a", "text": "one",
            "patching_rect": [300, 300, 50, 20]}},
        {"box": {"zubclass": "textbox", "id": "b", "text": "two",
            "patching_rect": [310, 340, 50, 20]}}],
        "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}}],
        "boxgroups": [{"boxes": ["a", "b"]}]})");
    expect_one_step([&] {
        // Both ids in the record are taken in this patcher. The first new box goes by the id of b,
        // and the second needs one of its own. The cord and the group of the record have to follow
        // these ids, not end at the a that was there before.
        call([&](auto* x, long n,
                 atom* boxes) { return jpatchercontroller_replaceboxes(x, d, n, boxes, 0); },
             {"b"});
    });
    object_free(d);
    for (const char* when : {"replaced", "done again"}) {
        SCOPED_TRACE(when);
        EXPECT_EQ(saved_box(box("b"), "text"), R"("one")");
        _jbox* other = nullptr;
        // The id of the second box isn't known in advance, so it is found as the one that is
        // neither a nor b.
        for (const linklistelem* e = p->boxes->head; e; e = e->next)
            if (e->thing != box("a") && e->thing != box("b"))
                other = (_jbox*)e->thing;
        ASSERT_NE(other, nullptr);
        // The new boxes move to the place of b, so only their distance counts: from 300,300 to
        // 310,340 it is 10 and 40.
        EXPECT_EQ(other->patching_rect.x, box("b")->patching_rect.x + 10);
        EXPECT_EQ(other->patching_rect.y, box("b")->patching_rect.y + 40);
        EXPECT_EQ(p->lines->count, 2);
        EXPECT_TRUE(jpatcher_getpatchline(p, box("a"), 0, box("b"), 0));
        EXPECT_TRUE(jpatcher_getpatchline(p, box("b"), 0, other, 0));
        EXPECT_TRUE(jboxgroup_boxisgrouped(box("b")) && jboxgroup_boxisgrouped(other));
        jpatchercontroller_undo(x);
        EXPECT_EQ(boxes_of(p), before);
        EXPECT_FALSE(jboxgroup_boxisgrouped(box("b")));
        jpatchercontroller_redo(x);
    }
}

// --- Attributes

TEST_F(Edits, SetAttributesOnce) {
    make({"a", "b"});
    jpatchercontroller_begintransaction(x, "sizes");
    // Three sizes in one transaction have to shrink to one change. For undo the 12 from before the
    // first counts, for redo the 40 of the last, and the lists of the step must not grow with the
    // values in between.
    for (double size : {20, 30, 40}) {
        atom value = float_atom(size);
        call(
            [&](auto* x, long n, atom* boxes) {
                return jpatchercontroller_setattr(x, n, boxes, "fontsize"_sym, -1, 1, &value);
            },
            {"a"});
    }
    jpatchercontroller_endtransaction(x);
    ASSERT_EQ(steps(), 1);
    const auto* const step = (undoable_command*)x->undo->undostack->head->thing;
    EXPECT_EQ(step->do_list->count, 2); // the font, and the place that the text takes
    EXPECT_EQ(step->undo_list->count, 2);
    jpatchercontroller_undo(x);
    EXPECT_EQ(box("a")->fontsize, 12);
    jpatchercontroller_redo(x);
    EXPECT_EQ(box("a")->fontsize, 40);
}

// Those of older versions state the font of each box.
TEST_F(Edits, LeaveFontsThatFilesGiveToBoxes) {
    for (const char* const modern : {"1", "0"}) {
        _jpatcher* const file = new_patcher(
            (R"({"fileversion": 1, "appversion": {"modernui": )" + std::string(modern) + R"(},
            "styles": [{"name": "loud", "default": {"fontsize": 24}}], "boxes": [
            {"box": {"zubclass": "newobj", "id": "plain", "text": "int", "fontsize": 12.0}},
            {"box": {"zubclass": "newobj", "id": "styled", "text": "int", "fontsize": 24.0,
                     "style": "loud"}}]})")
                .c_str());
        // Both boxes state the size that they would have anyway: 12 as usual, and 24 from the
        // style "loud". So the value can't show whether it was meant. With modernui it counts as
        // the box's own, in an older file as inherited.
        for (const char* const id : {"plain", "styled"})
            EXPECT_EQ(
                object_attr_getinherited(jpatcher_getboxfromid(file, gensym(id)), "fontsize"_sym),
                *modern == '0')
                << id;
    }
}

// The old box had another value, which is no matter of the new one with its id.
TEST_F(Edits, SetAttributesOfABoxThatTheSameStepMade) {
    new_box(p, R"({"id": "a"})");
    const atom a = symbol_atom("a"), old = symbol_atom("old"), hint = symbol_atom("new");
    jpatchercontroller_setattr(x, 1, &a, "hint"_sym, -1, 1, &old);
    // Ends the time in which a step can go on, so that the hint "old" stays in a step before the
    // transaction.
    x->endtime = -1000;
    _dictionary* const other = parse(R"({"boxes": [{"box": {"zubclass": "testbox"}}]})");
    jpatchercontroller_begintransaction(x, "several");
    jpatchercontroller_replaceboxes(x, other, 1, &a, 0);
    jpatchercontroller_setattr(x, 1, &a, "hint"_sym, -1, 1, &hint);
    jpatchercontroller_endtransaction(x);
    object_free(other);
    // Takes the first call that undo would make and reads its fourth atom, the value to be put
    // back. Calls with fewer atoms give "nothing", so none is read past its end.
    const auto undone_first = [this] {
        const auto* const first =
            (const invocation*)((const undoable_command*)x->undo->undostack->head->thing)
                ->undo_list->head->thing;
        return first->count > 3 ? std::string(atom_getsym(first->atoms + 3)->name) : "nothing";
    };
    // "old" belonged to the box that was replaced, so the step must not note it as the former hint
    // of the new one. Redo makes that box again and notes its values again, which must give the
    // same answer.
    const std::string before = undone_first();
    ASSERT_NE(before, "old");
    jpatchercontroller_undo(x);
    jpatchercontroller_redo(x);
    EXPECT_EQ(undone_first(), before);
}

TEST_F(Edits, SetTheFontOfBoxesThatFollowThePatcher) {
    // a states no size and follows the patcher, while b states 18 of its own.
    for (const char* const record :
         {R"({"zubclass": "newobj", "id": "a", "text": "int 5"})",
          R"({"zubclass": "newobj", "id": "b", "text": "int 5", "fontsize": 18.0})"}) {
        _dictionary* const d = parse(record);
        jpatchercontroller_createobject(x, d, 0);
        object_free(d);
    }
    // 18 is also what b has, so a patcher of the same size must not turn b into a follower. For 4
    // the call asks for 1, and the smallest size is used instead. Undo returns a to 12 each time.
    for (const double size : {18., 30., 4.}) {
        SCOPED_TRACE(size);
        atom value = float_atom(size == 4 ? 1 : size); // no box has a smaller one
        expect_one_step([&] { jpatchercontroller_setpatcherattr(x, "fontsize"_sym, 1, &value); });
        EXPECT_EQ(box("a")->fontsize, size);
        EXPECT_EQ(box("b")->fontsize, 18);
        jpatchercontroller_undo(x);
        EXPECT_EQ(box("a")->fontsize, 12);
        EXPECT_EQ(box("b")->fontsize, 18);
    }
    // In one step the patcher passes through 18 on its way to 30. If b were taken for a follower
    // because the sizes agree for a moment, redo would take it along to 30.
    const auto set_twice = [&] { // on the way it is that of the other box
        jpatchercontroller_begintransaction(x, "several");
        for (const atom& value : {float_atom(18), float_atom(30)})
            jpatchercontroller_setpatcherattr(x, "fontsize"_sym, 1, &value);
        jpatchercontroller_endtransaction(x);
    };
    expect_one_step(set_twice);
    jpatchercontroller_undo(x);
    EXPECT_EQ(box("b")->fontsize, 18);
    jpatchercontroller_redo(x);
    EXPECT_EQ(box("b")->fontsize, 18);
    EXPECT_EQ(box("a")->fontsize, 30);
    // While the patcher has 18, too, the record of b must still state it. If it were left out as
    // being the usual size, b would look like a follower, and 14 would reach it next.
    for (const double size : {18., 14.}) {
        atom value = float_atom(size);
        jpatchercontroller_setpatcherattr(x, "fontsize"_sym, 1, &value);
        EXPECT_EQ(box("a")->fontsize, size);
        EXPECT_EQ(box("b")->fontsize, 18);
        EXPECT_EQ(saved_box(box("b"), "fontsize"), "18.0");
    }
    // By its handle "a" gets a size that the patcher has for a while.
    jpatchercontroller_begintransaction(x, "scale");
    const _rect before = box("a")->patching_rect;
    // The size is changed directly while the handle is dragged, so the place and the 14 from
    // before have to be handed to finishmoveorsizebox. The patcher then gets 22 as well. After
    // both are undone, a must be a follower again, which the 40 shows.
    jbox_set_fontsize(box("a"), 22);
    jpatchercontroller_finishmoveorsizebox(x, box("a"), "patching_rect"_sym, &before, 14);
    jpatchercontroller_endtransaction(x);
    const atom same = float_atom(22), next = float_atom(40);
    jpatchercontroller_setpatcherattr(x, "fontsize"_sym, 1, &same);
    for (int i = 0; i < 2; ++i)
        jpatchercontroller_undo(x);
    jpatchercontroller_setpatcherattr(x, "fontsize"_sym, 1, &next);
    EXPECT_EQ(box("a")->fontsize, 40);
}

TEST_F(Edits, SwitchBoxes) {
    make({"a", "b", "c"});
    // The last four messages reverse the first four in the same order, so each one finds something
    // to change: show comes after hide, for example.
    for (const char* message : {"hide", "ignoreclick", "addtopresentation", "includebg", "show",
                                "respondtoclick", "removefrompresentation", "excludebg"}) {
        SCOPED_TRACE(message);
        expect_one_step([&] { send(message, {"a", "c"}); });
    }
}

TEST_F(Edits, BringBoxesBackToTheirPlaceInThePresentation) {
    make({"a"});
    send("addtopresentation", {"a"});
    const _rect place{300, 200, 80, 20};
    // This place is set without a step. When the box leaves the presentation, the step has to note
    // it, so that undo brings back the place along with the switch.
    jbox_set_rect_for_sym(box("a"), "presentation_rect"_sym, &place);
    const atom off = long_atom(0);
    const auto remove = [&] {
        call(jpatchercontroller_setattr, {"a"}, "presentation"_sym, -1L, 1L, &off);
    };
    expect_one_step(remove);
    jpatchercontroller_undo(x);
    expect_one_step([&] {
        jpatchercontroller_begintransaction(x, "several");
        // Adding a box that is there already must not leave a note that it was absent, or undo of
        // the whole step would end with the box outside of the presentation.
        send("addtopresentation", {"a"}); // is there already
        send("removefrompresentation", {"a"});
        jpatchercontroller_endtransaction(x);
    });
}

TEST_F(Edits, SetThePatcher) {
    atom title = symbol_atom("Song");
    expect_one_step([&] { jpatchercontroller_setpatcherattr(x, "title"_sym, 1, &title); });
    "edits_target"_sym->thing = p;
    // The message holds the target, the attribute, the number of values and the value. The target
    // is found through the thing of its symbol, which was pointed at p above.
    std::vector<atom> atoms{symbol_atom("edits_target"), symbol_atom("title"), long_atom(1),
                            symbol_atom("Verse")};
    object_method_typed(x, "setglobalattr"_sym, 4, atoms.data(), nullptr);
    EXPECT_EQ(p->title, "Verse"_sym);
    EXPECT_EQ(steps(), 1); // which can't be undone
    // Fewer values than the message says.
    for (const char* message : {"setattr", "setpatcherattr", "setglobalattr", "setparameterattr"}) {
        // The counts of 9 claim more values than these four atoms hold. A handler has to compare
        // them with the number of atoms it was given, or it would read past the end. The refused
        // messages leave no step.
        atom wrong[] = {symbol_atom("title"), long_atom(9), long_atom(9), symbol_atom("x")};
        object_method_typed(x, gensym(message), 4, wrong, nullptr);
    }
    EXPECT_EQ(steps(), 1);
    "edits_target"_sym->thing = nullptr;
}

// --- The stack and groups

TEST_F(Edits, OrderBoxes) {
    make({"a", "b", "c", "d"}); // "d c b a" from the bottom
    for (const char* message : {"bringtofront", "sendtoback", "bringforward", "sendbackward"}) {
        SCOPED_TRACE(message);
        // Counted from the bottom, d is first and b third, so each of the four messages can move
        // at least one of them and has something to undo.
        expect_one_step([&] { send(message, {"b", "d"}); });
        jpatchercontroller_undo(x);
        EXPECT_EQ(boxes_of(p), "d c b a");
    }
    send("setzorder", {"a", "b", "b", "a"}); // can't be: it gives up
    send("setzorder", {"a"});
}

TEST_F(Edits, MoveNeighboursInTheStackTogether) {
    make({"a", "b", "c", "d"}); // "d c b a" from the bottom
    const struct {
        const char* message;
        Names boxes;
        const char* order;
    } cases[] = {
        {"bringforward", {"d", "c"}, "b d c a"},
        {"bringforward", {"b", "a"}, "d c b a"}, // can't go further
        {"sendbackward", {"b", "a"}, "d b a c"},
        {"sendbackward", {"d", "c"}, "d c b a"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.order);
        // Neighbours move as one block: d and c together pass b, which gives "b d c a". Moved
        // singly from the bottom, d would only change places with c. A block that is at the end
        // already, such as b a at the top, stays.
        send(each.message, each.boxes);
        EXPECT_EQ(boxes_of(p), each.order);
        jpatchercontroller_undo(x);
        EXPECT_EQ(boxes_of(p), "d c b a");
    }
}

TEST_F(Edits, TakeMoreBoxesThanAMessageHolds) {
    std::vector<atom> boxes;
    // 33000 is more than 32767, the highest count that a signed 16-bit number can hold. The first
    // box made lies on top and the last one at the bottom. Both are left out of the list below, so
    // moving to either end has something to pass.
    for (int i = 0; i < 33000; ++i)
        atom_setobj(&boxes.emplace_back(),
                    new_box(p, ("{\"id\": \"b" + std::to_string(i) + "\"}").c_str()));
    boxes.erase(boxes.begin()); // one lies above all others, one below
    boxes.pop_back();
    // Runs from the bottom to the top and takes in each id and whether the box is in the
    // background. A hash is compared instead of the text, so a failure doesn't print thousands of
    // lines.
    const auto look = [this] {
        std::string text;
        for (const linklistelem* e = p->boxes->head; e; e = e->next) {
            const auto* const box = (const _jbox*)e->thing;
            text += box->id->name + std::string(box->background ? " behind\n" : "\n");
        }
        return std::hash<std::string>()(text);
    };
    const size_t before = look();
    jpatchercontroller_setpatcherview(x, view);
    for (const char* message : {"bringtofront", "sendtoback", "bringforward", "sendbackward",
                                "includebg", "boxgroup_create", "duplicate"}) {
        SCOPED_TRACE(message);
        // Grouping changes neither the order, nor the background, nor the number of boxes, so it
        // is the one message here after which the look stays as it was.
        const bool orders = strcmp(message, "boxgroup_create") != 0;
        tell_editor(x, gensym(message), (long)boxes.size(), boxes.data());
        const size_t after = look();
        EXPECT_EQ(after != before, orders);
        // However many boxes the message names, it has to leave a single step. That step is undone
        // at the end of the round, so each message starts with the same boxes and a count of 0.
        EXPECT_EQ(steps(), 1);
        jpatchercontroller_undo(x);
        EXPECT_EQ(look(), before);
        jpatchercontroller_redo(x);
        EXPECT_EQ(look(), after);
        jpatchercontroller_undo(x);
        EXPECT_EQ(posted(), "");
    }
}

TEST_F(Edits, KeepGroupsWhole) {
    make({"a", "b", "c", "d", "e"});
    EXPECT_EQ(call(jpatchercontroller_jboxgroup_create, {"a"}), -1);
    // A box counts once however often it is named, and an unknown name doesn't count. So a, a and
    // "gone" make one box, which is too few for a group, as in the line before.
    EXPECT_EQ(call(jpatchercontroller_jboxgroup_create, {"a", "a", "gone"}), -1);
    EXPECT_EQ(steps(), 0);
    const auto group = [&](const Names& ids) {
        expect_one_step([&] { call(jpatchercontroller_jboxgroup_create, ids); });
    };
    group({"a", "b"});
    group({"b", "c", "d"}); // they may share boxes
    expect_one_step([&] { call(jpatchercontroller_jboxgroup_remove, {"d"}); });
    expect_one_step([&] { call(jpatchercontroller_jboxgroup_append, {"a", "e"}); });
    EXPECT_EQ(call(jpatchercontroller_jboxgroup_append, {"a", "e"}), -1); // are there already
    // Without c and e, the first group still has a and b, so it lasts. The next removal takes a,
    // and b alone is no group any more.
    expect_one_step([&] { call(jpatchercontroller_removeobjects, {"c", "e"}); });
    EXPECT_FALSE(jboxgroup_boxisgrouped(box("d")));
    EXPECT_TRUE(jboxgroup_boxisgrouped(box("a")));
    expect_one_step([&] { call(jpatchercontroller_removeobjects, {"a"}); });
    EXPECT_FALSE(jboxgroup_boxisgrouped(box("b"))); // nobody is left beside it
}

// The newest one of a box counts.
TEST_F(Edits, LeaveGroupsInTheirOrder) {
    make({"b", "c", "d", "e"});
    newobject_sprintf(p, "@zubclass newobj @id a @text \"t i\"");
    for (const Names& ids : {Names{"a", "b"}, {"c", "d"}, {"d", "e"}})
        call(jpatchercontroller_jboxgroup_create, ids);
    // Cuts the saved text from the groups to its end. Without that entry substr would throw, so
    // this is for patchers that have a group.
    const auto groups = [this] {
        const std::string all = saved(p);
        return all.substr(all.find("\"boxgroups\""));
    };
    const std::string before = groups();
    // Another object comes into a, and the group of a and b has to stay the first of the three
    // instead of being made again behind the others.
    expect_one_step([&] {
        jpatchercontroller_beginentertext(x, box("a"));
        jpatchercontroller_entertext(x, box("a"), 0, "int 5");
    });
    EXPECT_EQ(groups(), before);
    // When c goes, d is left alone in the second group, and the group ends. Undo has to put it
    // back between the other two: at the end of the list it would be the newest one of d.
    expect_one_step([&] { call(jpatchercontroller_removeobjects, {"c"}); });
    jpatchercontroller_undo(x);
    EXPECT_EQ(groups(), before);
    long count = 0;
    atom* newest = nullptr;
    // d is in two groups, and the answer has to be the later one, with d and e, so its second
    // entry is e. The array is handed over to the caller, who frees it.
    ASSERT_EQ(jboxgroup_boxes_forbox(box("d"), &count, &newest), 0);
    EXPECT_EQ(atom_getobj(newest + 1), box("e"));
    sysmem_freeptr(newest);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
