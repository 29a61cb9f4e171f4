/*
 * Stores the values of small test boxes in the slots of a preset and brings them back, by
 * messages, by mouse, through files, through undo and from another thread. Storing asks the boxes
 * to describe themselves with the message "preset"; the answers are collected as lines of atoms,
 * and recalling sends these lines back as messages. The fixture owns a patcher p and a preset x in
 * it, and static hooks let a test change what boxes say and how they react. After each test
 * TearDown rebuilds the preset from its saved record and expects the same slots.
 */
#include "kernel/object/header.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/functions.h"
#include "patcher/inspecting/attributequeries.h"
#include "patcher/patcher.h"
#include "patcher/presets/jpreset.h"
#include "patcher/presets/preset.h"
#include "patcher/saving/foreignboxes.h"
#include "patcher/saving/patcherfile.h"
#include "system/schedulerregion.h"
#include "tests/patcher/support/notedwindows.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/textbox.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/receiver.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/format.h"
#include "zub/jpatchercontroller.h"
#include "zub/keys.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/preset.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <array>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstring>
#include <functional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

// A box that keeps a number, as two classes.
struct keeper {
    // The box comes first, so a pointer to the keeper can serve as one to the box and back, as the
    // casts all over these tests do.
    _jbox box;
    long value;
};

// Both classes have the same structure and methods and differ in name and identity alone. That is
// enough to check that values return only to a box of the class they came from.
static zubclass* s_keeper_classes[2];

// A constructor isn't told which class is being made, so the template gives each class a function
// of its own. If the box can't be set up, the half-made object is freed and the caller gets null.
template <int which> static void* keeper_new(symbol*, long argc, atom* argv) {
    auto* const x = (keeper*)object_alloc(s_keeper_classes[which]);
    if (jbox_new(&x->box, boxflag_drawfirstin, argc, argv)) {
        object_free(x);
        return nullptr;
    }
    x->box.firstin = &x->box.header;
    jbox_ready(&x->box);
    return x;
}

// Static, because methods of a class are plain functions that can't capture. Tests often let these
// lambdas refer to their local variables, so TearDown empties both hooks before anything else can
// call them.
static std::function<void(keeper*)> s_tell;  // what they say of themselves, if not their value
static std::function<void(keeper*)> s_react; // to that
static std::string s_given;                  // other messages

// Without a hook the answer is one line such as 5,"a","keeper","int",1: the number of atoms in it,
// the id, the class, the message and the value.
static void keeper_preset(keeper* x) {
    if (s_tell)
        s_tell(x);
    else
        preset_int(x, x->value);
}

// The value is set before the hook runs, so a hook that starts another recall or frees the preset
// finds this box up to date.
static void keeper_int(keeper* x, long value) {
    x->value = value;
    if (s_react)
        s_react(x);
}

// Takes each message that has no method of its own, such as "set" or "tune", and notes it as "a
// set l7; ".
static void keeper_anything(keeper* x, symbol* message, long count, atom* atoms) {
    s_given +=
        std::string(x->box.id->name) + " " + message->name + " " + describe(count, atoms) + "; ";
}

class Preset : public CordTest {
protected:
    void SetUp() override {
        CordTest::SetUp();
        // The classes stay registered from test to test, while the patcher and the preset are new
        // for each.
        if (!s_keeper_classes[0]) {
            make_class(0, "keeper", (method)keeper_new<0>);
            make_class(1, "otherkeeper", (method)keeper_new<1>);
        }
        p = new_patcher();
        x = (jpreset*)make("preset", R"({"id": "preset", "patching_rect": [0, 0, 100, 40]})");
    }
    void TearDown() override {
        // This must come first: the check below recalls slots, which sends numbers to the keepers
        // and would run a hook of the finished test.
        s_tell = s_react = nullptr;
        expect_asanew();
        CordTest::TearDown();
    }

    static void make_class(int which, const char* name, method constructor) {
        zubclass* const c = class_new(name, constructor, (method)jbox_free, sizeof(keeper), nullptr,
                                      ATYPE_GIMME, 0);
        c->flags |= CLASS_FLAG_NEWDICTIONARY;
        jbox_initclass(c, 0);
        class_addmethod(c, (method)keeper_preset, "preset", 0);
        class_addmethod(c, (method)keeper_int, "int", ATYPE_LONG, 0);
        class_addmethod(c, (method)keeper_anything, "anything", ATYPE_GIMME, 0);
        class_register("box"_sym, c);
        s_keeper_classes[which] = c;
    }

    _jbox* make(const char* classname, const char* json) {
        const Making making(p);
        return new_box(p, json, classname);
    }
    keeper* add(const char* id, const char* classname = "keeper") {
        return (keeper*)make(classname, (R"({"id": ")" + std::string(id) + "\"}").c_str());
    }
    // The arguments are parsed as if typed, so a path with spaces needs quotes around it.
    void send(const char* message, const char* arguments = "") {
        object_method_parse(x, gensym(message), arguments, nullptr);
    }
    // The states of the first slots: "-" empty, "s" stored, "c" current, "p" pressed.
    std::string states(long count = 4) const {
        std::string text;
        // The state is a number from 0 to 3 that picks its letter. With slot 1 current and slot 3
        // stored the text is "c-s-".
        for (long n = 1; n <= count; ++n)
            text += "-scp"[jpreset_getstate(x, n)];
        return text;
    }

    // Whatever was done to it, it is what its record makes.
    void expect_asanew() {
        const presetdata& d = *x->data;
        // No operation may leave one of these marks set, as the preset would go on refusing
        // changes or show a pressed slot.
        EXPECT_FALSE(d.busy || d.storing || d.pressed);
        // The record is taken before the slots are recalled, since recalling moves the current
        // slot and overwrites the values of all keepers.
        const std::string record = saved_box(&x->box), left = recalled();
        object_free(x);
        x = (jpreset*)make("preset", record.c_str());
        EXPECT_EQ(saved_box(&x->box), record);
        EXPECT_EQ(recalled(), left);
    }
    // What each slot brings back: "1: a 5 b 6, ".
    std::string recalled() {
        // Recalls each stored slot for real and lists the values that arrive. Keepers are set to
        // -1 before each slot, so one that the slot doesn't reach shows as -1 and not with the
        // value of the slot before. The boxes come in the order of the patcher, where a newer box
        // stands before an older one. Afterwards the keepers hold the values of the last slot.
        std::vector<keeper*> all;
        for (_jbox* each = jpatcher_get_firstobject(p); each; each = jbox_get_nextobject(each))
            if (object_class(each) == s_keeper_classes[0] ||
                object_class(each) == s_keeper_classes[1])
                all.push_back((keeper*)each);
        std::string text;
        for (long n = 1; n <= x->data->slots.count(); ++n) {
            if (!x->data->slots.get(n))
                continue;
            for (keeper* const each : all)
                each->value = -1;
            send("int", std::to_string(n).c_str());
            text += std::to_string(n) + ":";
            for (const keeper* const each : all)
                text += std::string(" ") + each->box.id->name + " " + std::to_string(each->value);
            text += ", ";
        }
        return text;
    }

    _jpatcher* p = nullptr;
    jpreset* x = nullptr;
};

TEST_F(Preset, MeetsASlotAtEachPoint) {
    // Slots begin 4 from the edge and repeat every 12. At x = 15.9 the column is 11.9 / 12, still
    // the first, and at 16 it is the second. The point (50, 30) lies in column 3 and row 2,
    // counted from 0, which gives 2 * 8 + 3 + 1 = 20. Points outside go to the nearest column and
    // row: (-5, 500) becomes column 0 of row 2, slot 17.
    const _rect rect{0, 0, 100, 40}; // 8 columns and 3 rows
    const struct {
        double x, y;
        long slot;
    } cases[] = {{0, 0, 1},  {4, 4, 1},    {15.9, 15, 1}, {16, 4, 2},  {99, 4, 8},
                 {4, 16, 9}, {99, 39, 24}, {-5, 500, 17}, {50, 30, 20}};
    for (const auto& c : cases)
        EXPECT_EQ(jpreset_slotat(x, rect, {c.x, c.y}), c.slot) << c.x << ' ' << c.y;
    // Extreme sizes: a box too small for a single slot still answers 1, and a huge one must not
    // overflow when its columns are counted. The answer ends at 2048, the highest slot.
    EXPECT_EQ(jpreset_slotat(x, {0, 0, 3, 3}, {2, 2}), 1);
    EXPECT_EQ(jpreset_slotat(x, {0, 0, 1e30, 1e30}, {16, 4}), 2);
    EXPECT_EQ(jpreset_slotat(x, {0, 0, 1e9, 40}, {1e9, 4}), 2048) << "more than it can ever draw";
}

TEST_F(Preset, StoresAndBringsBack) {
    keeper *a = add("a"), *b = add("b");
    a->value = 1;
    // More than 32 bits hold, so a value that was cut on its way into the slot or back would show.
    b->value = 5'000'000'000;
    send("store", "0"); // the first one
    EXPECT_EQ("_preset"_sym->thing, nullptr);
    EXPECT_EQ(states(), "c---");
    a->value = 2;
    send("store", "3");
    // Slots run from 1 to 2048. Numbers outside are ignored and leave the current slot as it is.
    send("store", "2049");
    send("store", "-1");
    EXPECT_EQ(states(), "c-s-");
    // Recalling an empty slot sends nothing and doesn't make it the current one.
    send("int", "2"); // nothing there
    EXPECT_EQ(a->value, 2);
    a->value = b->value = 0;
    send("int", "1");
    EXPECT_EQ(a->value, 1);
    EXPECT_EQ(b->value, 5'000'000'000);
    // The fraction is dropped and not rounded, so this is slot 3.
    send("float", "3.9");
    EXPECT_EQ(a->value, 2);
    EXPECT_EQ(states(), "s-c-");
    a->value = 0;
    // Recalls the current slot again, here 3. Clearing that slot further down leaves no slot
    // current.
    send("bang");
    EXPECT_EQ(a->value, 2);
    send("clear", "2049");
    send("clear", "3");
    EXPECT_EQ(states(), "s---");
    send("clearall");
    EXPECT_EQ(states(), "----");
}

TEST_F(Preset, MarksTheSlotThatWasStoredByHand) {
    // zgetfn gives a function without its argument types. The mouse methods take a point by value,
    // so they must be called through a type that says so.
    typedef void (*mousemethod)(void*, void*, _pt, long);
    receiver *const stored = receiver_new("stored"), *const recalled = receiver_new("recalled");
    outlet_add(x->stored, stored);
    outlet_add(x->recalled, recalled);
    heard();
    add("a");
    // Hits a slot near its middle: column 0 is at x = 8 and column 2 at 32, which is slot 3. A
    // click with shift stores, a plain one recalls, and shift with option clears.
    const auto press = [this](double column, long modifiers) {
        const _pt place{8 + column * 12, 8};
        ((mousemethod)zgetfn(x, "mousedown"_sym))(x, nullptr, place, modifiers);
        ((mousemethod)zgetfn(x, "mouseup"_sym))(x, nullptr, place, 0);
    };
    press(0, MODIFIER_SHIFT);
    press(2, MODIFIER_SHIFT);
    EXPECT_EQ(states(), "s-c-");
    press(0, 0);
    // The two outlets report the slot, each for its own kind of action. The first recall happens
    // with the plain click, after both slots were stored.
    EXPECT_EQ(heard(), "stored: int 1\nstored: int 3\nrecalled: int 1");
    press(2, MODIFIER_SHIFT | MODIFIER_OPTION); // clears it, and not the current one
    EXPECT_EQ(states(), "c---");
    // The receivers are taken off the outlets before they are freed, since the preset lives on
    // until TearDown and would send to them.
    outlet_rm(x->stored, stored);
    outlet_rm(x->recalled, recalled);
    object_free(stored);
    object_free(recalled);
}

// A slip on stage takes a scene that was there.
TEST_F(Preset, UndoBringsBackWhatAHandHasStoredOrCleared) {
    typedef void (*mousemethod)(void*, void*, _pt, long);
    const auto press = [this](long modifiers) {
        ((mousemethod)zgetfn(x, "mousedown"_sym))(x, nullptr, {8, 8}, modifiers);
        ((mousemethod)zgetfn(x, "mouseup"_sym))(x, nullptr, {8, 8}, 0);
    };
    keeper* const a = add("a");
    const auto recalled = [&] {
        // Set to 0 first, so that a recall that brings nothing can't pass for one that does.
        a->value = 0;
        send("int", "1");
        return a->value;
    };
    void* const controller = jpatcher_get_controller(p);
    a->value = 1;
    press(MODIFIER_SHIFT);
    a->value = 2;
    press(MODIFIER_SHIFT);
    // Neither the content nor the place differs from the click before, so undo must not need an
    // additional step for it.
    press(MODIFIER_SHIFT); // the same again is no step
    press(MODIFIER_SHIFT | MODIFIER_OPTION);
    EXPECT_EQ(states(1), "-");
    // Three steps lie behind: storing 1, storing 2 and clearing. Undo walks them backwards, so the
    // slot holds 2, then 1, then nothing, and redo walks the same way forwards.
    jpatchercontroller_undo(controller);
    EXPECT_EQ(recalled(), 2);
    jpatchercontroller_undo(controller);
    EXPECT_EQ(recalled(), 1);
    jpatchercontroller_undo(controller);
    EXPECT_EQ(states(1), "-");
    jpatchercontroller_redo(controller);
    EXPECT_EQ(recalled(), 1);
    jpatchercontroller_redo(controller);
    EXPECT_EQ(recalled(), 2);
    jpatchercontroller_redo(controller);
    EXPECT_EQ(states(1), "-");
}

// A button stores, too, and controls may lie in another patcher, which files don't know.
TEST_F(Preset, UndoLosesNothingThatWasStoredSince) {
    typedef void (*mousemethod)(void*, void*, _pt, long);
    const auto press = [this](long modifiers) {
        ((mousemethod)zgetfn(x, "mousedown"_sym))(x, nullptr, {8, 8}, modifiers);
        ((mousemethod)zgetfn(x, "mouseup"_sym))(x, nullptr, {8, 8}, 0);
    };
    _jpatcher* const other = new_patcher();
    // The second keeper has the same id but lives in another patcher. It is made inside a lambda
    // that is called at once, so that the Making for the other patcher ends there and x's patcher
    // is not affected.
    keeper *const a = add("a"), *const far = [&] {
        const Making making(other);
        return (keeper*)new_box(other, R"({"id": "a"})", "keeper");
    }();
    // Whichever keeper is asked also answers for the far one, so the slot holds a line for a box
    // that no file of this patcher can name.
    s_tell = [=](keeper* each) {
        preset_int(each, each->value);
        preset_int(far, far->value);
    };
    const auto recalled = [&] {
        a->value = far->value = 0;
        send("int", "1");
        return std::to_string(a->value) + " " + std::to_string(far->value);
    };
    void* const controller = jpatcher_get_controller(p);
    for (const long value : {1, 2}) {
        a->value = far->value = value;
        press(MODIFIER_SHIFT);
    }
    // Two clicks have stored 1 and 2, and now a message stores 3, which is no step of its own.
    // Undo returns to 1, and redo must bring 3 back and not the 2 of the second click, or what the
    // message stored would be lost. The same holds for the message that clears the slot: redo
    // leaves it empty again.
    a->value = far->value = 3;
    send("store", "1");
    jpatchercontroller_undo(controller);
    EXPECT_EQ(recalled(), "1 1");
    jpatchercontroller_redo(controller);
    EXPECT_EQ(recalled(), "3 3");
    send("clear", "1");
    jpatchercontroller_undo(controller);
    EXPECT_EQ(recalled(), "1 1");
    jpatchercontroller_redo(controller);
    EXPECT_EQ(states(1), "-");
    jpatchercontroller_undo(controller);

    // Its box goes and comes back, and knows the controls of its own patcher.
    atom box = object_atom(x);
    jpatchercontroller_removeobjects(controller, 1, &box);
    jpatchercontroller_undo(controller);
    // Undo has made a new object for the box, so the old pointer is dead and the preset is looked
    // up by its id.
    x = (jpreset*)jpatcher_getboxfromid(p, "preset"_sym);
    ASSERT_TRUE(x);
    jpatchercontroller_undo(controller);
    jpatchercontroller_redo(controller);
    // The slot now comes from a record, which finds "a" by its id. The far keeper can't be named
    // there and keeps its 0.
    EXPECT_EQ(recalled(), "1 0");
}

TEST_F(Preset, AsksWhomItsCordsSay) {
    keeper *a = add("a"), *b = add("b");
    // The third outlet marks boxes to be left out, and the first one names those to be asked and
    // excludes the others. Slot 1 is stored with just the exclusion and holds a alone, "10". Slot
    // 2 is stored after the second cord and holds b alone, "01".
    connect(&x->box, 2, &b->box, 0); // left out
    a->value = b->value = 1;
    send("store", "1");
    connect(&x->box, 0, &b->box, 0); // only this one
    send("store", "2");
    for (const auto& [slot, expected] : {std::pair("1", "10"), std::pair("2", "01")}) {
        a->value = b->value = 0;
        send("int", slot);
        EXPECT_EQ(std::to_string(a->value) + std::to_string(b->value), expected) << slot;
    }
}

// Some of the ids are taken there, and new ones may be those of others that come along.
TEST_F(Preset, ControlsTheCopiesThatCameWithIt) {
    const auto make_keeper = [this](_jpatcher* in, int number) {
        const std::string n = std::to_string(number);
        const _jbox* const made = new_box(
            in, (R"({"id": "obj-)" + n + R"(", "varname": "k)" + n + "\"}").c_str(), "keeper");
        ((keeper*)made)->value = number;
    };
    _jpatcher *const from = new_patcher(), *const to = new_patcher();
    _jbox* const preset = new_box(from, R"({"id": "obj-4"})", "preset");
    // The ids are obj-3, obj-2 and obj-1 beside the preset's obj-4, and each keeper's value equals
    // its number. A value that lands in the wrong copy is therefore easy to see.
    for (const int number : {3, 2, 1}) // as they are copied when the last one is in front
        make_keeper(from, number);
    object_method_parse(preset, "store"_sym, "1", nullptr);
    std::vector<atom> all;
    for (const linklistelem* e = from->boxes->head; e; e = e->next)
        all.push_back(object_atom(e->thing));
    ASSERT_EQ(all.size(), 4);
    for (const int number : {1, 2})
        make_keeper(to, number);
    _dictionary* d = nullptr;
    jpatchercontroller_copytodictionary(from->controller, 4, all.data(), &d);
    // Remembered before pasting, to tell the two keepers that were there from the copies.
    const _jbox* const others[] = {jpatcher_getboxfromid(to, "obj-1"_sym),
                                   jpatcher_getboxfromid(to, "obj-2"_sym)};
    {
        const ForeignBoxes foreign(to);
        jpatchercontroller_pastefromdictionary(to->controller, d, 0);
    }
    object_free(d);
    void* pasted = nullptr;
    std::vector<keeper*> copies;
    for (const linklistelem* e = to->boxes->head; e; e = e->next)
        if (object_classname(e->thing) == "preset"_sym)
            pasted = e->thing;
        else if (e->thing != others[0] && e->thing != others[1])
            copies.push_back((keeper*)e->thing);
    ASSERT_TRUE(pasted);
    object_method_parse(pasted, "int"_sym, "1", nullptr);
    std::string found;
    for (const keeper* const each : copies)
        found += std::string(each->box.varname->name) + " " + std::to_string(each->value) + "; ";
    // k1 and k2 were taken in the target and got new names, while k3 was free. Each copy still has
    // the number it was stored with, so the lines of the slot were moved to the new ids without
    // mixing them up.
    EXPECT_EQ(found, "k1[1] 1; k2[1] 2; k3 3; ");
}

// Each way in which objects tell a preset of themselves, and what they get back.
TEST_F(Preset, KeepsWhatObjectsSayOfThemselves) {
    // Speaks to the collector directly, as an object would that doesn't use the preset functions.
    // The count is cast to long because object_method takes its arguments without knowing their
    // types.
    const auto append = [](void* target, std::vector<atom> atoms) {
        object_method("_presetobj"_sym->thing, "append"_sym, target, "tune"_sym, (long)atoms.size(),
                      atoms.data());
    };
    _jpatcher* const other = new_patcher();
    std::vector<atom> many;
    for (long i = 0; i < 20; ++i)
        many.push_back(long_atom(i));
    const struct {
        const char* way;
        std::function<void(keeper*)> tell;
        // What the slot holds, and what comes back as messages. The first atom of a line is its
        // length, itself included: 4 for a message without values, 12 with eight values and 24
        // with twenty. A refused line leaves nothing but "0", the content of a slot without lines.
        const char *kept, *given;
    } cases[] = {
        {"set", [](keeper* x) { preset_set(x, 7); }, R"(5,"a","keeper","set",7)", "a set l7; "},
        {"values",
         [](keeper* x) { preset_store("ossfsl", x, "keeper"_sym, "tune"_sym, 0.5, "low"_sym, -3); },
         R"(7,"a","keeper","tune",0.5,"low",-3)", "a tune f0.5 slow l-3; "},
        {"nothing more", [=](keeper* x) { append(x, {}); }, R"(4,"a","keeper","tune")",
         "a tune ; "},
        {"eight",
         [=](keeper* x) {
             append(x, {many.begin(), many.begin() + 8});
         },
         R"(12,"a","keeper","tune",0,1,2,3,4,5,6,7)", "a tune l0 l1 l2 l3 l4 l5 l6 l7; "},
        {"many", [=](keeper* x) { append(x, many); },
         R"(24,"a","keeper","tune",0,1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16,17,18,19)",
         "a tune l0 l1 l2 l3 l4 l5 l6 l7 l8 l9 l10 l11 l12 l13 l14 l15 l16 l17 l18 l19; "},
        {"two lines",
         [=](keeper* x) {
             // Two calls from one object give two lines in the same slot, and both come back in
             // the order in which they were told.
             preset_store("oss", x, "keeper"_sym, "first"_sym);
             preset_store("ossf", x, "keeper"_sym, "second"_sym, 2.5);
         },
         R"(4,"a","keeper","first",5,"a","keeper","second",2.5)", "a first ; a second f2.5; "},
        {"of another class",
         [](keeper* x) { preset_store("ossl", x, "otherkeeper"_sym, "tune"_sym, 1); },
         R"(5,"a","otherkeeper","tune",1)", ""},
        {"an object among the values",
         [=](keeper* x) {
             // An object among the values can't be kept, so the whole line is refused and not just
             // this atom.
             append(x, {long_atom(1), object_atom(x)});
         },
         "0", ""},
        {"no message", [](keeper* x) { preset_store("os", x, "keeper"_sym); }, "0", ""},
        {"no object", [](keeper*) { preset_store("sss", "a"_sym, "keeper"_sym, "tune"_sym); }, "0",
         ""},
        {"no class", [](keeper* x) { preset_store("olsl", x, 1, "tune"_sym, 3); }, "0", ""},
        {"a number as the message", [](keeper* x) { preset_store("osll", x, "keeper"_sym, 1, 3); },
         "0", ""},
        {"somebody in another patcher",
         [=](keeper*) { append(jpatcher_get_firstobject(other), {long_atom(1)}); },
         R"(5,"<invalid>","testbox","tune",1)", ""},
    };
    new_box(other, R"({"id": "a"})");
    add("a");
    for (const auto& c : cases) {
        SCOPED_TRACE(c.way);
        s_tell = c.tell;
        // Each row stores into the same slot again, so this also checks that storing replaces the
        // former content completely.
        send("store", "2");
        const std::string record = saved_box(&x->box, "preset_data");
        EXPECT_EQ(record, R"([{"number":2,"data":[)" + std::string(c.kept) + "]}]");
        s_given.clear();
        send("int", "2");
        EXPECT_EQ(s_given, c.given);
        // The collector is bound to this symbol while boxes are asked, and must be gone
        // afterwards.
        EXPECT_EQ("_presetobj"_sym->thing, nullptr);
    }
    s_tell = nullptr;
    // No collector is bound now, so these calls have nowhere to put their lines and must simply
    // return.
    preset_int(add("b"), 5); // nobody has asked
    preset_store("oss", x, "preset"_sym, "clearall"_sym);
    posted();
}

// Another preset may be among those that are asked, and ask others itself.
TEST_F(Preset, AsksOthersWhileItIsAsked) {
    keeper *const a = add("a"), *const b = add("b");
    auto* const inner = (jpreset*)make("preset", R"({"id": "inner"})");
    connect(&x->box, 1, &b->box, 0); // which is none of those that choose whom it asks
    // The first keeper that is asked makes the inner preset store, which asks both keepers again.
    // While that goes on, inside is true and they answer with their number; otherwise they answer
    // "tune". The inner preset thus ends up with "int" lines only and the outer one with "tune"
    // lines only.
    bool inside = false, first = true;
    s_tell = [&](keeper* each) {
        if (inside)
            return preset_int(each, each->value);
        if (std::exchange(first, false)) {
            inside = true;
            object_method_parse(inner, "store"_sym, "1", nullptr);
            inside = false;
        }
        // By now the inner preset is done, and the symbol must lead to the collector of the outer
        // one again, or this line would be lost.
        object_method("_presetobj"_sym->thing, "append"_sym, each, "tune"_sym, 0L, nullptr);
    };
    a->value = 1;
    b->value = 2;
    send("store", "1");
    // The hook refers to local variables and isn't needed for what follows.
    s_tell = nullptr;
    EXPECT_EQ(saved_box(&x->box, "preset_data"),
              R"([{"number":1,"data":[4,"a","keeper","tune",4,"b","keeper","tune"]}])");
    EXPECT_EQ(saved_box(&inner->box, "preset_data"),
              R"([{"number":1,"data":[5,"a","keeper","int",1,5,"b","keeper","int",2]}])");
    EXPECT_EQ("_presetobj"_sym->thing, nullptr);
    object_free(b); // with the cord that brings it numbers
}

TEST_F(Preset, GivesBackWhatItTakes) {
    const TestFolder folder;
    keeper* const a = add("a");
    a->value = 5;
    send("store", "1");
    const std::string file = "\"" + (folder.folder / "all.zubpresets").string() + "\"";
    // Each call is something a preset may do many times, and none may leave memory or objects
    // behind. They run in this order, so there is a file to read once it was written.
    const std::pair<const char*, std::function<void()>> calls[] = {
        {"stores", [&] { send("store", "2"); }},
        {"recalls", [&] { send("int", "1"); }},
        {"writes", [&] { send("write", file.c_str()); }},
        {"reads", [&] { send("read", file.c_str()); }},
        {"takes a slot",
         [&] {
             // The description belongs to the caller, before and after it is given to another
             // slot, and is freed here.
             _dictionary* const described = jpreset_describeslot(x, 1);
             jpreset_setslot(x, 4, described);
             object_free(described);
         }},
        {"tells what was stored",
         [&] {
             _dictionary* const told = dictionary_new();
             jpreset_appendtold(x, told);
             jpreset_taketold(x, told);
             object_free(told);
         }},
    };
    for (const auto& [what, call] : calls)
        EXPECT_FALSE(keeps_something(call)) << what;
}

// Values that come back may lead to it again.
TEST_F(Preset, ChangesNothingWhileASlotIsRecalled) {
    const TestFolder folder;
    keeper *const a = add("a"), *const b = add("b");
    for (long slot = 1; slot <= 3; ++slot) {
        a->value = b->value = slot;
        send("store", std::to_string(slot).c_str());
    }
    const std::string file = "\"" + (folder.folder / "one.zubpresets").string() + "\"";
    send("write", ("1 " + file).c_str());
    const std::string before = saved_box(&x->box);
    _dictionary* const told = parse(R"({"told": [1, 2], "preset_data": []})");
    // Everything that could change the slots in the middle of a recall, including a second recall,
    // reading, undo and the return of a restored patcher.
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"store", [&] { send("store", "4"); }},
        {"clear", [&] { send("clear", "1"); }},
        {"clearall", [&] { send("clearall"); }},
        {"another", [&] { send("int", "2"); }},
        {"the same", [&] { send("bang"); }},
        {"read", [&] { send("read", file.c_str()); }},
        {"undo", [&] { jpreset_setslot(x, 2, nullptr); }},
        {"a restored patcher", [&] { jpreset_taketold(x, told); }},
    };
    for (const auto& [what, change] : changes) {
        SCOPED_TRACE(what);
        int calls = 0;
        // The change is tried from both keepers, but at most twice. Should a recall get through by
        // mistake, it would call the hook again, and without the limit the test would never end.
        s_react = [&](keeper*) {
            if (++calls <= 2)
                change();
        };
        a->value = b->value = 0;
        send("int", "3");
        EXPECT_EQ(calls, 2);
        EXPECT_EQ(a->value, 3);
        EXPECT_EQ(b->value, 3);
        // Slot 3 is current and the other two are stored, whatever was tried. The record must also
        // be the same to the letter.
        EXPECT_EQ(states(), "ssc-");
        EXPECT_EQ(saved_box(&x->box), before);
    }
    object_free(told);

    // One that frees it is the last to get its value.
    auto* const brief = (jpreset*)make("preset", "{}");
    s_react = nullptr;
    object_method_parse(brief, "store"_sym, "1", nullptr);
    a->value = b->value = 0;
    // Whichever keeper comes first frees the preset. It has its 3 already, and the other one keeps
    // 0, so the sum is 3. A recall that went on would read freed memory.
    s_react = [&](keeper*) { object_free(brief); };
    object_method_parse(brief, "int"_sym, "1", nullptr);
    EXPECT_EQ(a->value + b->value, 3);
}

// In Overdrive a clock brings slots back while a hand stores one.
TEST_F(Preset, StoresWhatAHandSaysWhileAClockBringsASlotBack) {
    keeper *const a = add("a"), *const b = add("b");
    a->value = b->value = 1;
    send("store", "1");
    // The keepers start at 0 and the slot holds 1, so a store in the middle of the recall would
    // keep one 1 and one 0.
    a->value = b->value = 0;
    // Atomic, since both threads use them without any other lock: recalls tells the main thread
    // that a keeper was reached, and stored tells the hook that it need not linger.
    std::atomic<bool> recalls = false, stored = false;
    s_react = [&](keeper*) {
        recalls = true;
        // Holds the recall open for some 50 milliseconds at each keeper, to give the store on the
        // other thread a chance to come between. The loop has an end because a store that rightly
        // waits for the recall can't set the flag before.
        for (int i = 0; i < 50 && !stored; ++i) // a hand that doesn't wait is done at once
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    std::thread clock([&] {
        // The region marks what this thread does as the work of p's scheduler.
        const SchedulerRegion region(p);
        ((void (*)(void*, long))zgetfn(x, "int"_sym))(x, 1);
    });
    // The store must not start before the recall is really under way, or the test would prove
    // nothing.
    while (!recalls)
        std::this_thread::yield();
    send("store", "2");
    stored = true;
    clock.join();
    s_react = nullptr;
    // Slot 2 holds a whole scene, 1 and 1, and neither a mixture nor the zeros from before.
    EXPECT_EQ(recalled(), "1: b 1 a 1, 2: b 1 a 1, ");
}

// Neither is lost, and the controls never stand between both.
TEST_F(Preset, BringsBackWhatAClockAsksForAfterWhatAHandDid) {
    keeper *const a = add("a"), *const b = add("b");
    for (long slot = 1; slot <= 2; ++slot) {
        a->value = b->value = slot;
        send("store", std::to_string(slot).c_str());
    }
    int calls = 0;
    s_react = [&](keeper*) {
        // The thread asks for slot 2 while the first keeper is just getting slot 1, and the hook
        // waits for the thread. The request must therefore be noted and return at once; if it
        // waited for the recall, both would wait for each other.
        if (++calls == 1)
            std::thread([&] {
                const SchedulerRegion region(p);
                ((void (*)(void*, long))zgetfn(x, "int"_sym))(x, 2);
            }).join();
    };
    send("int", "1");
    // Now the noted request is carried out, so both keepers go to 2 together and slot 2 becomes
    // the current one.
    sched_dequeue();
    EXPECT_EQ(a->value, 2);
    EXPECT_EQ(b->value, 2);
    EXPECT_EQ(states(), "sc--");
}

// However fast the clock is, the program goes on between two of them.
TEST_F(Preset, BringsBackOneSlotAtATimeWhileAClockAsksForMore) {
    keeper *const a = add("a"), *const b = add("b");
    for (long slot = 1; slot <= 3; ++slot) {
        a->value = b->value = slot;
        send("store", std::to_string(slot).c_str());
    }
    // Asks for a slot from a thread of its own and waits until the request was handed over.
    const auto clock = [&](long slot) {
        std::thread([&] {
            const SchedulerRegion region(p);
            ((void (*)(void*, long))zgetfn(x, "int"_sym))(x, slot);
        }).join();
    };
    int calls = 0;
    s_react = [&](keeper*) {
        // The limit keeps the test from running on without end if requests were served inside the
        // recall.
        if (++calls < 20)
            clock(2);
    };
    send("int", "1");
    // One recall reaches two keepers, although both have asked for slot 2 in the meantime. These
    // requests become a single one that waits, and running the queue once serves just that: 4
    // calls in all, even though new requests came during it.
    EXPECT_EQ(calls, 2);
    EXPECT_EQ(a->value + b->value, 2);
    sched_dequeue();
    EXPECT_EQ(calls, 4);
    EXPECT_EQ(a->value + b->value, 4);
    s_react = nullptr;
    // One request for slot 2 is still waiting from the last round. The newer one takes its place,
    // so the queue brings 3 to both keepers, a sum of 6.
    clock(3); // which is newer than the one that waits
    sched_dequeue();
    EXPECT_EQ(a->value + b->value, 6);
    EXPECT_EQ(states(), "ssc-");
}

// The boxes that have the same ids in another patcher are others.
TEST_F(Preset, KnowsNobodyWhereItIsPastedAlone) {
    // Copies the boxes by way of the clipboard and finds the new preset by its id, which differs
    // from "preset" because that one is taken in the target.
    const auto pasted = [](_jpatcher* into, std::vector<atom> boxes, _jpatcher* from) {
        jpatchercontroller_copyboxes(jpatcher_get_controller(from), (long)boxes.size(),
                                     boxes.data(), 0);
        jpatchercontroller_paste(jpatcher_get_controller(into));
        for (_jbox* b = jpatcher_get_firstobject(into); b; b = jbox_get_nextobject(b))
            if (object_classname(b) == "preset"_sym && b->id != "preset"_sym)
                return (jpreset*)b;
        return (jpreset*)nullptr;
    };
    keeper* const a = add("a");
    a->value = 5;
    send("store", "1");
    _jpatcher *const own = p, *const other = new_patcher();
    // make and add work on p, so it points to the other patcher while that one is filled.
    p = other;
    make("preset", R"({"id": "preset"})"); // so that the pasted one gets another id
    keeper* const stranger = add("a");
    p = own;
    const auto recall = [](jpreset* preset) {
        // A fatal check needs a function that returns nothing, and it leaves this lambda only, not
        // the whole test.
        ASSERT_TRUE(preset);
        object_method_parse(preset, "int"_sym, "1", nullptr);
    };
    stranger->value = 1;
    // Pasted without its keeper, the preset finds a box with the id "a" in the target. That box is
    // a stranger, so the slot arrives empty and the stranger keeps its 1.
    jpreset* const alone = pasted(other, {symbol_atom("preset")}, own);
    recall(alone);
    EXPECT_EQ(stranger->value, 1);
    EXPECT_EQ(jpreset_getstate(alone, 1), PRESET_EMPTY);
    object_free(alone);

    // Together with its keeper it has something to control, the pasted copy, which has got another
    // id. The stranger is still left alone.
    recall(pasted(other, {symbol_atom("preset"), symbol_atom("a")}, own));
    EXPECT_EQ(stranger->value, 1);
    EXPECT_EQ(((keeper*)jpatcher_getboxfromid(other, "a"_sym))->value, 1);

    // Beside the boxes that it keeps it goes on to do so.
    a->value = 1;
    jpreset* const beside = pasted(own, {symbol_atom("preset")}, own);
    recall(beside);
    EXPECT_EQ(a->value, 5);
    object_free(beside);
}

// Controls that one sees beside the preset, but that it doesn't keep.
TEST_F(Preset, TellsOnceWhenItLeavesControlsOut) {
    // Makes a box that shows an embedded patcher with the given boxes in it.
    const auto part = [this](const std::string& boxes) {
        return make(
            "bpatcher",
            (R"({"embed": 1, "patcher": {"fileversion": 1, "boxes": [)" + boxes + "]}}").c_str());
    };
    const std::string control = R"({"box": {"zubclass": "keeper", "id": "a"}})";
    const std::string hidden = R"({"box": {"zubclass": "keeper", "id": "a", "hidden": 1}})";
    const std::string own = control + R"(, {"box": {"zubclass": "preset", "id": "b"}})";
    add("a");
    // Closes the list of boxes and leaves the list of the rectangle open, as part adds the closing
    // brackets itself. In presentation only boxes that are marked for it are seen, and the plain
    // control is not.
    const std::string presents = R"(], "openinpresentation": 1, "rect": [0, 0, 9, 9)";
    const std::string label = R"({"box": {"zubclass": "testbox", "id": "l"}})";
    const std::string inner = R"({"box": {"zubclass": "bpatcher", "id": "p", "embed": 1,
        "patcher": {"fileversion": 1, "boxes": [)" +
                              hidden + "]}}}";
    // None of these is worth a warning: nothing inside, a hidden control, a part with a preset of
    // its own, a control that presentation doesn't show, a box that isn't a control, and a hidden
    // control two levels down.
    for (const std::string& boxes :
         {std::string(), hidden, own, control + presents, label, inner}) {
        _jbox* const box = part(boxes);
        send("store", "1");
        EXPECT_EQ(posted(), "");
        object_free(box);
    }
    // The inlet box gives the part an inlet, without which no cord could lead to it.
    _jbox* const box = part(control + R"(, {"box": {"zubclass": "inlet", "id": "i"}})");
    connect(&x->box, 2, box, 0); // it is left out on purpose
    send("store", "1");
    EXPECT_EQ(posted(), "");
    object_free(box);
    part(control);
    send("store", "1");
    EXPECT_NE(posted().find("Controls in other patchers aren't saved"), std::string::npos);
    // The second store stays silent, as the user was told already.
    send("store", "2");
    EXPECT_EQ(posted(), "");

    // Wherever they are seen.
    const std::string shown = R"({"box": {"zubclass": "keeper", "id": "a", "presentation": 1}})";
    // The counterparts of the quiet cases: a control marked for presentation, one two levels down
    // that is visible, and controls beside a label or a hidden one.
    const std::string inside =
        std::string(inner).replace(inner.find(hidden), hidden.size(), control);
    for (const std::string& boxes : {shown + presents, label + ", " + inside,
                                     control + ", " + label, hidden + ", " + control}) {
        // Each round has a patcher and a preset of its own, because a preset that has warned once
        // would say nothing more.
        _jpatcher* const before = std::exchange(p, new_patcher());
        auto* const another = (jpreset*)make("preset", "{}");
        part(boxes);
        object_method_parse(another, "store"_sym, "1", nullptr);
        EXPECT_NE(posted().find("Controls in other patchers aren't saved"), std::string::npos)
            << boxes;
        p = before;
    }
}

// Cords lead to controls anywhere, but a file names those of its own patcher.
TEST_F(Preset, TellsWhenACordReachesAControlElsewhere) {
    _jpatcher* const inner = new_subpatcher(p, "{}", R"({"id": "s"})");
    _jbox* const box = jpatcher_getboxfromid(p, "s"_sym);
    keeper* inside;
    {
        const Making making(inner);
        inside = (keeper*)new_box(inner, R"({"id": "a"})", "keeper");
    }
    keeper* const stranger = add("a");
    // The method added below captures nothing, so it finds the keeper through this static.
    static keeper* s_inside;
    s_inside = inside;
    // Added to this one box and not to its class. When it is asked, it answers with a line for the
    // keeper inside the subpatcher.
    object_addmethod(
        box, (method) + [](void*) { preset_int(s_inside, s_inside->value); }, "preset", 0);
    connect(&x->box, 0, box, 0);
    inside->value = 6;
    send("store", "1");
    EXPECT_NE(posted().find("Controls in other patchers aren't saved"), std::string::npos);
    // Both keepers have the id "a". While the program runs, the preset knows the right one and
    // sets that to 6, and the one beside it must stay at 0. In the record the line gets
    // "<invalid>", since the id would point to the wrong box there.
    inside->value = stranger->value = 0;
    send("int", "1");
    EXPECT_EQ(inside->value, 6);
    EXPECT_EQ(stranger->value, 0);
    EXPECT_EQ(saved_box(&x->box, "preset_data"),
              R"([{"number":1,"data":[5,"<invalid>","keeper","int",6]}])");
    object_free(x); // before what it keeps
    // TearDown works with x, so another one takes its place.
    x = (jpreset*)make("preset", R"({"id": "preset"})");
}

TEST_F(Preset, OutlivesWhatItKeeps) {
    keeper *a = add("a"), *b = add("b");
    a->value = b->value = 1;
    send("store", "1");
    object_free(a);
    object_free(b);
    // Both boxes are gone, and the recall has to pass over their lines without touching them.
    send("int", "1");
    // Undo brings a box back under its id, typing makes another object of it.
    a = add("a");
    // The id is right but the class is another, so this box must not get the value.
    b = add("b", "otherkeeper");
    // The first round finds the new box during the recall, the second one after "loadbang" has
    // looked for it.
    for (int i = 0; i < 2; ++i) {
        a->value = 0;
        send("int", "1");
        EXPECT_EQ(a->value, 1);
        EXPECT_EQ(b->value, 0);
        send("loadbang"); // finds them for good
    }
    object_free(a);
    send("int", "1");
    // Lines without a box stay in the record, so they still work when a box with that id and class
    // returns later.
    EXPECT_NE(saved_box(&x->box).find(R"("data":[5,"a","keeper","int",1,5,"b","keeper","int",1])"),
              std::string::npos)
        << saved_box(&x->box);
}

// Whichever of its boxes are gone, or are others by now, the rest gets back what it had.
TEST_F(Preset, BringsBackAllThatIsLeft) {
    enum Fate { stays, goes, changes };
    const char* const names[] = {"a", "b", "c"};
    // The three digits of the number in base 3 are the fates of a, b and c, which covers all
    // combinations. For 5 these are 0, 1 and 2: a stays, b goes and c changes. The result is
    // "1-0": a has its 1 back, b is missing and c, now of the other class, keeps 0.
    for (int all = 0; all < 27; ++all) {
        const Fate fates[] = {Fate(all / 9), Fate(all / 3 % 3), Fate(all % 3)};
        keeper* boxes[3];
        for (int i = 0; i < 3; ++i) {
            boxes[i] = add(names[i]);
            boxes[i]->value = i + 1;
        }
        send("store", "1");
        std::string expected, found;
        for (int i = 0; i < 3; ++i) {
            if (fates[i] != stays)
                object_free(std::exchange(boxes[i], nullptr));
            if (fates[i] == changes)
                boxes[i] = add(names[i], "otherkeeper");
            if (boxes[i])
                boxes[i]->value = 0;
            expected += fates[i] == stays ? std::to_string(i + 1) : fates[i] == goes ? "-" : "0";
        }
        send("int", "1");
        for (keeper* const each : boxes)
            found += each ? std::to_string(each->value) : "-";
        EXPECT_EQ(found, expected);
        // Each round starts without keepers, as the ids are used again.
        for (keeper* const each : boxes)
            if (each)
                object_free(each);
    }
}

TEST_F(Preset, IsSavedWithThePatcherAndInFiles) {
    const TestFolder folder;
    keeper* const a = add("a");
    a->value = 7;
    send("store", "2");
    a->value = 9;
    send("store", "4");
    const std::string text = saved(p);
    _dictionary* const d = parse(text.c_str());
    void* record = nullptr;
    dictionary_getdictionary(d, "patcher"_sym, &record);
    atom argument;
    atom_setobj(&argument, record);
    auto* const copy = (_jpatcher*)object_new_typed("nobox"_sym, "jpatcher"_sym, 1, &argument);
    // A patcher made from the saved text must save as exactly the same text, slots included.
    EXPECT_EQ(saved(copy), text);
    auto* const other = (jpreset*)jpatcher_getboxfromid(copy, "preset"_sym);
    object_method_typed(other, ps_int, 1, std::vector<atom>{{ATYPE_LONG, {.as_long = 2}}}.data(),
                        nullptr);
    EXPECT_EQ(((keeper*)jpatcher_getboxfromid(copy, "a"_sym))->value, 7);
    object_free(copy);
    object_free(d);

    const std::string file = (folder.folder / "all.zubpresets").string();
    // With a number in front of the path only that slot is written. Reading puts it back at its
    // old place, 4, and the others stay empty after clearall.
    send("write", ("4 \"" + file + "\"").c_str());
    send("clearall");
    send("read", ("\"" + file + "\"").c_str());
    EXPECT_EQ(states(), "---s");
    send("int", "4");
    EXPECT_EQ(a->value, 9);
    send("read", "nowhere.json");
    EXPECT_EQ(posted(), "preset: file nowhere.json not found");

    // The slots stay when somebody changes the file of the patcher.
    auto* const another = (jpreset*)make("preset", "{}");
    object_method_parse(another, "read"_sym, ("\"" + file + "\"").c_str(), nullptr);
    _dictionary* const told = dictionary_new();
    // Slots that were read from a file count as stored by a message, so they are handed on when
    // the patcher is made anew.
    jpreset_appendtold(another, told);
    EXPECT_TRUE(dictionary_hasentry(told, "preset_data"_sym));
    object_free(told);
    object_free(another);
}

// What was stored by hand is an edit of the patcher's file. A newer file replaces it.
TEST_F(Preset, TellsWhatMessagesHaveStoredAndNothingElse) {
    typedef void (*mousemethod)(void*, void*, _pt, long);
    const auto click = [this](long modifiers) { // on the first slot
        ((mousemethod)zgetfn(x, "mousedown"_sym))(x, nullptr, {8, 8}, modifiers);
        ((mousemethod)zgetfn(x, "mouseup"_sym))(x, nullptr, {8, 8}, 0);
    };
    // Lists the slots that the preset would hand on. An entry "told" that is missing leaves the
    // count at 0 and gives "".
    const auto told = [this] {
        _dictionary* const d = dictionary_new();
        jpreset_appendtold(x, d);
        long count = 0;
        atom* slots = nullptr;
        dictionary_getatoms(d, "told"_sym, &count, &slots);
        std::string text;
        for (long i = 0; i < count; ++i)
            text += std::to_string(atom_getlong(slots + i)) + " ";
        object_free(d);
        return text;
    };
    keeper* const a = add("a");
    send("store", "1");
    send("store", "2");
    EXPECT_EQ(told(), "1 2 ");
    // Storing by hand makes slot 1 a part of the patcher's file, so it leaves the list and "2 "
    // remains. Clearing it by a message puts it back on the list, and undo, which returns to what
    // the hand had stored, takes it off again. Clearing by hand doesn't list it either.
    a->value = 5;
    click(MODIFIER_SHIFT);
    EXPECT_EQ(told(), "2 ");
    send("clear", "1");
    EXPECT_EQ(told(), "1 2 ");
    jpatchercontroller_undo(jpatcher_get_controller(p));
    EXPECT_EQ(told(), "2 ");
    click(MODIFIER_SHIFT);
    click(MODIFIER_SHIFT | MODIFIER_OPTION);
    EXPECT_EQ(states(), "-s--");
    EXPECT_EQ(told(), "2 ");
}

// Whoever closes the patcher is asked about them.
TEST_F(Preset, CountsAsEditedWhenMessagesChangeItsSlots) {
    const TestFolder folder;
    const std::string file = '"' + (folder.folder / "all.zubpresets").string() + '"';
    add("a");
    // The rows depend on their order. Clearing slot 2 is no edit because it is empty, and neither
    // is the first clearall, since slot 3 was cleared just before. Reading brings slot 3 back, so
    // the second clearall has something to clear and counts.
    const struct {
        const char* message;
        std::string arguments;
        bool edits;
    } messages[] = {{"store", "3", true},  {"int", "3", false},  {"write", file, false},
                    {"clear", "2", false}, {"clear", "3", true}, {"clearall", "", false},
                    {"read", file, true},  {"bang", "", false},  {"clearall", "", true}};
    for (const auto& each : messages) {
        jpatcher_marksaved(p);
        send(each.message, each.arguments.c_str());
        EXPECT_EQ(jpatcher_getdirty(p) != 0, each.edits) << each.message << " " << each.arguments;
    }
    jpatcher_marksaved(p);
    // While a patcher is loading, what its own messages store must not make it look edited.
    eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_NONE, nullptr, p);
    send("store", "1"); // by a loadbang
    eventcontext_end();
    EXPECT_FALSE(jpatcher_getdirty(p));
}

// A new box would change in the place of one that was deleted before the patcher was saved.
TEST_F(Preset, LeavesNewBoxesAloneWhenItIsOpenedAgain) {
    keeper* const gone = add("obj-1");
    send("store", "1");
    object_free(gone);
    _dictionary* const d = parse(saved(p).c_str());
    void* record = nullptr;
    dictionary_getdictionary(d, "patcher"_sym, &record);
    atom argument;
    atom_setobj(&argument, record);
    auto* const again = (_jpatcher*)object_new_typed("nobox"_sym, "jpatcher"_sym, 1, &argument);
    keeper* added;
    {
        const Making making(again);
        // The record names no id, so the new box gets one from the patcher. It could be "obj-1",
        // the id of the deleted box, which the slot still mentions.
        added = (keeper*)new_box(again, "{}", "keeper");
    }
    added->value = 5;
    atom_setlong(&argument, 1);
    object_method_typed(jpatcher_getboxfromid(again, "preset"_sym), ps_int, 1, &argument, nullptr);
    // The recalled slot held 0, so a change would show here.
    EXPECT_EQ(added->value, 5);
    object_free(again);
    object_free(d);
}

// A new box that only has the name, or nothing but the class, is another one.
TEST_F(Preset, ReachesABoxThatAScriptHasMadeAnew) {
    const auto script = [this](const char* text) {
        object_method_parse(p, "script"_sym, text, nullptr);
    };
    const auto named = [this](const char* name) {
        return (keeper*)jpatcher_getnamedbox(p, gensym(name));
    };
    // Two ways for a script to make a named box. Each is tried from the start, with all boxes of
    // the round deleted at its end.
    for (const char* const make : {"newobject keeper @varname s", "newdefault s 10 10 keeper"}) {
        SCOPED_TRACE(make);
        script(make);
        named("s")->value = 5;
        send("store", "1");
        script("delete s");
        // Two wrong candidates: a box of the right class with another name, and one with the right
        // name but another class. Both must keep their 0.
        script("newobject keeper @varname other");
        script("newobject otherkeeper @varname s");
        send("int", "1");
        EXPECT_EQ(named("other")->value, 0);
        EXPECT_EQ(named("s")->value, 0);
        script("delete s");
        script(make);
        send("int", "1");
        EXPECT_EQ(named("other")->value, 0);
        // The box made by the same script as before has the same name and class, which is enough
        // to get the 5 back although it is a new object.
        EXPECT_EQ(named("s")->value, 5);
        expect_asanew(); // also when the patcher is opened again
        for (const char* const name : {"delete s", "delete other"})
            script(name);
    }
}

// Numbers in a file may be anything.
TEST_F(Preset, ReadsDamagedData) {
    add("a");
    for (const char* data :
         {"[5, \"a\", \"keeper\", \"int\"]", "[0]", "[-3, \"a\", \"keeper\", \"int\", 3]", "[4]",
          "[1e300, 2, 3, 4]", "[5, 1, 2, 3, 4, 999999999, 1, 2, 3]", "[]",
          "[5, \"a\", \"keeper\", \"int\", {\"a\": 1}]"}) {
        auto* const made = (jpreset*)make(
            "preset", (R"({"preset_data": [{"number": 1, "data": )" + std::string(data) +
                       R"(}, {"number": 70000, "data": [0]}, {"number": -1, "data": [0]}, 3]})")
                          .c_str());
        // Of the four entries only slot 1 is possible; 70000 and -1 are out of range, and the bare
        // 3 is no entry at all. The data itself is wrong in various ways, such as a line that
        // claims 5 atoms and has 4, or a negative length.
        EXPECT_LE(made->data->slots.count(), 1);
        if (const presetslot content = made->data->slots.get(1)) {
            for (const atom& each : content->values) // the file's objects are gone by now
                EXPECT_NE(each.type, ATYPE_OBJ);
        }
        // Recalling what is left of the data must not read past its end.
        object_method_parse(made, ps_int, "1", nullptr);
        object_free(made);
    }
}

TEST_F(Preset, TakesTheSlotsOfOldPatchers) {
    keeper* const a = add("old");
    // The collector binds itself to "#X", where the old file's lines are sent. It counts boxes
    // from the newest one, so once the preset exists, the keeper is number 1. The first line
    // therefore gives slot 2 an "int" 44 for the keeper, and the other one, for slot 99999, is
    // dropped.
    void* const collector = vpreset_new(8);
    ASSERT_EQ("#X"_sym->thing, collector);
    // The preset's own box will be number 0.
    object_method_parse(collector, "append"_sym, "2 1 1 13 4 x int 44 \\;", nullptr);
    object_method_parse(collector, "append"_sym, "99999 1 0", nullptr);
    auto* const made = (jpreset*)make("preset", "{}");
    // The new preset has taken the collector over and freed the symbol.
    EXPECT_EQ("#X"_sym->thing, nullptr);
    object_method(made, "loadbang"_sym);
    EXPECT_EQ(jpreset_getstate(made, 2), PRESET_STORED);
    object_method_parse(made, ps_int, "2", nullptr);
    EXPECT_EQ(a->value, 44);
    const std::string once = saved_box(&made->box);
    // The old data is turned into slots once, and another loadbang finds nothing left to do.
    object_method(made, "loadbang"_sym);
    EXPECT_EQ(saved_box(&made->box), once);
}

// A slot without lines was stored, too.
TEST_F(Preset, TakesEachSlotThatACollectorHas) {
    keeper* const a = add("old");
    object* const first = (object*)vpreset_new(8);
    _jbox* const holder = new_textbox(p, "t"); // somebody typed its name
    // Puts the collector where the object of a text box would be, as if its name had been typed
    // there. The box's own object is kept and returned before the collector is freed, since the
    // box would otherwise free it again.
    object* const own = std::exchange(holder->firstin, first);
    void* const second = vpreset_new(8);
    EXPECT_EQ("#X"_sym->thing, second);
    EXPECT_EQ(object_classname(first), "vpreset"_sym);
    holder->firstin = own;
    object_free(first);
    // The first collector must leave the binding alone when it goes, because it belongs to the
    // second one by then.
    EXPECT_EQ("#X"_sym->thing, second);
    // A line begins with the number of an object; the next three atoms say nothing any more.
    for (const char* const line : {"1 0", "0 1 2 13 4 x int 40 \\;", "-1 1 2 13 4 x int 41 \\;",
                                   "7", "2048 1 2 13 4 x int 42 \\;", "2049 1 2 13 4 x int 43 \\;",
                                   "3 1 2 13 4 x int 44 \\; 9 13 4 x int 45 \\; 2 13 4 x \\; 2 13",
                                   "3 1 4 x int 46 \\;", "3 1 2 13 4 x tune 47 low"})
        object_method_parse(second, "append"_sym, line, nullptr);
    // The same kind of content as atoms, where the end of a line is an atom of its own type and
    // not a symbol. It holds two lines for slot 4, and the last one ends without a separator.
    atom separated[] = {
        long_atom(4),       long_atom(0),     long_atom(2),        long_atom(13),
        long_atom(4),       symbol_atom("x"), symbol_atom("tune"), typed_atom(ATYPE_SEMI, 0),
        long_atom(2),       long_atom(13),    long_atom(4),        symbol_atom("x"),
        symbol_atom("int"), long_atom(48)};
    object_method_typed(second, "append"_sym, (long)std::size(separated), separated, nullptr);
    auto* const made = (jpreset*)make("preset", "{}");
    EXPECT_EQ("#X"_sym->thing, nullptr);
    EXPECT_EQ(made->data->slots.count(), 2048);
    object_method(made, "loadbang"_sym);
    // The keeper is number 2, behind the new preset and the text box. In slot 3 the line for
    // number 9 finds no box, and the one without a message is dropped. The "2 13" at the end of
    // one append goes on with "4 x int 46" in the next, so this line counts as well. Slots 0, -1
    // and 2049 are out of range.
    EXPECT_EQ(saved_box(&made->box, "preset_data"),
              R"([{"number":1,"data":[0]},{"number":3,"data":[5,"old","keeper","int",44,)"
              R"(5,"old","keeper","int",46,6,"old","keeper","tune",47,"low"]},)"
              R"({"number":4,"data":[4,"old","keeper","tune",5,"old","keeper","int",48]},)"
              R"({"number":2048,"data":[5,"old","keeper","int",42]}])");
    // Taking the slots over sends nothing to the boxes.
    EXPECT_EQ(a->value, 0);
    void* const unused = vpreset_new(1);
    object_free(unused);
    EXPECT_EQ("#X"_sym->thing, nullptr);
}

// --- Files that people choose

static std::string s_asked;
static const char* s_chosen; // null: cancelled
// The dialogs below are plain functions without captures, so the folder, the chosen name and the
// notes are static.
static t_pathid s_folder;

// A file type is four characters in one number, the first in the highest byte: 0x4A534F4E is
// "JSON".
static std::string type_name(uint32_t type) {
    return {char(type >> 24), char(type >> 16), char(type >> 8), char(type)};
}

TEST_F(Preset, AsksForAFileWhereNoneIsNamed) {
    const TestFolder folder;
    s_folder = folder.id();
    const KeptDesktop desktop;
    // Stands in for the dialog. It notes what it was asked, fills in the chosen name and folder,
    // and returns a value other than 0 when the user cancels.
    g_desktop.savefile = [](char* name, short* path, uint32_t*, const uint32_t* types, long count,
                            short, const char* proposed, const char*, const char*, long) -> long {
        s_asked += "save " + std::string(proposed) + " " + std::to_string(count) + " " +
                   type_name(*types) + "\n";
        if (s_chosen)
            strcpy(name, s_chosen);
        *path = s_folder;
        return !s_chosen;
    };
    g_desktop.getfile = [](char* name, short* path, uint32_t* type, const uint32_t* types,
                           long count, short, const char*, const char*) -> long {
        s_asked += "open " + std::to_string(count) + " " + type_name(*types) + "\n";
        if (s_chosen)
            strcpy(name, s_chosen);
        *path = s_folder;
        *type = s_chosen && std::string(s_chosen).ends_with(".old") ? filetype("PrsT")
                                                                    : filetype("JSON");
        return !s_chosen;
    };
    keeper* const a = add("a");
    for (const long slot : {1, 2, 3}) {
        a->value = slot * 10;
        send("store", std::to_string(slot).c_str());
    }
    s_chosen = nullptr;
    // A missing name, a number alone and an empty name all lead to the dialog. It is cancelled
    // here, so no file may appear.
    for (const char* const arguments : {"", "2", "\"\""})
        send("write", arguments);
    EXPECT_EQ(std::exchange(s_asked, ""), "save untitled.zubpresets 1 JSON\n"
                                          "save untitled.zubpresets 1 JSON\n"
                                          "save untitled.zubpresets 1 JSON\n");
    EXPECT_EQ(folder.listing(), "");
    s_chosen = "two.zubpresets";
    send("write", "2");
    s_chosen = "all.zubpresets";
    send("write");
    EXPECT_EQ(folder.listing(), "all.zubpresets two.zubpresets");
    s_asked.clear();

    send("clearall");
    s_chosen = nullptr;
    send("read");
    EXPECT_EQ(states(), "----");
    s_chosen = "two.zubpresets";
    send("read");
    EXPECT_EQ(states(), "-s--");
    s_chosen = "all.zubpresets";
    send("read", "3"); // whatever number stands there
    EXPECT_EQ(states(), "sss-");
    EXPECT_EQ(recalled(), "1: a 10, 2: a 20, 3: a 30, ");
    // Three reads have asked since the notes were cleared, the cancelled one included, and each
    // must ask for the same types.
    const std::string any = s_asked.substr(0, s_asked.find('\n') + 1);
    EXPECT_EQ(std::exchange(s_asked, ""), any + any + any);
    EXPECT_NE(any, "open 1 PrsT\n");
    EXPECT_EQ(posted(), "");

    send("name", "PrsT"); // asks for files of this type
    s_chosen = "some.old";
    send("read");
    EXPECT_EQ(std::exchange(s_asked, ""), "open 1 PrsT\n");
    EXPECT_EQ(posted(), "importing old preset files not implemented");
    folder.write("damaged.zubpresets", "{");
    s_chosen = "damaged.zubpresets";
    send("read");
    EXPECT_NE(posted().find("preset: can't read damaged.zubpresets"), std::string::npos);
    // The file can be parsed but has no list of slots. It must leave the present slots and the
    // current one as they are.
    folder.write("other.zubpresets", R"({"preset_data": 5})");
    s_chosen = "other.zubpresets";
    send("read");
    EXPECT_EQ(states(), "ssc-");

    // The box may be gone when the dialog closes.
    static jpreset* s_brief;
    for (const char* const message : {"read", "write"}) {
        s_brief = (jpreset*)make("preset", "{}");
        // The dialog frees the very box that opened it, as may happen when the user closes the
        // patcher meanwhile. On its return the preset must notice that and stop before it touches
        // its own data.
        g_desktop.getfile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                               const char*, const char*) -> long {
            object_free(s_brief);
            strcpy(name, "all.zubpresets");
            *path = s_folder;
            return 0;
        };
        g_desktop.savefile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                                const char*, const char*, const char*, long) -> long {
            object_free(s_brief);
            strcpy(name, "late.zubpresets");
            *path = s_folder;
            return 0;
        };
        object_method_parse(s_brief, gensym(message), "", nullptr);
    }
    // The file was chosen, but with the box gone nothing is written.
    EXPECT_EQ(folder.read("late.zubpresets"), "(none)");
    EXPECT_EQ(posted(), "");
}

// --- Somebody else keeps the slots

struct storage {
    _jbox box;
};
static std::string s_told;
// The slots that the storage claims to have. Tests set this list themselves; "store" adds to it,
// but "delete" takes nothing away.
static std::vector<long> s_used;
static zubclass* s_storage_class;

static void* storage_new(symbol*, long argc, atom* argv) {
    auto* const x = (storage*)object_alloc(s_storage_class);
    jbox_new(&x->box, boxflag_drawfirstin, argc, argv);
    x->box.firstin = &x->box.header;
    jbox_ready(&x->box);
    return x;
}

// Notes each message instead of acting on it, so a test can compare exactly what the preset has
// passed on.
static void storage_anything(storage*, symbol* message, long argc, atom* argv) {
    s_told += std::string(message->name) + (argc ? " " + describe(argc, argv) : "") + "; ";
    if (message == "store"_sym)
        s_used.push_back(atom_getlong(argv));
}

static void storage_int(storage* x, long n) {
    atom a;
    atom_setlong(&a, n);
    storage_anything(x, ps_int, 1, &a);
}

// Gives a new array to the caller. The additional element keeps the size above 0 when there are no
// slots.
static long storage_used(storage*, long* count, atom** atoms) {
    *count = (long)s_used.size();
    *atoms = (atom*)sysmem_newptr((s_used.size() + 1) * sizeof(atom));
    for (size_t i = 0; i < s_used.size(); ++i)
        atom_setlong(*atoms + i, s_used[i]);
    return 0;
}

// Covers three kinds of answer: a name for slot 3, an empty symbol for slot 2 and null for the
// others. The preset must treat the last two alike, as no name.
static symbol* storage_slotname(storage*, long slot) {
    return slot == 3 ? "verse"_sym : slot == 2 ? ps_ : nullptr;
}

static void make_storageclass() {
    if (!s_storage_class) {
        zubclass* const c = class_new("teststorage", (method)storage_new, (method)jbox_free,
                                      sizeof(storage), nullptr, ATYPE_GIMME, 0);
        c->flags |= CLASS_FLAG_NEWDICTIONARY;
        jbox_initclass(c, 0);
        class_addmethod(c, (method)storage_int, "int", ATYPE_LONG, 0);
        class_addmethod(c, (method)storage_anything, "anything", ATYPE_GIMME, 0);
        class_addmethod(c, (method)storage_used, "usedslotlist", ATYPE_CANT, 0);
        class_addmethod(c, (method)storage_slotname, "slotname_get", ATYPE_CANT, 0);
        class_register("box"_sym, c);
        s_storage_class = c;
    }
}

TEST_F(Preset, HandsItsSlotsToAStorage) {
    make_storageclass();
    s_told.clear();
    s_used = {3};
    _jbox* const kept = make("teststorage", R"({"varname": "states"})");
    object_attr_setsym(x, "pattrstorage"_sym, "states"_sym);
    // The preset looks for its storage from the queue, so the name has no effect before this runs.
    sched_dequeue();
    EXPECT_EQ(states(), "--s-");
    send("store", "1");
    send("int", "3");
    send("clear", "3");
    send("clearall");
    // The messages go to the storage under its own words: clear becomes "delete", with the slot
    // or, for all slots, without one.
    EXPECT_EQ(s_told, "store l1; int l3; delete l3; delete; ");
    const std::string text = saved_box(&x->box);
    EXPECT_NE(text.find(R"("pattrstorage":"states")"), std::string::npos);
    EXPECT_EQ(text.find("preset_data"), std::string::npos);
    object_free(kept);
    // The storage is gone, and the preset must not send to it any more.
    send("int", "3");
    EXPECT_EQ(states(), "----");
    // Another one takes its place, as when it comes back by undo.
    typedef void (*mousemethod)(void*, void*, _pt, long);
    // Once the recall comes by message and once by a click at x = 32, which is slot 3. Either way
    // the preset has to find the new storage by itself, as the queue isn't run in between.
    for (const bool clicked : {false, true}) {
        _jbox* const again = make("teststorage", R"({"varname": "states"})");
        s_told.clear();
        if (clicked)
            ((mousemethod)zgetfn(x, "mousedown"_sym))(x, nullptr, {32, 8}, 0);
        else
            send("int", "3");
        EXPECT_EQ(s_told, "int l3; ");
        ((mousemethod)zgetfn(x, "mouseup"_sym))(x, nullptr, {32, 8}, 0);
        object_free(again);
    }
}

TEST_F(Preset, RedoBringsASlotBackThatAStorageHidMeanwhile) {
    make_storageclass();
    s_used.clear();
    typedef void (*mousemethod)(void*, void*, _pt, long);
    void* const controller = jpatcher_get_controller(p);
    add("a")->value = 5;
    ((mousemethod)zgetfn(x, "mousedown"_sym))(x, nullptr, {8, 8}, MODIFIER_SHIFT);
    ((mousemethod)zgetfn(x, "mouseup"_sym))(x, nullptr, {8, 8}, 0);
    _jbox* const kept = make("teststorage", R"({"varname": "states"})");
    const auto name_storage = [this](const char* name) {
        object_attr_setsym(x, "pattrstorage"_sym, gensym(name));
        sched_dequeue();
    };
    name_storage("states");
    // Undone while the storage's slots are shown, so this works on the preset's own slot, which
    // can't be seen at this moment. When the storage is given up, redo must find the step complete
    // and bring the 5 back.
    jpatchercontroller_undo(controller);
    name_storage("");
    jpatchercontroller_redo(controller);
    EXPECT_EQ(recalled(), "1: a 5, ");
    object_free(kept);
}

// It may come later, or never: the record that makes the box anew has the slots.
TEST_F(Preset, KeepsItsSlotsWhileItsStorageIsMissing) {
    // The attribute is offered to the user only if it means something: not when no storage class
    // exists, but still when a name was set, so that it can be removed.
    const auto is_shown = [this] { return object_attr_inspectable(x, "pattrstorage"_sym) != 0; };
    EXPECT_FALSE(is_shown()) << "no program has such a class";
    object_attr_setsym(x, "pattrstorage"_sym, "nowhere"_sym);
    sched_dequeue();
    EXPECT_TRUE(is_shown());
    typedef void (*mousemethod)(void*, void*, _pt, long);
    add("a")->value = 5;
    ((mousemethod)zgetfn(x, "mousedown"_sym))(x, nullptr, {8, 8}, MODIFIER_SHIFT);
    ((mousemethod)zgetfn(x, "mouseup"_sym))(x, nullptr, {8, 8}, 0);
    // The name leads nowhere, so the preset keeps its own slots and must save them beside the
    // name.
    const std::string record = saved_box(&x->box);
    EXPECT_NE(record.find("nowhere"), std::string::npos);
    object_free(x);
    x = (jpreset*)make("preset", record.c_str());
    EXPECT_EQ(recalled(), "1: a 5, ");
    object_attr_setsym(x, "pattrstorage"_sym, ps_);
    sched_dequeue();
    EXPECT_FALSE(is_shown());
}

// A placeholder stands where the storage was. The slots stay until the storage has others there.
TEST_F(Preset, KeepsItsSlotsBesideThePlaceholderOfItsStorage) {
    make_storageclass();
    s_used = {};
    _dictionary* const placeholder = parse(R"({"varname": "states"})");
    _jbox* const missing = jpatcher_makejuibogus(p, "no such storage"_sym, placeholder);
    object_free(placeholder);
    ASSERT_TRUE(missing && missing->bogus);
    // The placeholder answers to the name of the storage, so finding a box isn't enough. The
    // preset also has to see that it is no real storage.
    ASSERT_EQ(jpatcher_resolvebox(p, "states"_sym, nullptr), missing);
    posted();
    object_attr_setsym(x, "pattrstorage"_sym, "states"_sym);
    sched_dequeue();
    keeper* const a = add("a");
    for (long slot = 1; slot <= 3; ++slot) {
        a->value = slot;
        send("store", std::to_string(slot).c_str());
    }
    EXPECT_EQ(states(), "sss-");
    const std::string record = saved_box(&x->box);
    object_free(x);
    // The placeholder goes before the storage is made, since both use the same name.
    object_free(missing);
    _jbox* const storage = make("teststorage", R"({"varname": "states"})");
    x = (jpreset*)make("preset", record.c_str());
    sched_dequeue();
    EXPECT_EQ(states(), "----") << "there it is";
    // The storage is empty and so is the display, but the preset's own three slots are still in
    // its record.
    EXPECT_EQ(saved_box(&x->box), record);
    send("store", "1");
    send("clear", "3");
    const std::string then = saved_box(&x->box);
    object_free(x);
    object_free(storage);
    x = (jpreset*)make("preset", then.c_str());
    // Storing slot 1 and clearing slot 3 went to the storage, which now has its say about both, so
    // the preset has dropped its own versions. Slot 2 was not touched and remains.
    EXPECT_EQ(recalled(), "2: a 2, ");
}

// It may hold any slots, and change them itself.
TEST_F(Preset, ShowsWhatTheStorageHas) {
    make_storageclass();
    keeper* const a = add("a");
    a->value = 5;
    send("store", "4"); // its own
    // The storage may list anything in any order. 0, -2 and 2049 lie outside the slots of a preset
    // and are passed over.
    s_used = {3, 0, -2, 2048, 2049, 2};
    _jbox* const kept = make("teststorage", R"({"varname": "my states"})");
    object_attr_setsym(x, "pattrstorage"_sym, "nowhere"_sym);
    sched_dequeue();
    EXPECT_EQ(states(), "---s") << "there is none yet";
    object_attr_setsym(x, "pattrstorage"_sym, "my states"_sym);
    sched_dequeue();
    EXPECT_EQ(states(), "-ss-");
    for (const auto& [slot, state] : {std::pair(2048L, PRESET_STORED),
                                      {2049L, PRESET_EMPTY},
                                      {0L, PRESET_EMPTY},
                                      {-2L, PRESET_EMPTY}})
        EXPECT_EQ(jpreset_getstate(x, slot), state) << slot;
    EXPECT_EQ(jpreset_slotname(x, 3), "verse"_sym);
    EXPECT_EQ(jpreset_slotname(x, 2), nullptr);
    EXPECT_EQ(jpreset_slotname(x, 1), nullptr);

    const NotedWindows windows;
    NotedWindows::frame(show(p));
    s_told.clear();
    send("int", "2");
    send("bang");
    send("int", "1");   // which is empty
    // 0 stands for the current slot, here 2, and the storage is told the real number. The recall
    // of slot 1 before it isn't passed on, as the storage has nothing there.
    send("store", "0"); // the current one
    send("read", "5 song.json");
    send("write", "verse.json");
    send("clear", "0");
    EXPECT_EQ(std::exchange(s_told, ""), "int l2; int l2; store l2; read l5 ssong.json; "
                                         "write sverse.json; delete l2; ");
    // Lets the time and the queues run in which a redraw would happen, and tells whether the
    // preset was drawn. The first call below only uses up what is still waiting.
    const auto redrawn = [this] {
        pass_time(20);
        sched_dequeue();
        sysqelem_dequeue();
        return notified().find("box redraw preset") != std::string::npos;
    };
    redrawn();
    s_used = {1};
    // The same notice comes from two senders. From the keeper it must change nothing, and from the
    // storage the preset reads the list of slots again and redraws.
    for (void* const sender : {(void*)a, (void*)kept}) { // the first is none of its business
        object_notify(sender, "slot_modified"_sym, nullptr);
        EXPECT_EQ(states(), sender == kept ? "s---" : "-ss-");
        EXPECT_EQ(redrawn(), sender == kept);
    }

    // By hand: what it stores is its own business, and no step.
    typedef void (*mousemethod)(void*, void*, _pt, long);
    void* const view = jpatcher_get_firstview(p);
    ((mousemethod)zgetfn(x, "mousedown"_sym))(x, view, {20, 8}, MODIFIER_SHIFT);
    EXPECT_EQ(states(), "sp--");
    ((mousemethod)zgetfn(x, "mouseup"_sym))(x, view, {20, 8}, MODIFIER_SHIFT);
    EXPECT_EQ(s_told, "store l2; ");
    EXPECT_EQ(states(), "sc--");
    // The storage keeps what was stored, so the patcher has nothing that it could undo.
    EXPECT_FALSE(jpatchercontroller_canundo(jpatcher_get_controller(p)));

    // It stays the same one under another name.
    object_attr_setsym(kept, "varname"_sym, "others"_sym);
    send("int", "1");
    EXPECT_EQ(std::exchange(s_told, ""), "store l2; int l1; ");
    // Its own slots are there again when it has no storage any more.
    object_attr_setsym(x, "pattrstorage"_sym, ps_);
    sched_dequeue();
    EXPECT_EQ(states(), "---s");
    object_free(kept);
    EXPECT_EQ(recalled(), "4: a 5, ");
}

// Beside the slot under the mouse: where pictures with and without the text differ.
TEST_F(Preset, NamesASlotAsTheStorageDoes) {
    make_storageclass();
    s_used = {3};
    make("teststorage", R"({"varname": "states"})");
    void* const view = show(p);
    object_attr_setlong(view, "locked"_sym, 1);
    // Paints the preset into a picture of its own, with the text either opaque or fully
    // transparent. Everything else is the same in both, so the pixels that differ belong to the
    // text. The caller has to destroy the surface.
    const auto look = [&](bool labelled, int width) {
        x->textcolor.alpha = labelled;
        t_jsurface* const surface = jgraphics_image_surface_create(SURFACE_ARGB, width, 40);
        canvas = jgraphics_create(surface);
        object_method(x, "paint"_sym, view);
        jgraphics_destroy(std::exchange(canvas, nullptr));
        return surface;
    };
    // Rounded to whole steps of 255, so that tiny differences in the arithmetic don't count as a
    // change.
    const auto pixel = [](t_jsurface* surface, long column, long row) {
        _jrgba color;
        jgraphics_image_surface_get_pixel(surface, column, row, &color);
        return std::array{std::lround(color.red * 255), std::lround(color.green * 255),
                          std::lround(color.blue * 255)};
    };
    object_attr_setparse(x, "textcolor"_sym, "1. 1. 1. 1.");
    object_attr_setparse(x, "bgcolor"_sym, "0. 0.5 1. 1.");
    object_attr_setsym(x, "pattrstorage"_sym, "states"_sym);
    sched_dequeue();
    x->data->hovered = 3;
    // Slot 3 begins at 4 + 2 * 12 = 28 and is 8 wide, so with the gap a text at its right begins
    // at 40. In a box of 66 that leaves 66 - 2 - 40 = 24 for it. A box of 52 has too little room
    // there, and the text goes to the left, from 2 to 24, which is the gap before 28.
    constexpr double gap = 4, frame = 2;
    struct Place {
        double x, y, width, height;
    };
    const struct {
        const char* where;
        int width;
        Place (*place)(double width, double height); // of a text of this size
    } cases[] = {
        {"beside the slot", 148,
         [](double w, double h) {
             return Place{4 + 2 * 12 + 8 + gap, 4, w, h};
         }},
        {"cut at the right", 66,
         [](double, double h) {
             return Place{4 + 2 * 12 + 8 + gap, 4, 66 - 2 - 40, h};
         }},
        {"cut at the left", 52,
         [](double, double h) {
             return Place{2, 4, 28 - gap - 2, h};
         }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.where);
        const _rect rect{0, 0, (double)c.width, 40};
        jbox_set_patching_rect(&x->box, &rect);
        t_jfont* const font = jbox_createfont(x);
        double width = 0, height = 0;
        // Measured with the font that the box itself makes, so the expected size follows whatever
        // font the system has.
        jfont_text_measure(font, "3: verse", &width, &height);
        jfont_destroy(font);
        const Place expected = c.place(width, height);
        t_jsurface *const with = look(true, c.width), *const without = look(false, c.width);
        // The borders start reversed and are widened by each pixel that differs. If no text was
        // drawn, they stay reversed and the checks below fail.
        int left = c.width, top = 40, right = 0, bottom = 0;
        for (int row = 0; row < 40; ++row)
            for (int column = 0; column < c.width; ++column)
                if (pixel(with, column, row) != pixel(without, column, row)) {
                    left = std::min(left, column);
                    right = std::max(right, column + 1);
                    top = std::min(top, row);
                    bottom = std::max(bottom, row + 1);
                }
        // The label has a frame of 2 on each side, cut at the borders of the box. One pixel of
        // tolerance allows for edges that fall between pixels.
        EXPECT_NEAR(left, std::max(expected.x - frame, 0.), 1);
        EXPECT_NEAR(top, std::max(expected.y - frame, 0.), 1);
        EXPECT_NEAR(right, std::min(expected.x + expected.width + frame, (double)c.width), 1);
        EXPECT_NEAR(bottom, std::min(expected.y + expected.height + frame, 40.), 1);
        jgraphics_surface_destroy(with);
        jgraphics_surface_destroy(without);
    }
    x->data->hovered = 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
