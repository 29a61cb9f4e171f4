/*
 * Checks that patch cords keep their ends and looks while edits are undone and redone, by
 * comparing text such as "a:0-b:0": box a, outlet 0, to box b, inlet 0. Both fixtures start from
 * boxes a, b and c. Where subpatchers are added, the inlets and outlets inside them are the ports
 * of the outer box, so two controllers with separate undo stacks act on one cord, and it has to
 * wait until its port and both its boxes are there. Edits that must begin a step of their own set
 * endtime low first.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/fields.h"
#include "tests/patcher/support/edits.h"
#include "tests/patcher/support/records.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "tests/support/searched.h"
#include "zub/jpatchline.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/typedmess.h"

#include <cstring>
#include <functional>
#include <optional>
#include <utility>

class Lines : public EditingTest {
protected:
    // The boxes differ in both x and y, so lining them up has something to move and corners have
    // room between them.
    void SetUp() override {
        EditingTest::SetUp();
        add_box("a", 10, 0);
        add_box("b", 100, 100);
        add_box("c", 200, 200);
    }
    std::string cords() const { return cords_of(p); }
    // Finds the cord by its ends at the time of the call, and gives null while there is none.
    // Tests whose steps remove and redraw a cord need this, because an older pointer would be to
    // the cord that went.
    _jpatchline* line(const char* from, long outlet, const char* to, long inlet) const {
        return jpatcher_getpatchline(p, box(from), outlet, box(to), inlet);
    }
};

TEST_F(Lines, AreMadeAndRemovedInOneStepEach) {
    _dictionary* const one =
        parse(R"({"patchline": {"source": ["a", 0], "destination": ["b", 0]}})");
    _dictionary* const two = parse(R"({"patchline": {"source": ["a", 1], "destination": ["c", 0],
        "color": [1, 0, 0, 1], "midpoints": [5, 50, 90, 50], "hidden": 1}})");
    // Box a has no outlet 9, so this description can't become a cord.
    _dictionary* const bad =
        parse(R"({"patchline": {"source": ["a", 9], "destination": ["c", 0]}})");
    // The bad description stands between the good ones: it must neither stop the one after it nor
    // make the message fail, and the two cords still share one step.
    EXPECT_EQ(send("newlines", {object_atom(one), object_atom(bad), object_atom(two)}), 0);
    // The message leaves the dictionaries to the caller. They are freed before the cords are
    // looked at.
    for (_dictionary* d : {one, two, bad})
        object_free(d);
    posted();
    // The looks of the second cord are kept too, because its color, corners and hidden state must
    // survive being removed and drawn again, not just its ends.
    const std::string both = cords(), looks = json(line("a", 1, "c", 0));
    EXPECT_EQ(both, "a:0-b:0, a:1-c:0");
    EXPECT_EQ(steps(), "insertlines|");
    const atom lines[] = {object_atom(line("a", 0, "b", 0)), object_atom(line("a", 1, "c", 0))};
    EXPECT_EQ(jpatchercontroller_removelines(x, 2, lines), 0);
    EXPECT_EQ(cords(), "");
    // The newest step comes first in this text.
    EXPECT_EQ(steps(), "removelines insertlines|");
    // The first undo brings back both removed cords, the second takes back their making. The redos
    // below run the other way: made, then removed.
    jpatchercontroller_undo(x);
    EXPECT_EQ(cords(), both);
    EXPECT_EQ(json(line("a", 1, "c", 0)), looks);
    jpatchercontroller_undo(x);
    EXPECT_EQ(cords(), "");
    jpatchercontroller_redo(x);
    EXPECT_EQ(cords(), both);
    EXPECT_EQ(json(line("a", 1, "c", 0)), looks);
    jpatchercontroller_redo(x);
    EXPECT_EQ(cords(), "");
}

TEST_F(Lines, JoinBoxesOnce) {
    // The second call asks for a cord that is there. It succeeds, but adds neither a cord nor a
    // step.
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(jpatchercontroller_connectobjects(x, box("a"), 0, box("b"), 0, nullptr), 0);
    EXPECT_EQ(cords(), "a:0-b:0");
    EXPECT_EQ(steps(), "insertobject|");
    // A cord without a destination, as while one is being dragged. It is not yet counted as a
    // step; completing it is what adds "connect".
    _jpatchline* const loose = connect(box("b"), 1, nullptr, 0);
    EXPECT_EQ(jpatchercontroller_completeconnection(x, loose, box("c"), 0), 0);
    EXPECT_EQ(cords(), "a:0-b:0, b:1-c:0");
    EXPECT_EQ(steps(), "connect insertobject|");
    // The cord has its destination by now, so completing it again is refused, called directly or
    // sent as a message, and the steps stay as they were.
    EXPECT_EQ(jpatchercontroller_completeconnection(x, loose, box("c"), 0), -1);
    posted();
    EXPECT_EQ(send("completeconnection", {object_atom(loose), long_atom(1), long_atom(0)}), -1);
    EXPECT_EQ(steps(), "connect insertobject|");
    // The text is taken with the steps undone, and they are redone afterwards, which is why the
    // next line can expect both cords again.
    EXPECT_EQ(undone([this] { return cords(); }), "");
    EXPECT_EQ(cords(), "a:0-b:0, b:1-c:0");
}

// An arrow key that is held continues its step. The places of boxes are kept once, whatever corners
// come along.
TEST_F(Lines, ComeBackBentWhenTheirBoxesWereMovedOnAndOn) {
    _jpatchline* const cord = new_cord(
        p, R"({"source": ["a", 0], "destination": ["b", 0], "midpoints": [10, 50, 60, 50]})");
    // Cord and boxes are compared together, since moving a box also bears on the corners of its
    // cords.
    const auto look = [&] { return json(cord) + places("a b"); };
    const std::string before = look();
    for (int i = 0; i < 5; ++i) {
        // An end time far ahead makes the new transaction count as a continuation. Five nudges of
        // 3 make one step in which a goes from x 10 to 25 and b from 100 to 115.
        x->endtime = 1e18;
        jpatchercontroller_begintransaction(x, "nudge");
        for (const atom& each : boxes("a b")) {
            _rect rect = ((_jbox*)object_from_atom(x, &each))->patching_rect;
            rect.x += 3;
            jpatchercontroller_setboxrect(x, SETBOXRECT_RECORD, &each, "patching_rect"_sym, &rect);
        }
        jpatchercontroller_endtransaction(x);
    }
    const std::string last = look();
    // The records are read from the head of the stack below, so the test can't go on without this
    // one step.
    ASSERT_EQ(x->undo->undostack->count, 1);
    const auto* const step = (const undoable_command*)x->undo->undostack->head->thing;
    // Both directions are counted: five nudges of two boxes must leave a single setboxrects record
    // for doing and one for undoing, or a held key would make the step grow without end.
    for (const _linklist* const records : {step->do_list, step->undo_list}) {
        long moves = 0;
        for (const linklistelem* e = records->head; e; e = e->next)
            moves += ((const invocation*)e->thing)->message == "setboxrects"_sym;
        EXPECT_EQ(moves, 1);
    }
    EXPECT_EQ(undone(look), before);
    EXPECT_EQ(look(), last);
}

TEST_F(Lines, KeepTheirCorners) {
    _jpatchline* const cord = new_cord(
        p, R"({"source": ["a", 0], "destination": ["b", 0], "midpoints": [10, 50, 60, 50]})");
    const atom one = object_atom(cord);
    const std::string straight = json(cord);
    // Moves part of the cord by 0 across and 30 down, which changes its corners but not its ends.
    EXPECT_EQ(jpatchercontroller_movelines(x, 1, 1, &one, 0, 30), 0);
    EXPECT_NE(json(cord), straight);
    // Without this the next edit could join the step before it, and the count of three below would
    // not hold.
    x->endtime = -1000;
    EXPECT_EQ(jpatchercontroller_removesegment(x, cord, 0), 0);
    // The cord began with two corners; taking out one segment leaves one.
    EXPECT_EQ(jpatchline_get_nummidpoints(cord), 1);
    x->endtime = -1000;
    EXPECT_EQ(send("alignlines", {one}), 0);
    const std::string last = json(cord);
    EXPECT_EQ(x->undo->undostack->count, 3);
    // The same pointer is read before, during and after the undo, so these three steps have to
    // change the cord itself and not draw a new one in its place.
    EXPECT_EQ(undone([&] { return json(cord); }), straight);
    EXPECT_EQ(json(cord), last);
}

TEST_F(Lines, ComeBackStraightWhenOneStepBentThemAndDrewThemAnew) {
    connect(box("a"), 0, box("b"), 0);
    // The cord is looked up anew here, because the step below removes it and draws another between
    // the same ends.
    const auto look = [this] { return json(line("a", 0, "b", 0)); };
    const std::string straight = look();
    jpatchercontroller_begintransaction(x, "several");
    // This atom holds the first cord and is good until removelines has run.
    const atom one = object_atom(line("a", 0, "b", 0));
    send("alignlines", {one});
    EXPECT_NE(look(), straight);
    jpatchercontroller_removelines(x, 1, &one);
    // The new cord has the ends of the bent one. Undo must take it away, bring back the bent one
    // and then straighten that; in another order the wrong cord would be straightened or the ends
    // would be taken.
    jpatchercontroller_connectobjects(x, box("a"), 0, box("b"), 0, nullptr);
    jpatchercontroller_endtransaction(x);
    const std::string last = look();
    EXPECT_EQ(undone(look), straight);
    EXPECT_EQ(look(), last);
}

// A script has drawn the cord between undo and redo.
TEST_F(Lines, StayWhenRedoHasNotMadeThem) {
    jpatchercontroller_connectobjects(x, box("a"), 0, box("b"), 0, nullptr);
    jpatchercontroller_undo(x);
    // This draws the cord without adding a step, so the one to be redone stays on its stack.
    connect(box("a"), 0, box("b"), 0);
    // Redo finds the cord there and makes none, so the undo after it has nothing of its own to
    // take away and must leave the cord alone. The second turn shows that this isn't forgotten.
    for (int i = 0; i < 2; ++i) {
        jpatchercontroller_redo(x);
        EXPECT_EQ(cords(), "a:0-b:0");
        jpatchercontroller_undo(x);
        EXPECT_EQ(cords(), "a:0-b:0");
    }
    // With the other cord gone, redo does make one, and this time undo removes it.
    object_free(line("a", 0, "b", 0));
    jpatchercontroller_redo(x);
    EXPECT_EQ(cords(), "a:0-b:0");
    jpatchercontroller_undo(x);
    EXPECT_EQ(cords(), "");
    EXPECT_EQ(posted(), "");
}

TEST_F(Lines, RunStraightDownAfterwards) {
    const atom all[] = {object_atom(box("a")), object_atom(box("b")), object_atom(box("c"))};
    // Drawn first on purpose. Going by the newest cord, b moves to x 10 below a, then c to x 10
    // below b. The other way round, c would go to x 100 and be left there when b moved.
    connect(box("b"), 0, box("c"), 0);
    connect(box("a"), 0, box("b"), 0); // the newest cord goes first
    EXPECT_EQ(jpatchercontroller_alignconnections_imp(x, 3, all), 0);
    // Just the x values change; the heights of the boxes are kept.
    EXPECT_EQ(places("a b c"), "10,0 10,100 10,200");
    EXPECT_EQ(undone([this] { return places("a b c"); }), "10,0 100,100 200,200");
    x->endtime = -1000; // what follows is no part of it
    jpatchercontroller_alignconnections_imp(x, 3, all);
    EXPECT_EQ(x->undo->undostack->count, 1) << "they run so already";
}

TEST_F(Lines, CoverNoBoxByAnother) {
    // Written straight into the box, so no step is added. Boxes b and c now share y 100, at x 100
    // and 200.
    box("c")->patching_rect.y = 100; // beside b
    const atom all[] = {object_atom(box("a")), object_atom(box("b")), object_atom(box("c"))};
    connect(box("a"), 0, box("b"), 0);
    connect(box("a"), 0, box("c"), 0);
    jpatchercontroller_alignconnections_imp(x, 3, all);
    // The newer cord brings c to 10,100. Box b would need that same place to be straight below a,
    // so it stays at 100,100.
    EXPECT_EQ(places("a b c"), "10,0 100,100 10,100");
}

// Undo runs in one window at a time, and each knows only its own patcher's boxes.
TEST_F(Lines, ComeBackInWhicheverOrderTheirEndsDo) {
    start_objects();
    // Two inlets side by side: j, the right one, is inlet 1 of s. Removing it takes the cord of
    // that inlet along and leaves inlet 0.
    new_box(p,
            R"({"id": "s", "text": "p", "patching_rect": [10, 300, 60, 20], "patcher": {"boxes": [
        {"box": {"zubclass": "inlet", "id": "i", "patching_rect": [10, 10, 20, 20]}},
        {"box": {"zubclass": "inlet", "id": "j", "patching_rect": [90, 10, 20, 20]}}]}})",
            "newobj");
    const auto inside = [this] {
        return (jpatchercontroller*)jpatcher_get_controller(jbox_get_object(box("s")));
    };
    const atom a = symbol_atom("a"), port = symbol_atom("j");
    const struct {
        const char* name;
        std::function<void()> edit; // around the subpatcher
        // The cords before the edit, which are also what must be there once both windows are
        // undone.
        const char* before;
    } cases[] = {
        {"connect",
         [&] { jpatchercontroller_connectobjects(x, box("a"), 0, box("s"), 1, nullptr); }, ""},
        {"disconnect",
         [&] {
             const atom cord = object_atom(line("a", 0, "s", 1));
             jpatchercontroller_removelines(x, 1, &cord);
         },
         "a:0-s:1"},
        {"delete", [&] { jpatchercontroller_removeobjects(x, 1, &a); }, "a:0-s:1"},
        {"delete, later", [&] { jpatchercontroller_removeobjects(x, 1, &a); }, "a:0-s:1"},
    };
    // Four edits with four orders each. A 0 has the outer window go first, a 1 the inner one,
    // separately for undo and redo.
    for (const auto& c : cases)
        for (const auto& [undo, redo] : {std::pair(0, 0), {0, 1}, {1, 0}, {1, 1}}) {
            SCOPED_TRACE(c.name + std::to_string(undo) + std::to_string(redo));
            // The cord is drawn without a step, and just when the round before has not left one:
            // "connect" ends with none, the others end with theirs back.
            if (*c.before && cords().empty())
                connect(box("a"), 0, box("s"), 1);
            ASSERT_EQ(cords(), c.before);
            // Both stacks need a fresh step, since the edits are undone one by one in either
            // window.
            x->endtime = inside()->endtime = -1000;
            // The comma in the name marks the case where the port goes first. Box a is then
            // deleted when its cord is already gone, and still the cord has to return with the two
            // of them.
            const bool later = strchr(c.name, ',');
            if (!later)
                c.edit();
            jpatchercontroller_removeobjects(inside(), 1, &port);
            if (later)
                c.edit();
            // Three undos with two redos between them. Leaving after the third undo hands the
            // starting state to the next round.
            for (int turn = 0; turn < 3; ++turn) {
                for (const bool outer : {undo == 0, undo != 0})
                    jpatchercontroller_undo(outer ? x : inside());
                ASSERT_EQ(cords(), c.before) << "undone";
                if (turn == 2)
                    break;
                for (const bool outer : {redo == 0, redo != 0})
                    jpatchercontroller_redo(outer ? x : inside());
                // Even a redone "connect" shows no cord, because inlet 1 is gone again.
                ASSERT_EQ(cords(), "") << "redone";
            }
        }
}

// A cord that waits for an inlet does so wherever its boxes go meanwhile.
TEST_F(Lines, WaitInPatchersThatAreMadeAnew) {
    start_objects();
    // Whatever patcher has the box now.
    const std::function<_jpatcher*(_jpatcher*, const char*)> around =
        [&](_jpatcher* in, const char* id) -> _jpatcher* {
        if (!in || jpatcher_getboxfromid(in, gensym(id)))
            return in;
        for (const linklistelem* e = jpatcher_boxlist(in)->head; e; e = e->next)
            if (_jpatcher* const inner = jpatcher_subpatcherfrombox_withindex(e->thing, 0))
                if (_jpatcher* const found = around(inner, id))
                    return found;
        return nullptr;
    };
    const auto controller = [&](const char* id) {
        return (jpatchercontroller*)jpatcher_get_controller(around(p, id));
    };
    // Each letter of ids is the id of one box, so "sB" means s and B; the first one decides which
    // patcher gets the message. The controller is found before the message is sent and returned,
    // so a caller can undo there even when the boxes have moved elsewhere.
    const auto edit = [&](const char* message, const char* ids) {
        jpatchercontroller* const in = controller(std::string(ids, 1).c_str());
        std::vector<atom> atoms;
        for (; *ids; ++ids)
            atoms.push_back(symbol_atom(std::string(ids, 1).c_str()));
        in->endtime = -1000;
        object_method_typed(in, gensym(message), (long)atoms.size(), atoms.data(), nullptr);
        return in;
    };
    // Ways to move or rebuild the patchers around the waiting cord: A as a whole, the two ends
    // together, or the contents of A. Each starts with the cord missing its inlet.
    const struct {
        const char* name;
        std::function<void()> go;
    } roads[] = {
        {"delete and undo", [&] { jpatchercontroller_undo(edit("removeobjects", "A")); }},
        {"cut and paste", [&] { jpatchercontroller_paste(edit("cut", "A")); }},
        {"pack", [&] { edit("encapsulate", "A"); }},
        {"pack and undo", [&] { jpatchercontroller_undo(edit("encapsulate", "A")); }},
        {"pack both ends", [&] { edit("encapsulate", "sB"); }},
        {"unpack", [&] { edit("deencapsulate", "A"); }},
        {"unpack and undo", [&] { jpatchercontroller_undo(edit("deencapsulate", "A")); }},
    };
    for (const auto& road : roads) {
        SCOPED_TRACE(road.name);
        // Freeing a box takes it off the list, so the head is a new one each time and the loop
        // ends.
        while (jpatcher_boxlist(p)->count)
            object_free(jpatcher_boxlist(p)->head->thing);
        new_box(p, R"({"id": "A", "text": "p", "patcher": {"boxes": [
            {"box": {"zubclass": "newobj", "id": "s", "text": "int"}},
            {"box": {"zubclass": "newobj", "id": "B", "text": "p", "patcher": {"boxes": [
                {"box": {"zubclass": "inlet", "id": "i"}}]}}}],
            "lines": [{"patchline": {"source": ["s", 0], "destination": ["B", 0]}}]}})",
                "newobj");
        // B may be in another patcher by now, so the cord is looked for wherever B is.
        const auto connected = [&] {
            _jpatcher* const in = around(p, "B");
            return in && cords_of(in) == "s:0-B:0";
        };
        ASSERT_TRUE(connected());
        // Removing s takes the cord, and then i goes inside B. Undoing the first of these brings
        // back s alone: the cord has no inlet to go to and must wait.
        jpatchercontroller* const outer = edit("removeobjects", "s");
        edit("removeobjects", "i");
        jpatchercontroller_undo(outer);
        ASSERT_FALSE(connected());
        road.go();
        // The controller is reached through B once more, because the one used before may have gone
        // with its patcher. Its undo history has to have come along, or i could not return here.
        jpatchercontroller_undo(jpatcher_get_controller(
            jbox_get_object(jpatcher_getboxfromid(around(p, "B"), "B"_sym))));
        EXPECT_TRUE(connected());
    }
}

// Undo in two windows: one has the ends of the cords, the other one their ports.
class CordsOutside : public Lines {
protected:
    // r and s have one inlet, i, and two outlets: o on the left is outlet 0, q on the right is
    // outlet 1. The patcher in the folder uses the ids i and o as well but has no q, so it can
    // stand in for a subpatcher with ports that look the same by id.
    void SetUp() override {
        Lines::SetUp();
        start_objects();
        shown.write("other.zubpat", R"({"patcher": {"boxes": [
            {"box": {"zubclass": "inlet", "id": "i"}},
            {"box": {"zubclass": "outlet", "id": "o"}}]}})");
        searched.emplace(shown.id());
        for (const char* id : {"r", "s"})
            new_box(p,
                    (R"({"id": ")" + std::string(id) + R"(", "text": "p", "patcher": {"boxes": [
                {"box": {"zubclass": "inlet", "id": "i", "patching_rect": [10, 10, 20, 20]}},
                {"box": {"zubclass": "outlet", "id": "o", "patching_rect": [10, 90, 20, 20]}},
                {"box": {"zubclass": "outlet", "id": "q", "patching_rect": [90, 90, 20, 20]}}]}})")
                        .c_str(),
                    "newobj");
    }
    // Ends the search entry before the base class tears down; left to the destructor it would end
    // afterwards.
    void TearDown() override {
        searched.reset();
        Lines::TearDown();
    }
    // Goes through the box that has this id now, since replacing, pasting or undoing can put
    // another object there.
    jpatchercontroller* inside(const char* id) const {
        return (jpatchercontroller*)jpatcher_get_controller(jbox_get_object(box(id)));
    }
    static void remove(jpatchercontroller* in, const char* id) {
        const atom a = symbol_atom(id);
        in->endtime = -1000;
        jpatchercontroller_removeobjects(in, 1, &a);
    }
    // The text in other begins with the class in its quotes and may go on with more attributes, as
    // in "bpatcher", "name": "other.zubpat", because it is put into the box description as it
    // stands. The new box answers to the id of the old one.
    static void replace(jpatchercontroller* in, const char* id, const char* other) {
        const atom a = symbol_atom(id);
        _dictionary* const d =
            parse((R"({"boxes": [{"box": {"zubclass": )" + std::string(other) + "}}]}").c_str());
        in->endtime = -1000;
        jpatchercontroller_begintransaction(in, "replace");
        jpatchercontroller_replaceboxes(in, d, 1, &a, 0);
        jpatchercontroller_endtransaction(in);
        object_free(d);
    }
    // Declared before searched, so the folder outlives the search entry when the fixture is
    // destroyed.
    const TestFolder shown;
    std::optional<Searched> searched;
};

TEST_F(CordsOutside, ComeBackAsTheyWereSetMeanwhile) {
    connect(box("a"), 0, box("s"), 0);
    const auto cord = [this] { return line("a", 0, "s", 0); };
    const auto look = [&] { return cord() ? json(cord()) : ""; };
    const atom on = long_atom(1);
    const _jrgba red{1, 0, 0, 1};
    // These build on one another: each round leaves its edit in place, so movelines gets the cord
    // that alignlines has bent.
    const std::function<void(const atom&)> edits[] = {
        [&](const atom& a) { jpatchercontroller_setattr(x, 1, &a, "hidden"_sym, -1, 1, &on); },
        [&](const atom& a) {
            jpatchercontroller_setcolorattr(x, 1, &a, "patchlinecolor"_sym, -1, &red);
        },
        [&](const atom& a) { send("alignlines", {a}); },
        [&](const atom& a) { jpatchercontroller_movelines(x, 1, 1, &a, 7, 30); },
    };
    for (const auto& edit : edits) {
        // The distance from the start of the array is the number of the edit.
        SCOPED_TRACE(&edit - edits);
        x->endtime = -1000;
        const std::string before = look();
        edit(object_atom(cord()));
        const std::string after = look();
        ASSERT_NE(before, after);
        // Takes the cord away along with its inlet, so the undo and redo of its edit below find no
        // cord to change.
        remove(inside("s"), "i");
        // The outer window goes back or forth while the cord is missing. When the inlet returns,
        // the cord must have the looks that belong to that side of the edit, and the inner redo
        // then takes it away for the next turn.
        for (const bool undo : {true, false, true, false}) {
            undo ? jpatchercontroller_undo(x) : jpatchercontroller_redo(x);
            ASSERT_FALSE(cord());
            jpatchercontroller_undo(inside("s"));
            EXPECT_EQ(look(), undo ? before : after);
            jpatchercontroller_redo(inside("s"));
        }
        // The last turn was a redo, so the cord comes back with this edit and is there for the
        // next one.
        jpatchercontroller_undo(inside("s"));
    }
}

// They were bent outside, and went or moved there, while their port did inside.
TEST_F(CordsOutside, KeepTheirCorners) {
    connect(box("a"), 0, box("s"), 0);
    const auto cord = [this] { return line("a", 0, "s", 0); };
    const std::string straight = json(cord());
    const atom inlet = symbol_atom("i"), a = symbol_atom("a");
    const auto move = [](jpatchercontroller* in, const atom& which, const _rect& rect) {
        in->endtime = -1000;
        jpatchercontroller_setboxrect(in, SETBOXRECT_RECORD, &which, "patching_rect"_sym, &rect);
    };
    const auto go = [this](const char* way) { // u, r: undo and redo; U, R: those inside
        // Capital letters come before 'a' in the character set, which picks the window; the letter
        // itself picks undo or redo.
        for (; *way; ++way)
            (*way == 'u' || *way == 'U' ? jpatchercontroller_undo : jpatchercontroller_redo)(
                *way < 'a' ? (void*)inside("s") : x);
    };
    x->endtime = -1000;
    send("alignlines", {object_atom(cord())});
    const std::string bent = json(cord());
    ASSERT_NE(bent, straight);
    // It is the single inlet, so moving it changes its place inside s but not its number, and the
    // cord stays.
    move(inside("s"), inlet, {60, 10, 20, 20});
    remove(x, "a");
    // Outside: a and the cord return, the bend is undone, both are redone, both undone. In
    // between, the inlet moves back and forth inside. The cord must end up straight despite that.
    go("uUurrRuu");
    EXPECT_EQ(json(cord()), straight);
    go("U");
    EXPECT_EQ(json(cord()), straight);
    // Bends the cord again, and then it goes with its inlet while a is moved from x 10 to 70.
    go("r");
    remove(inside("s"), "i");
    move(x, a, {70, 0, 50, 20});
    go("U");
    // The corners have to fit the place a has now, though the cord was missing during the move.
    // When a goes back, they must be exactly as before.
    EXPECT_NE(json(cord()), bent);
    go("u");
    EXPECT_EQ(json(cord()), bent);
}

// A file reads a corner that is nearly below the port as one that is.
TEST_F(CordsOutside, KeepTheirCornersWhileTheirBoxShowsItsFileAnew) {
    _jbox* const shown_box = (_jbox*)new_box(
        p, R"({"id": "t", "name": "other.zubpat", "patching_rect": [10, 300, 60, 60]})",
        "bpatcher");
    const atom bent = object_atom(
        new_cord(p, R"({"source": ["t", 0], "destination": ["b", 0], "midpoints": [10, 50]})"));
    // Shifts a corner sideways by 4, so it lies close to the line of the port but not on it.
    // Reading the cord back from a description would round that off.
    jpatchercontroller_movelines(x, 1, 1, &bent, 4, 0);
    const std::string before = json(line("t", 0, "b", 0));
    const atom t = object_atom(shown_box), on = long_atom(1), word = symbol_atom("word");
    x->endtime = -1000;
    // Switching embed makes the patcher of the box anew, and so does the undo; the cord must keep
    // its corner through both.
    jpatchercontroller_setattr(x, 1, &t, "embed"_sym, -1, 1, &on);
    jpatchercontroller_undo(x);
    EXPECT_EQ(json(line("t", 0, "b", 0)), before);
    // Set without a step, so here the cord must last through the reload itself, with no undo to
    // restore it.
    object_attr_setvalueof(shown_box, "args"_sym, 1, (atom*)&word);
    EXPECT_EQ(json(line("t", 0, "b", 0)), before);
}

// The inlet comes back while another box is at the cord's beginning.
TEST_F(CordsOutside, WaitForABoxThatWasReplaced) {
    // The replacement has one outlet. Outlet 0 of r has a counterpart there, outlet 1 has none,
    // and a is a box whose outlet comes from no subpatcher.
    for (const auto& [from, outlet] : {std::pair("r", 0L), {"r", 1}, {"a", 0}}) {
        SCOPED_TRACE(from + std::to_string(outlet));
        connect(box(from), outlet, box("s"), 0);
        const std::string before = cords();
        remove(inside("s"), "i");
        replace(x, from, R"("bpatcher", "name": "other.zubpat")");
        ASSERT_EQ(jbox_numoutlets(box(from)), 1);
        // The inlet is back, but the box at the cord's beginning is another one. The undo outside
        // then restores the right box and with it the cord.
        jpatchercontroller_undo(inside("s"));
        jpatchercontroller_undo(x);
        EXPECT_EQ(cords(), before);
        // The cord was drawn without a step, so no undo removes it before the next round.
        object_free(line(from, outlet, "s", 0));
    }
}

// Their port was gone when both ends were cut and pasted: that step didn't draw them.
TEST_F(CordsOutside, StayWhileTheirBoxesAreCutAndPastedAgainAndAgain) {
    connect(box("a"), 0, box("s"), 0);
    remove(inside("s"), "i");
    x->endtime = -1000;
    // Cutting and pasting count as one step, so a single undo swaps the pasted boxes for the first
    // ones.
    jpatchercontroller_begintransaction(x, "cut and paste");
    send("cut", {symbol_atom("a"), symbol_atom("s")});
    jpatchercontroller_paste(x);
    jpatchercontroller_endtransaction(x);
    for (int i = 0; i < 3; ++i) {
        // The cord comes to the pasted boxes with the inlet, and must pass to the first ones when
        // the step is undone. That step may not count it among the cords it made.
        jpatchercontroller_undo(inside("s"));
        EXPECT_EQ(cords(), "a:0-s:0") << i;
        jpatchercontroller_undo(x);
        EXPECT_EQ(cords(), "a:0-s:0") << i;
        jpatchercontroller_redo(inside("s"));
        EXPECT_EQ(cords(), "") << i;
        jpatchercontroller_redo(x);
    }
}

TEST_F(CordsOutside, StayInAStepThatIsUndoneWithoutTheirPort) {
    // Going back and forth leaves the removal of o ready to be redone. It was made before the
    // cord, so the cord can later lose its port without a new edit.
    remove(inside("s"), "o");
    jpatchercontroller_undo(inside("s"));
    jpatchercontroller_redo(inside("s"));
    jpatchercontroller_undo(inside("s"));
    x->endtime = -1000;
    jpatchercontroller_connectobjects(x, box("s"), 0, box("b"), 0, nullptr);
    replace(x, "b", R"("textbox")");
    ASSERT_EQ(cords(), "s:0-b:0");
    jpatchercontroller_redo(inside("s"));
    // Undoes the replacement and then the connecting while the cord is missing. The outlet that
    // returns must not bring a cord whose making has been undone.
    for (int i = 0; i < 2; ++i)
        jpatchercontroller_undo(x);
    jpatchercontroller_undo(inside("s"));
    EXPECT_EQ(cords(), "");
    // The first redo draws the cord, the second replaces b and must keep it.
    for (int i = 0; i < 2; ++i) {
        jpatchercontroller_redo(x);
        EXPECT_EQ(cords(), "s:0-b:0");
    }
}

TEST_F(CordsOutside, StayInAStepThatIsRedoneWithoutTheirPort) {
    connect(box("s"), 0, box("b"), 0);
    remove(inside("s"), "o");
    // Leaves the removal of o ready for redo, to be used once the outer steps are undone.
    jpatchercontroller_undo(inside("s"));
    replace(x, "b", R"("textbox")");
    x->endtime = -1000;
    send("removelines", {object_atom(line("s", 0, "b", 0))});
    for (int i = 0; i < 2; ++i)
        jpatchercontroller_undo(x);
    jpatchercontroller_redo(inside("s"));
    // Redoes the replacement and the removal of the cord while the cord is missing anyway. The
    // removal must still count when the outlet returns.
    for (int i = 0; i < 2; ++i)
        jpatchercontroller_redo(x);
    jpatchercontroller_undo(inside("s"));
    EXPECT_EQ(cords(), "");
    // The first undo restores the cord, the second brings back the first b with the cord still
    // attached.
    for (int i = 0; i < 2; ++i) {
        jpatchercontroller_undo(x);
        EXPECT_EQ(cords(), "s:0-b:0");
    }
}

// The step drew them before it replaced their box by one whose ports boxes inside make.
TEST_F(CordsOutside, GoWithTheStepThatDrewThem) {
    x->endtime = -1000;
    // The transaction inside replace lies within this one, so drawing the cord and replacing its
    // box are undone together.
    jpatchercontroller_begintransaction(x, "several");
    jpatchercontroller_connectobjects(x, box("a"), 0, box("b"), 0, nullptr);
    replace(x, "a", R"("bpatcher", "name": "other.zubpat")");
    jpatchercontroller_endtransaction(x);
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(cords(), "a:0-b:0");
        // The port of the replacement must not keep the cord waiting: it was drawn in this very
        // step, so undo removes it for good until redo.
        jpatchercontroller_undo(x);
        EXPECT_EQ(cords(), "");
        jpatchercontroller_redo(x);
    }
}

// What takes the place of a port, or of its patcher, may have a port of the same id.
TEST_F(CordsOutside, DontComeToOtherPorts) {
    connect(box("s"), 0, box("b"), 0);
    replace(inside("s"), "o", R"("textbox")");
    // The id o is in use again, but by a new outlet. The cord belonged to the first one and must
    // not come.
    replace(inside("s"), "o", R"("outlet")");
    ASSERT_EQ(cords(), "");
    // Two undos inside reach the first outlet and its cord, two redos the other one and none.
    for (int turns = 2; turns--;) {
        for (int i = 0; i < 2; ++i)
            jpatchercontroller_undo(inside("s"));
        EXPECT_EQ(cords(), "s:0-b:0");
        for (int i = 0; i < 2; ++i)
            jpatchercontroller_redo(inside("s"));
        EXPECT_EQ(cords(), "");
    }
    const auto go = [this](auto way) { // inside, as all of it
        for (int i = 0; i < 2; ++i)
            way(inside("s"));
    };
    // Now the far end goes as well. With the first outlet back, the cord waits for b; with the
    // later outlet in place, b returning must not draw it.
    remove(x, "b");
    go(jpatchercontroller_undo);
    jpatchercontroller_undo(x);
    EXPECT_EQ(cords(), "s:0-b:0");
    jpatchercontroller_redo(x);
    go(jpatchercontroller_redo);
    jpatchercontroller_undo(x);
    EXPECT_EQ(cords(), "");
    go(jpatchercontroller_undo);
    EXPECT_EQ(cords(), "s:0-b:0");
    go(jpatchercontroller_redo);
    connect(box("r"), 0, box("b"), 0);
    remove(inside("r"), "o");
    // Moves the removal of o through undo and redo, so the cord is known from a redone step as
    // well when r is replaced.
    jpatchercontroller_undo(inside("r"));
    jpatchercontroller_redo(inside("r"));
    // Here the whole subpatcher is replaced by one that has an outlet o. Undoing and redoing that
    // outside must not give the waiting cord to it.
    replace(x, "r", R"("newobj", "text": "p", "patcher": {"boxes": [
        {"box": {"zubclass": "outlet", "id": "o"}}]})");
    for (int turns = 2; turns--;) {
        EXPECT_EQ(cords(), "");
        jpatchercontroller_undo(x);
        jpatchercontroller_redo(x);
    }
    EXPECT_EQ(cords(), "");
    jpatchercontroller_undo(x);
    // The first r has returned with its own history, so its undo still restores the outlet and the
    // cord.
    jpatchercontroller_undo(inside("r"));
    EXPECT_EQ(cords(), "r:0-b:0");
}

// The cord came back while its inlet was gone. What takes the place of the box has one of that id.
TEST_F(CordsOutside, DontComeToTheFileThatTakesThePlaceOfASubpatcher) {
    connect(box("a"), 0, box("s"), 0);
    remove(x, "a");
    remove(inside("s"), "i");
    // Box a is back, so the cord lacks nothing but inlet i when s is replaced by a patcher that
    // has one of that id.
    jpatchercontroller_undo(x);
    replace(x, "s", R"("bpatcher", "name": "other.zubpat")");
    ASSERT_EQ(jbox_numinlets(box("s")), 1);
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(cords(), "");
        jpatchercontroller_undo(x);
        jpatchercontroller_redo(x);
    }
    EXPECT_EQ(cords(), "");
    jpatchercontroller_undo(x);
    jpatchercontroller_undo(inside("s"));
    EXPECT_EQ(cords(), "a:0-s:0");
}

// The cord came back for a moment while another object was typed over the subpatcher.
TEST_F(CordsOutside, DontComeToTheObjectThatIsTypedOverASubpatcherWithoutTheirPort) {
    connect(box("a"), 0, box("s"), 0);
    remove(inside("s"), "i");
    x->endtime = -1000;
    jpatchercontroller_beginentertext(x, box("s"));
    // The new object has an inlet 0 too, but the cord lost its port before the typing and must not
    // move there.
    jpatchercontroller_entertext(x, box("s"), 0, "int 5");
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(cords(), "");
        jpatchercontroller_undo(x);
        jpatchercontroller_undo(inside("s"));
        EXPECT_EQ(cords(), "a:0-s:0");
        // The same step is redone with the cord present this time, and the cord goes over to the
        // typed object. After the inlet is gone again, the redo at the end of the turn must leave
        // it out.
        jpatchercontroller_redo(x);
        EXPECT_EQ(cords(), "a:0-s:0");
        jpatchercontroller_undo(x);
        jpatchercontroller_redo(inside("s"));
        jpatchercontroller_redo(x);
    }
    EXPECT_EQ(cords(), "");
}

// An embedded patcher has lost an outlet that its file still has.
TEST_F(CordsOutside, DontComeToThePatcherThatTakesThePlaceOfAnEmbeddedOne) {
    // Setting embed or name makes a new patcher in the box, so its controller is looked up for
    // each use.
    const auto inner = [this] {
        return jpatcher_get_controller(jpatcher_subpatcherfrombox_withindex(box("t"), 0));
    };
    const atom t = symbol_atom("t"), b = symbol_atom("b");
    const struct {
        const char* name;
        atom value;
        bool redrawn; // while its port was gone
    } cases[] = {{"embed", long_atom(0), false},
                 {"name", symbol_atom("other.zubpat"), false},
                 {"name", symbol_atom("other.zubpat"), true}};
    for (const auto& [name, value, redrawn] : cases) {
        SCOPED_TRACE(std::string(name) + (redrawn ? " redrawn" : ""));
        new_box(p, R"({"id": "t", "name": "other.zubpat", "embed": 1})", "bpatcher");
        x->endtime = -1000;
        jpatchercontroller_connectobjects(x, box("t"), 0, box("b"), 0, nullptr);
        // The port goes in the embedded copy; the patcher in the folder keeps its o.
        remove((jpatchercontroller*)inner(), "o");
        jpatchercontroller_undo(inner());
        jpatchercontroller_redo(inner());
        if (redrawn) {
            // Repeats the making of the cord while the port is missing, so in this case the redone
            // step leaves a cord that waits.
            jpatchercontroller_undo(x);
            jpatchercontroller_redo(x);
        }
        x->endtime = -1000;
        // Either change reads the patcher from the folder, which has an outlet o. It isn't the one
        // the cord is waiting for.
        jpatchercontroller_setattr(x, 1, &t, gensym(name), -1, 1, &value);
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(cords(), "");
            jpatchercontroller_undo(x);
            jpatchercontroller_redo(x);
        }
        EXPECT_EQ(cords(), "");
        // Packing both ends together must not turn the waiting cord into a real one in the new
        // patcher either.
        send("encapsulate", {t, b});
        for (int i = 0; i < 2; ++i) {
            jpatchercontroller_undo(x);
            EXPECT_EQ(cords(), "");
            jpatchercontroller_redo(x);
            // The packed box is the last of the list, and its patcher is made by each redo, so it
            // is fetched anew.
            void* const packed = jbox_get_object(jpatcher_boxlist(p)->tail->thing);
            ASSERT_NE(jpatcher_getboxfromid(packed, "t"_sym), nullptr);
            EXPECT_EQ(jpatcher_linelist((_jpatcher*)packed)->count, 0);
        }
        // Undoes the packing and then the attribute, which brings back the embedded patcher with
        // its history. Its undo restores the outlet and the cord at last.
        jpatchercontroller_undo(x);
        jpatchercontroller_undo(x);
        jpatchercontroller_undo(inner());
        EXPECT_EQ(cords(), "t:0-b:0");
        // The next case makes a box with the same id.
        object_free(box("t"));
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
