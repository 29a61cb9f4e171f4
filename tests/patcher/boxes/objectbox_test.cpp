/*
 * Tests the box that holds whatever object its text names. Most tests create a box from a record
 * with typed(), change its text with retype(), and then look at the object inside, at the saved
 * record, or at the cords. The class made here reports through static variables what arguments it
 * last got and how many objects are alive, which tells an object that took new text in place from
 * one that was made anew. Further tests cover missing objects, subpatchers and their ports, old
 * text files, dropped files and the global that points to the newest object.
 */
#include "kernel/messaging/post.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/typedmess.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/dragging/jdrag.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "tests/patcher/support/patcher.h"
#include "tests/patcher/support/records.h"
#include "tests/support/atoms.h"
#include "tests/support/receiver.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/evaluate.h"
#include "zub/inlet.h"
#include "zub/loader.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/textfield.h"
#include "zub/typedmess.h"

#include <cstddef>

// An object that keeps its arguments, a volume that is saved, and a state of its own.
struct testobject {
    object ob;
    void* obex;
    // Starts at 1, the same as the declared default, so an untouched object saves no setting.
    double volume;
    // Saved by the object itself, and also the storage behind the "friend" attribute.
    long state;
};

// Set last in make_object_class, so a null here means that the class is still to be made.
static zubclass* s_object_class;
// Overwritten both by creation and by a new text taken in place. The second puts "testobject
// again" in front, which is how tests tell the two apart.
static std::string s_arguments;
// Raised in object_make and lowered in the free method, so 0 means that no object leaked or
// outlived its box.
static long s_alive;

static void* object_make(symbol*, long argc, atom* argv) {
    auto* const x = (testobject*)object_alloc(s_object_class);
    ++s_alive;
    s_arguments = describe(argc, argv);
    x->volume = 1;
    // Comes on top of the leftmost inlet that the object has anyway, so its box shows two.
    inlet_new(x, nullptr);
    outlet_new(x, nullptr);
    return x;
}

static void make_object_class() {
    zubclass* const c = class_new(
        "testobject", (method)object_make, (method) + [](void*) { --s_alive; }, sizeof(testobject),
        nullptr, ATYPE_GIMME, 0);
    class_obexoffset_set(c, offsetof(testobject, obex));
    class_addattr(c, attr_offset_new("volume", "float64"_sym, 0, nullptr, nullptr,
                                     offsetof(testobject, volume)));
    // With "save" and "default" together, volume goes into the record only when it differs from 1.
    class_attr_addattr_parse(c, "volume", "save", "long"_sym, 0, "1");
    class_attr_addattr_parse(c, "volume", "default", "float64"_sym, 0, "1.");
    // Laid over state on purpose: if a record's "friend" were ever written to the object, state
    // would no longer be 0.
    class_addattr(c, attr_offset_new("friend", "object"_sym, 0, nullptr, nullptr,
                                     offsetof(testobject, state)));
    const auto append =
        +[](testobject* x, _dictionary* d) { dictionary_appendlong(d, "state"_sym, x->state); };
    class_addmethod(c, (method)append, "appendtodictionary", ATYPE_CANT, 0);
    // Called under the class's own name with the new arguments when the text changes but the
    // object may stay. It needs the retypeable flag set below.
    const auto retype = +[](testobject*, symbol* name, long argc, atom* argv) {
        s_arguments = std::string(name->name) + " again " + describe(argc, argv);
    };
    class_addmethod(c, (method)retype, "testobject", ATYPE_GIMME, 0);
    c->flags |= CLASS_FLAG_RETYPEABLE;
    class_register("box"_sym, c);
    s_object_class = c;
}

class ObjectBox : public PatcherTest {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        // The class outlives each test, so only the first test to run makes it.
        if (!s_object_class)
            make_object_class();
    }

    // Pastes the text into JSON as it is, so it must not hold quotes or backslashes; such text
    // goes through retype() instead. Anything in more has to begin with a comma.
    static _jbox* typed(_jpatcher* p, const char* text, const char* more = "") {
        const std::string record =
            std::string(R"({"zubclass": "newobj", "text": ")") + text + "\"" + more + "}";
        _dictionary* const d = parse(record.c_str());
        atom argument, made;
        atom_setobj(&argument, d);
        jpatcher_newobject(p, nullptr, 1, &argument, &made);
        object_free(d);
        return (_jbox*)atom_getobj(&made);
    }

    // As when the user ends editing. The box that is there then.
    static _jbox* retype(_jbox* box, const char* text) {
        // Patcher and id are read first because entering the text may replace the box and free the
        // old one. The id survives that, so callers should go on with the returned box and not
        // with the one they passed.
        _jpatcher* const p = (_jpatcher*)box->patcher;
        symbol* const id = box->id;
        object_method(box->textfield, "settext"_sym, text);
        jnewobj_enter((_jnewobj*)box);
        return jpatcher_getboxfromid(p, id);
    }

    static symbol* held(_jbox* box) { return object_classname(jbox_get_object(box)); }
};

TEST_F(ObjectBox, HoldsTheObjectThatItsTextNames) {
    _jpatcher* const p = new_patcher();
    _jbox* const box = typed(p, "testobject 1 a 2.5");
    EXPECT_EQ(s_arguments, "l1 sa f2.5");
    EXPECT_EQ(held(box), "testobject"_sym);
    EXPECT_EQ(jbox_numinlets(box), 2);
    EXPECT_EQ(jbox_numoutlets(box), 1);
    EXPECT_EQ(box->bogus, 0);
    EXPECT_EQ(saved_box(box, "text"), R"("testobject 1 a 2.5")");
    // Freeing the patcher takes the box and its object along.
    object_free(p);
    EXPECT_EQ(s_alive, 0);
}

TEST_F(ObjectBox, SavesAndRestoresTheSettingsOfItsObject) {
    _jpatcher* const p = new_patcher();
    _jbox* const box = typed(p, "testobject",
                             R"(, "saved_object_attributes": {"volume": 0.5, "friend": {"a": 1},
                             "patcher": 3}, "frozen_object_attributes": {"volume": 0.25})");
    auto* const x = (testobject*)jbox_get_object(box);
    // Both sets of attributes name volume; the frozen 0.25 wins over the saved 0.5.
    EXPECT_EQ(x->volume, 0.25);
    EXPECT_EQ(x->state, 0); // objects never come from a file
    EXPECT_EQ(saved_box(box, "frozen_object_attributes"), R"({"volume":0.25})");
    // Shows that what the object appends itself lands in the record of the box.
    x->state = 7;
    EXPECT_EQ(saved_box(box, "state"), "7");

    _jbox* const plain = typed(p, "testobject");
    EXPECT_EQ(saved_box(plain, "saved_object_attributes"), ""); // all at their defaults
}

TEST_F(ObjectBox, KeepsWhatAMissingObjectHadInItsFile) {
    _jpatcher* const p = new_patcher();
    const char* const rest = R"(, "numinlets": 3, "numoutlets": 2, "outlettype": ["signal", ""],
        "id": "obj-9", "hidden": 1, "save": ["#N", "nowhere", ";"],
        "saved_object_attributes": {"depth": 3, "curve": [1, 2]}, "data": {"a": [{"b": 1}]}, "patching_rect": [1, 2, 90, 22])";
    _jbox* const box = typed(p, "nowhere 1 #2", rest);
    EXPECT_EQ(posted(), "nowhere: No such object");
    EXPECT_EQ(box->bogus, 1);
    EXPECT_EQ(postrow_refname(box), "nowhere"_sym); // in what is said of it later
    // Hidden is 1 in the record. Changing it now proves that the kept record does not overwrite
    // what has happened to the box since.
    jbox_set_hidden(box, 0);
    const struct {
        const char *key, *value;
    } kept[] = {
        {"zubclass", R"("newobj")"},
        {"text", R"("nowhere 1 #2")"},
        {"numinlets", "3"},
        {"numoutlets", "2"},
        {"outlettype", R"(["signal",""])"},
        {"save", R"(["#N","nowhere",";"])"},
        {"saved_object_attributes", R"({"depth":3,"curve":[1,2]})"},
        {"data", R"({"a":[{"b":1}]})"},
        {"hidden", ""}, // the user's change stays
    };
    for (const auto& k : kept)
        EXPECT_EQ(saved_box(box, k.key), k.value) << k.key;
    // Inlets count from 0, so a cord to inlet 4 needs five, two more than the three in the record.
    // The source box has to exist before the cord is made.
    _dictionary* const cord =
        parse(R"({"patchline": {"source": ["other", 0], "destination": ["obj-9", 4]}})");
    typed(p, "nowhere else", R"(, "id": "other")");
    const atom argument = object_atom(cord);
    atom made;
    jpatcher_newpatchline(p, nullptr, 1, (atom*)&argument, &made);
    object_free(cord);
    ASSERT_TRUE(atom_getobj(&made));
    EXPECT_EQ(saved_box(box, "numinlets"), "5"); // as long as the cord needs them
    object_free(atom_getobj(&made));
    EXPECT_EQ(saved_box(box, "numinlets"), "3");
    // The name stays the same, so the data of the missing object survives a change of its
    // arguments.
    EXPECT_EQ(saved_box(retype(box, "nowhere 2"), "data"), R"({"a":[{"b":1}]})");
    // What is typed counts more.
    _jbox* const set = typed(p, "nowhere 1 @depth 3 @curve 1 2 @size 5", R"(,
        "saved_object_attributes": {"depth": 3, "curve": [1, 2], "size": 5, "hue": 6})");
    // Depth goes because 4 is typed over the saved 3, and size because it was typed before and is
    // not any more. Curve is typed with the value it had and stays; hue was never in the text, so
    // it stays too.
    EXPECT_EQ(saved_box(retype(set, "nowhere 1 @curve 1 2 @depth 4"), "saved_object_attributes"),
              R"({"curve":[1,2],"hue":6})");
    posted();
}

TEST_F(ObjectBox, BecomesTheBoxOfAClassThatDrawsItself) {
    // While a file is read, the class is looked up only when the text made a box.
    for (const long reading : {0, 1}) {
        SCOPED_TRACE(reading);
        // Pretends that a file is being read. The value is global, so the loop ends by putting it
        // back to 0.
        g_loader_depth = reading;
        _jpatcher* const p = new_patcher(R"({"boxes": [
        {"box": {"zubclass": "testbox", "id": "obj-1", "patching_rect": [0, 0, 50, 20]}},
        {"box": {"zubclass": "testbox", "id": "obj-2", "patching_rect": [0, 0, 50, 20]}}]})");
        // The box starts as a newobj and ends as a testbox, and the offset must not be added for
        // both: 5 + 100 is 105, where twice would give 205.
        jpatcher_setoffset(p, 100, 0);
        _jbox* const box = typed(
            p, "testbox @hidden 1",
            R"(, "id": "obj-7", "varname": "fader", "orderbefore": "obj-1", "patching_rect": [5, 6, 70, 22])");
        jpatcher_setoffset(p, 0, 0);
        EXPECT_EQ(object_classname(box), "testbox"_sym);
        // The place asked for with "orderbefore" has to hold for the final box, between the two
        // that were there.
        EXPECT_EQ(boxes_of(p), "obj-2 obj-7 obj-1");
        EXPECT_EQ(jpatcher_getnamedbox(p, "fader"_sym), box);
        EXPECT_EQ(box->patching_rect.x, 105); // once
        EXPECT_EQ(box->hidden, 1);
        // Must point to the box that stayed, not to the newobj it came from.
        EXPECT_EQ(p->lastnewbox, box);
        g_loader_depth = 0;
    }
}

TEST_F(ObjectBox, LeavesMoreRoomAroundItsTextInAPatcherOfTallBoxes) {
    _jpatcher* const p = new_patcher();
    _jbox* const box = typed(p, "testobject");
    // First on, then off, so the margin is seen to go back from 6 to 4 on a box that already
    // exists.
    for (const long tall : {1, 0}) {
        object_attr_setlong(p, "tallnewobj"_sym, tall);
        double top = 0;
        textfield_get_textmargins(box->textfield, nullptr, &top, nullptr, nullptr);
        EXPECT_EQ(top, tall ? 6 : 4);
    }
}

TEST_F(ObjectBox, TakesANewTextInPlace) {
    _jpatcher* const p = new_patcher();
    _jbox* box =
        typed(p, "p verse", R"(, "patcher": {"boxes": [{"box": {"zubclass": "testbox"}}]})");
    auto* const inner = (_jpatcher*)jbox_get_object(box);
    EXPECT_EQ(inner->name, "verse"_sym);
    // Same box and same inner patcher: only the name changes, and the contents stay. Making the
    // patcher anew would lose what is in it.
    EXPECT_EQ(retype(box, "p chorus"), box);
    EXPECT_EQ(jbox_get_object(box), inner);
    EXPECT_EQ(inner->name, "chorus"_sym);
    EXPECT_EQ(boxes_of(inner), "obj-1");

    box = typed(p, "testobject 1");
    // No second message begins at the comma: it sticks to the 2, which makes that argument a
    // symbol, while the 3 stays a number.
    EXPECT_EQ(retype(box, "testobject 2, 3"), box);
    EXPECT_EQ(s_arguments, "testobject again s2, l3"); // commas are plain text
    // A placeholder or a typed attribute calls for a new object. So does the last text, though it
    // has neither, because the text before it set volume to 0.5 and that must not linger.
    for (const char* const text : {"testobject #1", "testobject 4 @volume 0.5", "testobject 5"}) {
        box = retype(box, text); // a new object: the settings may have gone
        EXPECT_FALSE(s_arguments.starts_with("testobject again")) << text;
    }
}

TEST_F(ObjectBox, IsReplacedByAnotherClassWithItsPlaceAndCords) {
    _jpatcher* const p = new_patcher(R"({"boxes": [
        {"box": {"zubclass": "testbox", "id": "obj-1", "patching_rect": [0, 0, 50, 20]}},
        {"box": {"zubclass": "newobj", "id": "obj-2", "text": "testobject", "varname": "osc",
                 "patching_rect": [5, 6, 70, 22]}},
        {"box": {"zubclass": "testbox", "id": "obj-3", "patching_rect": [0, 0, 50, 20]}}],
        "lines": [{"patchline": {"source": ["obj-1", 0], "destination": ["obj-2", 0]}},
                  {"patchline": {"source": ["obj-1", 0], "destination": ["obj-2", 1]}},
                  {"patchline": {"source": ["obj-2", 0], "destination": ["obj-3", 0]}}]})");
    _jbox* const old = jpatcher_getboxfromid(p, "obj-2"_sym);
    EXPECT_EQ(cords_of(p), "obj-1:0-obj-2:0, obj-1:0-obj-2:1, obj-2:0-obj-3:0");
    // The old box is freed here, so only the returned one is used below. Of three cords two
    // remain: the one into inlet 1 has nowhere to go on a box with a single inlet.
    _jbox* const box = retype(old, "testbox"); // has one inlet
    EXPECT_EQ(object_classname(box), "testbox"_sym);
    // The new box takes over the id and also the place between its neighbours.
    EXPECT_EQ(boxes_of(p), "obj-3 obj-2 obj-1");
    EXPECT_EQ(box->varname, "osc"_sym);
    EXPECT_EQ(box->patching_rect.x, 5);
    EXPECT_TRUE(jpatcher_getpatchline(p, jpatcher_getboxfromid(p, "obj-1"_sym), 0, box, 0));
    EXPECT_TRUE(jpatcher_getpatchline(p, box, 0, jpatcher_getboxfromid(p, "obj-3"_sym), 0));
    EXPECT_EQ(linklist_getsize(p->lines), 2);
    // The object of the replaced box went with it.
    EXPECT_EQ(s_alive, 0);
    posted();
}

TEST_F(ObjectBox, TakesASubstitute) {
    atom atoms[] = {symbol_atom("testobject"), long_atom(1)};
    // The substitute brings its own arguments: "oldname 7" becomes "testobject 1" and the typed 7
    // is dropped.
    substitute_set("oldname"_sym, 2, atoms);
    _jpatcher* const p = new_patcher();
    _jbox* const box = retype(typed(p, ""), "oldname 7");
    EXPECT_EQ(saved_box(box, "text"), R"("testobject 1")");
}

TEST_F(ObjectBox, WithoutTextHasTwoPorts) {
    _jpatcher* const p = new_patcher();
    _jbox* const box = typed(p, "");
    // Empty text is not a missing object: the box is not marked bogus and nothing is posted.
    EXPECT_EQ(box->bogus, 0);
    EXPECT_EQ(jbox_numinlets(box), 1);
    EXPECT_EQ(jbox_numoutlets(box), 1);
    EXPECT_EQ(posted(), "");
}

TEST_F(ObjectBox, NeverHoldsThePatcherAroundIt) {
    _jpatcher* const p = new_patcher();
    // Messages that leave the patcher as the newest object.
    _jbox* const box = typed(p, "anything", R"(, "save": ["#P", "pop", ";"])");
    // A box that held the patcher around it would free its own owner. The name is unknown, so the
    // box has to end up bogus instead.
    EXPECT_NE(jbox_get_object(box), (void*)p);
    EXPECT_EQ(box->bogus, 1);
    // The same trap without messages: the global is set by hand, and the record asks for the
    // newest object.
    g_zub_newest = p;
    _jbox* const second = typed(p, "anything", R"(, "donewobj": 1)");
    EXPECT_NE(jbox_get_object(second), (void*)p);
    posted();
}

TEST_F(ObjectBox, KeepsThePlaceholdersOfAnAbstraction) {
    _jpatcher* const p = new_patcher(R"({"arguments": [0, 5, "x"], "boxes": [
        {"box": {"zubclass": "newobj", "id": "obj-1", "text": "testobject #1 #2", "hint": "#2"}}]})");
    // The arguments count from 0, so #1 is 5 and #2 is x. The object gets these values, while the
    // saved text keeps the placeholders; otherwise saving the abstraction would fix it to one set
    // of arguments.
    EXPECT_EQ(s_arguments, "l5 sx");
    _jbox* const box = jpatcher_getboxfromid(p, "obj-1"_sym);
    EXPECT_EQ(saved_box(box, "text"), R"("testobject #1 #2")");
}

TEST_F(ObjectBox, SavesTheTextAsItWasTyped) {
    _jpatcher* const p = new_patcher();
    // Covers what a round trip through atoms could change: spaces before commas, escapes, quotes
    // around numbers and empty strings, long decimals, exponents, a trailing point, dollar signs
    // and characters beyond ASCII.
    for (const char* text :
         {"t $i1 , 5; x", "t a\\,b \\; \\\\ c", "t \"a b\" \"1\" \"\"", "t 0.123456789 1e-12 -7. 3",
          "t $1-x $2 #a", "t \u00e9\u4e16 {a: [1]}", "t @a 1 @b \"x y\" 2"}) {
        _jbox* const box = retype(typed(p, ""), text);
        _dictionary* const d = dictionary_new();
        jbox_appendtodictionary(box, d);
        const char* saved = "";
        dictionary_getstring(d, "text"_sym, &saved);
        EXPECT_STREQ(saved, text);
        object_free(d);
    }
    posted();
}

// Ports of subpatchers.

static const char* const s_through = R"({"boxes": [
    {"box": {"zubclass": "inlet", "id": "obj-1", "patching_rect": [100, 0, 30, 30], "comment": "c"}},
    {"box": {"zubclass": "inlet", "id": "obj-2", "patching_rect": [20, 0, 30, 30]}},
    {"box": {"zubclass": "inlet", "id": "obj-3", "patching_rect": [60, 0, 30, 30]}},
    {"box": {"zubclass": "outlet", "id": "obj-4", "patching_rect": [20, 90, 30, 30]}}],
    "lines": [{"patchline": {"source": ["obj-2", 0], "destination": ["obj-4", 0]}}]})";

TEST_F(ObjectBox, PassesMessagesThroughASubpatcher) {
    _jpatcher* const p = new_patcher();
    _jbox* const box = typed(p, "p through", (", \"patcher\": " + std::string(s_through)).c_str());
    // One port for each inlet or outlet box inside: three and one.
    ASSERT_EQ(jbox_numinlets(box), 3);
    ASSERT_EQ(jbox_numoutlets(box), 1);
    receiver* const end = receiver_new("end");
    outlet_add(jbox_getoutlet(box, 0), end);
    // Made directly and not in a box, just to have an outlet to send from.
    testobject* const start = (testobject*)object_make(nullptr, 0, nullptr);
    outlet* const from = outlet_nth(start, 0);
    // Inlet 0 belongs to the inner box furthest left, obj-2 at x = 20, and that is the one wired
    // to the outlet. So the 5 comes out at the other end.
    outlet_add(from, jbox_getinlet(box, 0));
    outlet_int(from, 5);
    EXPECT_EQ(heard(), "end: int 5");
    object_free(start);
    object_free(end);
}

TEST_F(ObjectBox, OrdersItsPortsLikeTheInletBoxes) {
    _jpatcher* const p = new_patcher((R"({"boxes": [{"box": {"zubclass": "testbox", "id": "obj-1"}},
             {"box": {"zubclass": "newobj", "id": "obj-2", "text": "p through", "patcher": )" +
                                      std::string(s_through) + R"(}}],
         "lines": [{"patchline": {"source": ["obj-1", 0], "destination": ["obj-2", 2]}},
                   {"patchline": {"source": ["obj-1", 1], "destination": ["obj-2", 0]}}]})")
                                         .c_str());
    _jbox* const box = jpatcher_getboxfromid(p, "obj-2"_sym);
    auto* const inner = (_jpatcher*)jbox_get_object(box);
    _jbox* const last = jpatcher_getboxfromid(inner, "obj-1"_sym);
    // The inner inlets lie at x = 20, 60 and 100, so obj-1 is the third although it comes first in
    // the record.
    EXPECT_EQ(saved_box(last, "index"), "3");
    EXPECT_EQ(saved_box(last, "comment"), R"("c")");

    _pt left{10, 0};
    // At x = 10 it becomes the first and pushes the others one up. The outer cords stay with their
    // inner boxes: the one at inlet 2 moves to 0, the one at 0 moves to 1.
    jbox_set_patching_position(last, &left);
    EXPECT_EQ(saved_box(last, "index"), "1");
    EXPECT_EQ(saved_box(jpatcher_getboxfromid(inner, "obj-2"_sym), "index"), "2");
    EXPECT_EQ(cords_of(p), "obj-1:0-obj-2:0, obj-1:1-obj-2:1");

    // Its cord at inlet 0 goes with it, and the remaining cord moves from inlet 1 back to 0.
    object_free(last); // with the cord outside
    EXPECT_EQ(jbox_numinlets(box), 2);
    EXPECT_EQ(cords_of(p), "obj-1:1-obj-2:0");
    EXPECT_EQ(saved_box(jpatcher_getboxfromid(inner, "obj-3"_sym), "index"), "2");
}

// Old text files.

TEST_F(ObjectBox, ComesFromAnOldTextFile) {
    // An outer patcher with an inner one nested in it. The "#P pop" lines close them, and the "p
    // inner" line after the first pop takes the patcher just closed as its object.
    static const char text[] =
        "zub v2;\r#N vpatcher 100 100 700 500;\r#P window setfont Arial 9.;\r"
        "#P newex 10 20 50 196617 testobject 4;\r"
        "#N vpatcher 10 10 200 200;\r#N comlet say it;\r#P inlet 5 5 15 0;\r"
        "#P pop;\r#P newobj 60 70 50 196617 p inner;\r"
        "#P hidden newex 1 2 50 196617 testobject;\r"
        "#P oldslider 7 8 90 3;\r#P comment 30 40 100 196617 hello there;\r"
        "#P fasten 3 0 2 0 15 25 35 45;\r#P pop;\r";
    binbuf* const messages = binbuf_new();
    char* from = (char*)text;
    ASSERT_EQ(binbuf_text(messages, &from, sizeof(text) - 1), 0);
    // Each patcher in the text takes over "#P" while it is read, so the pops have to bring back
    // what was bound before.
    void* const before = "#P"_sym->thing;
    binbuf_eval(messages, 0, nullptr, nullptr);
    object_free(messages);
    EXPECT_EQ("#P"_sym->thing, before);
    auto* const p = (_jpatcher*)g_zub_newest;
    ASSERT_TRUE(jpatcher_is_patcher(p));
    // Five lines ask for boxes, but nothing comes of oldslider. The newest box has index 0, so the
    // first line is found at 3.
    EXPECT_EQ(linklist_getsize(p->boxes), 4);
    _jbox* const first = jpatcher_getnthobject(p, 3);
    EXPECT_EQ(held(first), "testobject"_sym);
    EXPECT_EQ(first->patching_rect.x, 10);
    EXPECT_EQ(saved_box(first, "text"), R"("testobject 4")");
    _jbox* const sub = jpatcher_getnthobject(p, 2);
    auto* const inner = (_jpatcher*)jbox_get_object(sub);
    ASSERT_TRUE(jpatcher_is_patcher(inner));
    EXPECT_EQ(inner->name, "inner"_sym);
    // The words after comlet go to the inlet that follows it.
    EXPECT_EQ(saved_box(jpatcher_getnthobject(inner, 0), "comment"), R"("say it")");
    EXPECT_EQ(jpatcher_getnthobject(p, 1)->hidden, 1);
    EXPECT_EQ(saved_box(jpatcher_getnthobject(p, 0), "legacyarguments"),
              R"([30,40,100,196617,"hello","there"])");
    EXPECT_EQ(linklist_getsize(p->lines), 1);
    object_free(p);
    posted();
}

// A file that is dragged.
static void* new_file(const char* name) {
    // Stands in for a file in a drag: its only message tells its name.
    struct file {
        object ob;
        symbol* name;
    };
    // The initializer runs once, so the class is registered only on the first call.
    static zubclass* const c = [] {
        zubclass* made = class_new("draggedfile", nullptr, nullptr, sizeof(file), nullptr, 0);
        class_addmethod(made, (method)(+[](file* x) { return x->name; }), "getname", ATYPE_CANT, 0);
        class_register("nobox"_sym, made);
        return made;
    }();
    auto* const x = (file*)object_alloc(c);
    x->name = gensym(name);
    return x;
}

TEST_F(ObjectBox, HandsDroppedFilesToItsObject) {
    _jbox* const box = typed(new_patcher(), "testobject");
    _jdrag* const drag = jdrag_new();
    void* const files[] = {new_file("verse.wav"), new_file("a b.txt")};
    for (void* file : files)
        jdrag_addsource(drag, file, nullptr);
    object_method(box, "drag_newobj_message"_sym, drag, 0, nullptr, "testobject"_sym);
    // Only the latest call is remembered, hence the second file. Its name has a space and still
    // arrives as one symbol, because the drag puts it in quotes.
    EXPECT_EQ(s_arguments, "testobject again sa b.txt");
    EXPECT_STREQ(jdrag_getitemstring(drag, 1, 1, 0), "\"a b.txt\"");
    // Two sources were added, so index 2 is past the end and gives an empty string.
    EXPECT_STREQ(jdrag_getitemstring(drag, 2, 1, 0), "");
    for (void* file : files)
        object_free(file);
}

// The old form of a line takes the newest object, whatever was made or freed since.
TEST_F(ObjectBox, TakesNoViewAndNothingFreed) {
    _jpatcher* p = new_patcher();
    void* const view = show(p);
    void* const gone = object_new_typed("box"_sym, "testobject"_sym, 0, nullptr);
    ASSERT_EQ(g_zub_newest, gone);
    object_free(gone);
    // Freeing the newest object has to clear the global, or the next old line would take a dead
    // pointer.
    EXPECT_EQ(g_zub_newest, nullptr);
    // A view is no object for a box either. Had the box taken it, freeing the box below would have
    // taken the view from the patcher.
    g_zub_newest = view;
    _jbox* b = new_box(p, R"({"id": "obj-1", "donewobj": 1, "text": "x"})", "newobj");
    ASSERT_TRUE(b);
    EXPECT_NE(jbox_get_object(b), view);
    object_free(b);
    EXPECT_EQ(jpatcher_get_firstview(p), view);
}

TEST_F(ObjectBox, MayBeOutlivedByItsObject) {
    _jpatcher* const p = new_patcher();
    void* const x = jbox_get_object(typed(p, "testobject"));
    // The extra reference keeps the object alive when its box lets go of it, and the release below
    // drops the last one.
    object_retain(x);
    object_free(p);
    EXPECT_EQ(s_alive, 1);
    // Box and patcher are gone by now, so the links back to them must be cleared and not left
    // dangling.
    EXPECT_EQ(object_mobex_get(x)->box, nullptr); // notifications would go there
    EXPECT_EQ(object_mobex_get(x)->patcher, nullptr);
    object_release(x);
    EXPECT_EQ(s_alive, 0);
}

namespace {
struct notes {
    object header;
    // Pages comes from the typed argument, last only from a "note" message. That is what tells
    // them apart after a retype.
    long pages, last;
};
} // namespace

// The messages to itself that a file holds.
TEST_F(ObjectBox, GivesANewObjectWhatTheOldOneHadWrittenDown) {
    static zubclass* c = nullptr;
    if (!c) {
        const auto make = +[](long pages) -> void* {
            auto* const x = (notes*)object_alloc(c);
            // Making an object binds it to "#X" below, so the saved "#X note" message finds the
            // new one.
            x->pages = pages;
            "#X"_sym->thing = &x->header;
            return x;
        };
        const auto note = +[](notes* x, long n) { x->last = n; };
        // Writes two messages, here "#N notes 5" and "#X note 12": the first makes the object, the
        // second restores what it was told.
        const auto save = +[](notes* x, binbuf* messages) {
            atom made[3], noted[3];
            atom_setsym(made, "#N"_sym);
            atom_setsym(made + 1, "notes"_sym);
            atom_setlong(made + 2, x->pages);
            atom_setsym(noted, "#X"_sym);
            atom_setsym(noted + 1, "note"_sym);
            atom_setlong(noted + 2, x->last);
            binbuf_insert(messages, nullptr, 3, made);
            binbuf_insert(messages, nullptr, 3, noted);
        };
        c = class_new("notes", (method)make, nullptr, sizeof(notes), nullptr, ATYPE_DEFLONG, 0);
        class_addmethod(c, (method)note, "note", ATYPE_LONG, 0);
        class_addmethod(c, (method)save, "save", ATYPE_CANT, 0);
        class_register("box"_sym, c);
    }
    _jbox* box = typed(new_patcher(), "notes 5");
    object_method(jbox_get_object(box), "note"_sym, 12L);
    box = retype(box, "notes 6");
    ASSERT_EQ(held(box), "notes"_sym);
    const auto* const x = (notes*)jbox_get_object(box);
    // The 6 comes from the new text and not from the saved 5, while the 12 came over with the
    // replayed note.
    EXPECT_EQ(x->pages, 6);
    EXPECT_EQ(x->last, 12);
    "#X"_sym->thing = nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
