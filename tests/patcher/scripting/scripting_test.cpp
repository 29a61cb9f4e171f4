/*
 * Sends "script" messages to a patcher and checks the boxes, cords and posted text that come of
 * them. The fixture makes a patcher with one sending object; script() passes a line of text to it,
 * and look(), text() and cords() turn the outcome into strings to compare. heard() and posted()
 * hand over what has gathered since they were last called, so a bare call drops what a test
 * doesn't care about. Some tests leave the sender out and pass atoms straight to the patcher,
 * where the exact number of atoms matters or the messages are random.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/check.h"
#include "patcher/patcher.h"
#include "patcher/scripting/scripting.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/textbox.h"
#include "tests/support/atoms.h"
#include "tests/support/objects.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/format.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdlib>
#include <iostream>
#include <iterator>
#include <random>
#include <utility>
#include <vector>

// A patcher with an object "thispatcher", which gets the messages.
class Scripting : public CordTest {
protected:
    void SetUp() override {
        CordTest::SetUp();
        start_objects();
        p = new_patcher();
        sender = jbox_get_object(newobject_fromboxtext(p, "thispatcher"));
        // Drops what making the objects put out, so that each test starts with nothing heard or
        // posted.
        heard();
        posted();
    }

    // "a", 50 wide and 20 high.
    _jbox* make(const char* name, double x, double y) {
        // The name is given as the varname too, since named() and the scripts find a box by that.
        return new_textbox(p, name, x, y, ("\"varname\": \"" + std::string(name) + "\", ").c_str());
    }
    void script(const std::string& text) { send_text(sender, 0, "script " + text); }
    _jbox* named(const char* name) const { return jpatcher_getnamedbox(p, gensym(name)); }

    // Sorted: replacing a box makes its cords anew.
    std::string cords() const {
        // The extra ", " ends the last cord like the others, so the loop needs no special case: in
        // "a:0-b:1, " the cord ends at 7 and the next one would start at 9.
        const std::string all = cords_of(p) + ", ";
        std::vector<std::string> each;
        for (size_t i = 0, end; (end = all.find(", ", i)) != all.npos; i = end + 2)
            each.push_back(all.substr(i, end - i));
        std::sort(each.begin(), each.end());
        std::string text;
        for (const std::string& cord : each)
            text += cord + " ";
        return text;
    }

    // "10,20 50,20", and what is set.
    std::string look(const char* name) const {
        // A missing box gives "none" and no failure, so tests can use the same call to check that
        // a box is gone.
        const _jbox* const box = named(name);
        if (!box)
            return "none";
        char text[100];
        const _rect& r = box->patching_rect;
        snprintf(text, sizeof(text), "%g,%g %g,%g", r.x, r.y, r.width, r.height);
        return text + std::string(box->hidden ? " hidden" : "") +
               (box->ignoreclick ? " ignoreclick" : "") + (box->background ? " background" : "");
    }
    std::string text(const char* name) const {
        _jbox* const box = named(name);
        // This is the value as it is saved, with its quotes and escapes, which is why the expected
        // texts are raw strings.
        return box ? saved_box(box, "text") : "none";
    }

    _jpatcher* p = nullptr;
    void* sender = nullptr;
};

TEST_F(Scripting, ChangesBoxesByName) {
    // Makes the box "a" and keeps the part of look() from the first space on, such as " 50,20".
    // The table below can then give positions and flags only.
    const std::string size = [this] {
        make("a", 10, 20);
        const std::string before = look("a");
        return before.substr(before.find(' '));
    }();
    make("b", 100, 200);
    jbox_set_patching_size(named("b"), std::data({_size{40, 30}}));
    // All rows work on the same box, so each starts where the one before left it: offset takes
    // 30,40 to 25,50. offsetfrom with 0 counts from the top left corner of "b", 100+7 and 200-8;
    // with 1 it counts from the bottom right corner, 100+40+7 and 200+30-8.
    const struct {
        const char *message, *expected; // the box "a" afterwards
    } cases[] = {
        {"move a 30 40", "30,40"},
        {"move a 1. 2.", "30,40"}, // a float is no integer
        {"move a 1", "30,40"},
        {"move nobody 1 2", "30,40"},
        {"offset a -5 10", "25,50"},
        {"offsetfrom a b 0 7 -8", "107,192"},
        {"offsetfrom a b 1 7 -8", "147,222"},
        {"offsetfrom a nobody 0 7 -8", "147,222"},
        {"hide a", "147,222 hidden"},
        {"show a", "147,222"},
        {"ignoreclick a", "147,222 ignoreclick"},
        {"respondtoclick a", "147,222"},
        {"background a 2", "147,222 background"},
        {"background a 0", "147,222"},
        {"sendbox a hidden 1", "147,222 hidden"},
        {"hidden show a", "147,222"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.message);
        script(c.message);
        std::string expected = c.expected;
        // The size goes in before the flags: "147,222 hidden" becomes "147,222 50,20 hidden".
        // Without a flag find() gives npos, which min() cuts down to the length, so the size goes
        // at the end.
        expected.insert(std::min(expected.find(' '), expected.size()), size);
        EXPECT_EQ(look("a"), expected);
    }
    script("size a 80 33");
    EXPECT_EQ(look("a"), "147,222 80,33");
    script("bringtofront a");
    // The last box in the list is the one in front, and the first is the one at the back.
    EXPECT_EQ(p->boxes->tail->thing, named("a"));
    script("sendtoback a");
    EXPECT_EQ(p->boxes->head->thing, named("a"));
    script("delete a");
    EXPECT_EQ(look("a"), "none");
    // Messages that are empty, unknown or cut short are passed over in silence. The check below
    // covers the whole test, as nothing has called posted() since SetUp.
    for (const char* nothing : {"", "5", "hidden", "hidden 5", "unknown a", "move"})
        script(nothing);
    EXPECT_EQ(posted(), "");
}

TEST_F(Scripting, MakesAndNamesBoxes) {
    script("newdefault count 10 20 counter 1 \"two words\"");
    EXPECT_EQ(text("count"), R"("counter 1 \"two words\"")");
    EXPECT_EQ(look("count").substr(0, 6), "10,20 ");
    script("newdefault add 1.5 2.5 + 7");
    EXPECT_EQ(look("add").substr(0, 8), "1.5,2.5 ");
    script("newdefault add2 1 2.5 + 7"); // neither both nor none
    EXPECT_EQ(look("add2"), "none");
    // Without a position the box is made all the same, and "hidden" in front applies to the box
    // that the rest of the message makes.
    script("hidden newdefault secret int");
    EXPECT_NE(look("secret").find("hidden"), std::string::npos);
    posted();

    // The message of old files: x, y, width, font and text.
    const _jbox* const older = named("add");
    script("new add newex 30 40 60 196617 + 8");
    EXPECT_EQ(text("add"), R"("+ 8")");
    EXPECT_EQ(look("add").substr(0, 6), "30,40 ");
    // Two boxes can't share a name: the new one takes it, and the older one stays without. The
    // pointer was fetched before, since a lookup by name now finds the new box.
    EXPECT_EQ(older->varname, ps_);
    script("hidden new hid newex 30 40 60 196617 + 9");
    EXPECT_NE(look("hid").find("hidden"), std::string::npos);
    EXPECT_EQ(p->hidenewboxes, 0);
    EXPECT_EQ(posted(), "");
    script("new nothing clean");
    EXPECT_EQ(posted(), "instantiating object via scripting: name=nothing");

    const long count = linklist_getsize(p->boxes);
    script("newobject int 5");
    EXPECT_EQ(linklist_getsize(p->boxes), count + 1);
    // This makes nothing: it finds a box that is there by its class and arguments, and names it.
    // The arguments must match in type as well, so 100 below doesn't find the box made with 100.
    script("class five int 5");
    EXPECT_EQ(text("five"), R"("int 5")");
    script("newobject + 100.");
    script("class hundred + 100"); // not the same atom
    EXPECT_EQ(look("hundred"), "none");
    script("class hundred + 100.");
    EXPECT_EQ(text("hundred"), R"("+ 100.")");
    // Counts the boxes of class "+" back from the newest: "+ 100." is 1, "+ 9" is 2 and "+ 8" is
    // 3. That box was called "add" and is renamed, so the old name finds nothing. Counting starts
    // at 1, so 0 below finds no box.
    script("nth third + 3"); // from the bottom: those made last
    EXPECT_EQ(text("third"), R"("+ 8")");
    EXPECT_EQ(look("add"), "none");
    script("nth none + 0");
    EXPECT_EQ(look("none"), "none");
}

TEST_F(Scripting, JoinsBoxes) {
    make("a", 10, 10);
    make("b", 10, 100);
    script("connect a 0 b 1");
    EXPECT_EQ(cords_of(p), "a:0-b:1");
    script("connect a 0 b 1"); // is there
    EXPECT_EQ(posted(), "");
    // An outlet too high, one below zero, a box that doesn't exist, and a box joined to itself.
    for (const char* wrong : {"a 5 b 0", "a -1 b 0", "a 0 nobody 0", "a 0 a 0"}) {
        script("connect " + std::string(wrong));
        std::string ends = wrong;
        // Searching from 3 skips the space after the one-letter name and finds the one after the
        // outlet, whether that has one character or two: "a -1 b 0" becomes "a -1 -> b 0".
        ends.replace(ends.find(' ', 3), 1, " -> ");
        EXPECT_EQ(posted(), "script connect: can't make connection (" + ends + ")");
    }
    // A float is not taken as an outlet. Nothing is posted, but no cord is made either: a:0-b:0 is
    // missing from the list below.
    script("connect a 0. b 0");
    EXPECT_EQ(posted(), "");
    script("hidden connect a 1 b 0");
    EXPECT_EQ(p->newestline->hidden, 1);
    script("connectcolor a 1 b 1 3");
    EXPECT_EQ(p->newestline->customcolor, 1);
    EXPECT_EQ(cords_of(p), "a:0-b:1, a:1-b:0, a:1-b:1");

    // The first four atoms say which cord is meant, here with the boxes themselves in place of
    // names, and the rest is the message for it. With a count of 4 there is no message, so the
    // call gives -1 and the cord stays hidden; with 6 it gets "hidden 0".
    atom ends[] = {typed_atom(ATYPE_OBJ, (long)named("a")),
                   long_atom(1),
                   typed_atom(ATYPE_OBJ, (long)named("b")),
                   long_atom(0),
                   symbol_atom("hidden"),
                   long_atom(0)};
    _jpatchline* const line = jpatcher_getpatchline(p, named("a"), 1, named("b"), 0);
    EXPECT_EQ(jpatcher_sendpatchline(p, nullptr, 4, ends), -1);
    EXPECT_EQ(line->hidden, 1);
    EXPECT_EQ(jpatcher_sendpatchline(p, nullptr, 6, ends), 0);
    EXPECT_EQ(line->hidden, 0);
    // This lookup takes the objects inside the boxes, not the boxes, and has the outlet and inlet
    // at the end.
    EXPECT_EQ(
        jpatcher_linefromobjects(p, jbox_get_object(named("a")), jbox_get_object(named("b")), 1, 0),
        line);

    script("disconnect a 1 b 0");
    EXPECT_EQ(cords_of(p), "a:0-b:1, a:1-b:1");
    EXPECT_EQ(posted(), "");
    script("disconnect a 1 b 0");
    EXPECT_EQ(posted(), "script disconnect: connection not found");
}

// As when people pull them: it may want to send at once what it has.
TEST_F(Scripting, TellsTheSenderOfItsCords) {
    make("a", 10, 10);
    make("b", 10, 100);
    // Static, because the method added below is a lambda without captures, cast to a plain
    // function pointer. It therefore outlives the test and has to be cleared first.
    static std::vector<void*> told;
    told.clear();
    object_addmethod(
        named("a"), (method) + [](void*, void* from) { told.push_back(from); }, "userconnect",
        ATYPE_CANT, 0);
    // The sender is told only when a cord is really made or removed: joining what is joined,
    // taking away what is gone, or naming an outlet that isn't there tells nobody.
    const struct {
        const char* line;
        long outlet; // -1: nobody is told
    } cases[] = {
        {"connect a 1 b 0", 1},         {"connect a 1 b 0", -1},
        {"hidden connect a 0 b 0", 0},  {"connectcolor a 1 b 1 3", 1},
        {"connectcolor a 7 b 1 3", -1}, {"disconnect a 1 b 0", 1},
        {"disconnect a 1 b 0", -1},     {"disconnect a 0 b 0", 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.line);
        script(c.line);
        std::vector<void*> expected;
        if (c.outlet >= 0) // by the cord, and by the script
            expected.assign(2, jbox_getoutlet(named("a"), c.outlet));
        // Empties the list while comparing, so that each row sees only its own calls.
        EXPECT_EQ(std::exchange(told, {}), expected);
    }
    posted();
}

TEST_F(Scripting, SendsToTheObjectInABox) {
    script("newdefault store pack 1 2");
    receiver* const out = receiver_new("out");
    outlet_add(jbox_getoutlet(named("store"), 0), out);
    // The rows depend on each other, as pack keeps its values: 5 fills the first place and leaves
    // the 2, 6.9 is cut to 6 because the place holds an integer, and bang sends the same list
    // again. A name without a message sends nothing.
    const struct {
        const char *message, *expected;
    } cases[] = {
        {"send store 5", "out: list 5 2"},
        {"send store 6.9", "out: list 6 2"},
        {"send store bang", "out: list 6 2"},
        {"send store 7 8", "out: list 7 8"},
        {"send store", ""},
        {"send nobody 5", ""},
        {"send parent::store 5", ""}, // no paths
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.message);
        script(c.message);
        EXPECT_EQ(heard(), c.expected);
    }
    // Taken off the outlet before it is freed, or the outlet would be left pointing at freed
    // memory.
    outlet_rm(jbox_getoutlet(named("store"), 0), out);
    freeobject((object*)out);
    EXPECT_EQ(posted(), "");
}

TEST_F(Scripting, ReplacesBoxesWhereTheyAre) {
    make("a", 10, 10);
    script("newdefault x 50 60 + 1");
    make("b", 10, 100);
    script("connect a 0 x 0");
    script("connect x 0 b 0");
    // Taken before anything is replaced: the order of the boxes, the cords and the id have to come
    // through each replacement unchanged.
    const std::string order = boxes_of(p), before = cords();
    const symbol* const id = named("x")->id;
    script("replace x newex 0 0 90 196617 - 2");
    ASSERT_TRUE(named("x"));
    EXPECT_EQ(text("x"), R"("- 2")");
    // The 0 0 in the message is not used: the new box stands where the old one stood.
    EXPECT_EQ(look("x").substr(0, 6), "50,60 ");
    EXPECT_EQ(named("x")->id, id);
    EXPECT_EQ(boxes_of(p), order);
    EXPECT_EQ(cords(), before);

    // A box of another class, which leaves the cords what ports it has.
    script("replace x user testbox 0 0 90 30");
    ASSERT_TRUE(named("x"));
    // Asks for the class of the box itself, not of an object inside it.
    EXPECT_EQ(object_classname(named("x")), "testbox"_sym);
    EXPECT_EQ(look("x").substr(0, 6), "50,60 ");
    EXPECT_EQ(boxes_of(p), order);
    EXPECT_EQ(cords(), before);

    script("newdefault model 300 300 * 4");
    // The first name is the model and the others are the boxes to replace. A name that doesn't
    // exist and the model itself are among them, and neither may disturb the rest: "b" changes its
    // text but keeps its place, and the model stays where it was.
    script("pastereplace model x b nobody model");
    EXPECT_EQ(text("x"), R"("* 4")");
    EXPECT_EQ(text("b"), R"("* 4")");
    EXPECT_EQ(look("b").substr(0, 7), "10,100 ");
    EXPECT_EQ(look("model").substr(0, 8), "300,300 ");
    EXPECT_EQ(cords(), before);

    const long count = linklist_getsize(p->boxes);
    script("duplicate x b nobody");
    // One copy each of "x" and "b"; the unknown name adds none.
    EXPECT_EQ(linklist_getsize(p->boxes), count + 2);
    EXPECT_EQ(jpatcher_getdirty(p), 0); // nothing was recorded
    EXPECT_EQ(posted(), "");
}

// Boxes at one place hear an outlet in the order in which they were connected.
TEST_F(Scripting, KeepsTheOrderOfSendingToWhatItReplaces) {
    make("a", 10, 10);
    for (const std::string name : {"b", "c"}) {
        script("newdefault " + name + " 50 60 + 1");
        script("connect a 0 " + name + " 0");
    }
    const auto order = [this] {
        return jbox_getsendorder(named("a"), (outlet*)jbox_getoutlet(named("a"), 0));
    };
    const sendorder before = order();
    ASSERT_EQ(before.size(), 2u);
    // "b" was connected first. If its new cord were simply added as the newest, "b" would fall
    // behind "c", and the patcher would send in another order after a replacement.
    for (const std::string name : {"b", "c"}) {
        script("replace " + name + " newex 0 0 90 196617 - 2");
        EXPECT_EQ(order(), before) << name;
    }
}

// What stands behind the last atom in memory isn't part of the message.
TEST_F(Scripting, LooksAtNoMoreThanItGets) {
    make("a", 10, 10);
    make("b", 10, 100);
    script("connect a 1 b 1");
    // The whole patcher as saved text, so that a change to any saved part of it shows, whichever
    // command made it.
    const std::string before = saved(p);
    for (const char* const line : {"send a",
                                   "sendbox a",
                                   "new c toggle",
                                   "newobject int",
                                   "newdefault c 50 60 int",
                                   "newdefault c 5. 6. int",
                                   "class c textbox",
                                   "nth c textbox 1",
                                   "connect a 0 b 0",
                                   "connectcolor a 0 b 0 3",
                                   "disconnect a 1 b 1",
                                   "delete a",
                                   "move a 30 40",
                                   "offset a 30 40",
                                   "hide a",
                                   "ignoreclick a",
                                   "bringtofront b",
                                   "background a 1",
                                   "size a 33 44",
                                   "offsetfrom a b 0 7 8",
                                   "replace a toggle",
                                   "pastereplace a b",
                                   "duplicate a"}) {
        // Starting with 0 and null makes atom_setparse allocate the array, which is why it is
        // freed below.
        long count = 0;
        atom* atoms = nullptr;
        atom_setparse(&count, &atoms, line);
        // The count is one short, but the last atom is still there in memory. "move a 30 40" has
        // four atoms and is passed as three, so it must do nothing; code that reads past the count
        // would find the 40 and move the box. The word "script" is not part of the atoms here.
        jpatcher_script(p, nullptr, count - 1, atoms);
        sysmem_freeptr(atoms);
        EXPECT_EQ(saved(p), before) << line;
    }
    EXPECT_EQ(posted(), "");
}

// An old file may have hidden what follows.
TEST_F(Scripting, HidesNoMoreThanItWasTold) {
    // "hidden" must put back the value it found, not simply 0: starting from 1, the box made by
    // the plain message afterwards has to be hidden too.
    for (const long before : {0L, 1L}) {
        p->hidenewboxes = before;
        script("hidden newobject int 5");
        EXPECT_EQ(p->hidenewboxes, before);
        EXPECT_EQ(p->lastnewbox->hidden, 1);
        script("newobject int 5");
        EXPECT_EQ(p->lastnewbox->hidden, before);
    }
}

// The box that sends may be the one that goes, and take the patcher with it.
TEST_F(Scripting, EndsItsOwnObject) {
    // Names the box of the sending object, so that the next message deletes the object that is
    // still handling it. The sender must not be used after that, so this test can send no further
    // script. It was the only box, which leaves the patcher empty.
    jpatcher_forceboxname(p, jpatcher_getjboxfromobj(p, sender), gensym("self"));
    script("delete self");
    EXPECT_EQ(look("self"), "none");
    EXPECT_EQ(boxes_of(p), "");
}

// Whatever somebody sends, in whatever order, the patcher stays in order.
//
//     SCRIPT_SEED=5 SCRIPT_COUNT=100000 build/zub_model_tests --gtest_filter='Scripting.Stands*'
TEST_F(Scripting, StandsAnyMessages) {
    const auto setting = [](const char* name, unsigned long otherwise) {
        const char* const value = getenv(name);
        return value ? strtoul(value, nullptr, 10) : otherwise;
    };
    const unsigned long seed = setting("SCRIPT_SEED", std::random_device()());
    // Printed so that a failed run can be repeated with the same messages.
    std::cout << "SCRIPT_SEED=" << seed << "\n";
    std::mt19937 random((uint32_t)seed);
    // Some entries appear more than once to be picked more often: connect and newdefault three
    // times, and the names a, b and c twice below. That keeps enough boxes and cords around for
    // the other commands to work on.
    const char* const commands[] = {
        "new",        "newobject", "newdefault", "class",        "nth",        "connect",
        "connect",    "connect",   "disconnect", "connectcolor", "delete",     "send",
        "sendbox",    "move",      "offset",     "hide",         "show",       "ignoreclick",
        "background", "size",      "offsetfrom", "replace",      "duplicate",  "pastereplace",
        "newdefault", "hidden",    "sendtoback", "bringtofront", "newdefault", "respondtoclick"};
    const char* const words[] = {"a",     "b",      "c",   "a",     "b",       "c",      "d",
                                 "newex", "newobj", "int", "+",     "testbox", "user",   "inlet",
                                 "p",     "outlet", "t",   "dirty", "pop",     "fasten", "patcher"};
    const auto any = [&](const auto& list) { return list[random() % std::size(list)]; };
    show(p);
    for (unsigned long left = setting("SCRIPT_COUNT", 3000); left; --left) {
        std::vector<atom> atoms{symbol_atom(any(commands))};
        // Up to seven more atoms: one in five is a float from 0 to 149.5 in steps of a half, and
        // the others are integers from 0 to 3 or words in equal parts. The small integers often
        // hit ports that exist.
        for (size_t more = random() % 8; more; --more)
            atoms.push_back(random() % 5 == 0   ? float_atom((double)(random() % 300) / 2)
                            : random() % 2 == 0 ? long_atom((long)(random() % 4))
                                                : symbol_atom(any(words)));
        const std::string message = describe(atoms);
        object_method_typed(p, "script"_sym, (long)atoms.size(), atoms.data(), nullptr);
        pass_time(0);
        // Checked after every message and stopped at the first failure, so the message shown is
        // the one after which the patcher was out of order.
        ASSERT_EQ(patcher_check(p), "") << message;
        // Keeps the patcher at 60 boxes or fewer, so that long runs don't get slower and slower.
        // What these deletions do is covered by the check after the next message.
        while (linklist_getsize(p->boxes) > 60)
            jpatcher_deleteobj(p, jpatcher_getnthobject(p, 0));
    }
    // Many of these messages are wrong and may post something; that text is not checked here.
    posted();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
