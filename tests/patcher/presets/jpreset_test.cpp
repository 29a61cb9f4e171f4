#include "kernel/object/header.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/presets/jpreset.h"
#include "patcher/presets/preset.h"
#include "patcher/saving/patcherfile.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/textbox.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/receiver.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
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

// A box that keeps a number, as two classes.
struct keeper {
    _jbox box;
    long value;
};

static zubclass* s_keeper_classes[2];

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

static void keeper_preset(keeper* x) {
    preset_int(x, x->value);
}

static void keeper_int(keeper* x, long value) {
    x->value = value;
}

class Preset : public CordTest {
protected:
    void SetUp() override {
        CordTest::SetUp();
        if (!s_keeper_classes[0]) {
            make_class(0, "keeper", (method)keeper_new<0>);
            make_class(1, "otherkeeper", (method)keeper_new<1>);
        }
        p = new_patcher();
        x = (jpreset*)make("preset", R"({"id": "preset", "patching_rect": [0, 0, 100, 40]})");
    }
    void TearDown() override {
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
    void send(const char* message, const char* arguments = "") {
        object_method_parse(x, gensym(message), arguments, nullptr);
    }
    // The states of the first slots: "-" empty, "s" stored, "c" current, "p" pressed.
    std::string states(long count = 4) const {
        std::string text;
        for (long n = 1; n <= count; ++n)
            text += "-scp"[jpreset_getstate(x, n)];
        return text;
    }

    // Whatever was done to it, it is what its record makes.
    void expect_asanew() {
        const presetdata& d = *x->data;
        EXPECT_FALSE(d.busy || d.storing || d.pressed);
        const std::string record = saved_box(&x->box), left = recalled();
        object_free(x);
        x = (jpreset*)make("preset", record.c_str());
        EXPECT_EQ(saved_box(&x->box), record);
        EXPECT_EQ(recalled(), left);
    }
    // What each slot brings back: "1: a 5 b 6, ".
    std::string recalled() {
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
    const _rect rect{0, 0, 100, 40}; // 8 columns and 3 rows
    const struct {
        double x, y;
        long slot;
    } cases[] = {{0, 0, 1},  {4, 4, 1},    {15.9, 15, 1}, {16, 4, 2},  {99, 4, 8},
                 {4, 16, 9}, {99, 39, 24}, {-5, 500, 17}, {50, 30, 20}};
    for (const auto& c : cases)
        EXPECT_EQ(jpreset_slotat(x, rect, {c.x, c.y}), c.slot) << c.x << ' ' << c.y;
    EXPECT_EQ(jpreset_slotat(x, {0, 0, 3, 3}, {2, 2}), 1);
    EXPECT_EQ(jpreset_slotat(x, {0, 0, 1e30, 1e30}, {16, 4}), 2);
    EXPECT_EQ(jpreset_slotat(x, {0, 0, 1e9, 40}, {1e9, 4}), 2048) << "more than it can ever draw";
}

TEST_F(Preset, StoresAndBringsBack) {
    keeper *a = add("a"), *b = add("b");
    a->value = 1;
    b->value = 5'000'000'000;
    send("store", "0"); // the first one
    EXPECT_EQ("_preset"_sym->thing, nullptr);
    EXPECT_EQ(states(), "c---");
    a->value = 2;
    send("store", "3");
    send("store", "2049");
    send("store", "-1");
    EXPECT_EQ(states(), "c-s-");
    send("int", "2"); // nothing there
    EXPECT_EQ(a->value, 2);
    a->value = b->value = 0;
    send("int", "1");
    EXPECT_EQ(a->value, 1);
    EXPECT_EQ(b->value, 5'000'000'000);
    send("float", "3.9");
    EXPECT_EQ(a->value, 2);
    EXPECT_EQ(states(), "s-c-");
    a->value = 0;
    send("bang");
    EXPECT_EQ(a->value, 2);
    send("clear", "2049");
    send("clear", "3");
    EXPECT_EQ(states(), "s---");
    send("clearall");
    EXPECT_EQ(states(), "----");
}

TEST_F(Preset, MarksTheSlotThatWasStoredByHand) {
    typedef void (*mousemethod)(void*, void*, _pt, long);
    receiver *const stored = receiver_new("stored"), *const recalled = receiver_new("recalled");
    outlet_add(x->stored, stored);
    outlet_add(x->recalled, recalled);
    heard();
    add("a");
    const auto press = [this](double column, long modifiers) {
        const _pt place{8 + column * 12, 8};
        ((mousemethod)zgetfn(x, "mousedown"_sym))(x, nullptr, place, modifiers);
        ((mousemethod)zgetfn(x, "mouseup"_sym))(x, nullptr, place, 0);
    };
    press(0, MODIFIER_SHIFT);
    press(2, MODIFIER_SHIFT);
    EXPECT_EQ(states(), "s-c-");
    press(0, 0);
    EXPECT_EQ(heard(), "stored: int 1\nstored: int 3\nrecalled: int 1");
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
        a->value = 0;
        send("int", "1");
        return a->value;
    };
    void* const controller = jpatcher_get_controller(p);
    a->value = 1;
    press(MODIFIER_SHIFT);
    a->value = 2;
    press(MODIFIER_SHIFT);
    press(MODIFIER_SHIFT); // the same again is no step
    press(MODIFIER_SHIFT | MODIFIER_OPTION);
    EXPECT_EQ(states(1), "-");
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

TEST_F(Preset, AsksWhomItsCordsSay) {
    keeper *a = add("a"), *b = add("b");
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

// The boxes that have the same ids in another patcher are others.
TEST_F(Preset, KnowsNobodyWhereItIsPastedAlone) {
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
    p = other;
    make("preset", R"({"id": "preset"})"); // so that the pasted one gets another id
    keeper* const stranger = add("a");
    p = own;
    const auto recall = [](jpreset* preset) {
        ASSERT_TRUE(preset);
        object_method_parse(preset, "int"_sym, "1", nullptr);
    };
    stranger->value = 1;
    jpreset* const alone = pasted(other, {symbol_atom("preset")}, own);
    recall(alone);
    EXPECT_EQ(stranger->value, 1);
    EXPECT_EQ(jpreset_getstate(alone, 1), PRESET_EMPTY);
    object_free(alone);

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
    const auto part = [this](const std::string& boxes) {
        return make(
            "bpatcher",
            (R"({"embed": 1, "patcher": {"fileversion": 1, "boxes": [)" + boxes + "]}}").c_str());
    };
    const std::string control = R"({"box": {"zubclass": "keeper", "id": "a"}})";
    const std::string hidden = R"({"box": {"zubclass": "keeper", "id": "a", "hidden": 1}})";
    const std::string own = control + R"(, {"box": {"zubclass": "preset", "id": "b"}})";
    add("a");
    for (const std::string& boxes : {std::string(), hidden, own}) {
        _jbox* const box = part(boxes);
        send("store", "1");
        EXPECT_EQ(posted(), "");
        object_free(box);
    }
    _jbox* const box = part(control + R"(, {"box": {"zubclass": "inlet", "id": "i"}})");
    connect(&x->box, 2, box, 0); // it is left out on purpose
    send("store", "1");
    EXPECT_EQ(posted(), "");
    object_free(box);
    part(control);
    send("store", "1");
    EXPECT_NE(posted().find("Controls in other patchers aren't saved"), std::string::npos);
    send("store", "2");
    EXPECT_EQ(posted(), "");
}

TEST_F(Preset, OutlivesWhatItKeeps) {
    keeper *a = add("a"), *b = add("b");
    a->value = b->value = 1;
    send("store", "1");
    object_free(a);
    object_free(b);
    send("int", "1");
    // Undo brings a box back under its id, typing makes another object of it.
    a = add("a");
    b = add("b", "otherkeeper");
    for (int i = 0; i < 2; ++i) {
        a->value = 0;
        send("int", "1");
        EXPECT_EQ(a->value, 1);
        EXPECT_EQ(b->value, 0);
        send("loadbang"); // finds them for good
    }
    object_free(a);
    send("int", "1");
    EXPECT_NE(saved_box(&x->box).find(R"("data":[5,"a","keeper","int",1,5,"b","keeper","int",1])"),
              std::string::npos)
        << saved_box(&x->box);
}

// Whichever of its boxes are gone, or are others by now, the rest gets back what it had.
TEST_F(Preset, BringsBackAllThatIsLeft) {
    enum Fate { stays, goes, changes };
    const char* const names[] = {"a", "b", "c"};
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
    EXPECT_EQ(saved(copy), text);
    auto* const other = (jpreset*)jpatcher_getboxfromid(copy, "preset"_sym);
    object_method_typed(other, ps_int, 1, std::vector<atom>{{ATYPE_LONG, {.as_long = 2}}}.data(),
                        nullptr);
    EXPECT_EQ(((keeper*)jpatcher_getboxfromid(copy, "a"_sym))->value, 7);
    object_free(copy);
    object_free(d);

    const std::string file = (folder.folder / "all.zubpresets").string();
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
    jpreset_appendtold(another, told);
    EXPECT_TRUE(dictionary_hasentry(told, "preset_data"_sym));
    object_free(told);
    object_free(another);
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
        added = (keeper*)new_box(again, "{}", "keeper");
    }
    added->value = 5;
    atom_setlong(&argument, 1);
    object_method_typed(jpatcher_getboxfromid(again, "preset"_sym), ps_int, 1, &argument, nullptr);
    EXPECT_EQ(added->value, 5);
    object_free(again);
    object_free(d);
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
        EXPECT_LE(made->data->slots.count(), 1);
        if (const presetslot content = made->data->slots.get(1)) {
            for (const atom& each : content->values) // the file's objects are gone by now
                EXPECT_NE(each.type, ATYPE_OBJ);
        }
        object_method_parse(made, ps_int, "1", nullptr);
        object_free(made);
    }
}

TEST_F(Preset, TakesTheSlotsOfOldPatchers) {
    keeper* const a = add("old");
    void* const collector = vpreset_new(8);
    ASSERT_EQ("#X"_sym->thing, collector);
    // The preset's own box will be number 0.
    object_method_parse(collector, "append"_sym, "2 1 1 13 4 x int 44 \\;", nullptr);
    object_method_parse(collector, "append"_sym, "99999 1 0", nullptr);
    auto* const made = (jpreset*)make("preset", "{}");
    EXPECT_EQ("#X"_sym->thing, nullptr);
    object_method(made, "loadbang"_sym);
    EXPECT_EQ(jpreset_getstate(made, 2), PRESET_STORED);
    object_method_parse(made, ps_int, "2", nullptr);
    EXPECT_EQ(a->value, 44);
    const std::string once = saved_box(&made->box);
    object_method(made, "loadbang"_sym);
    EXPECT_EQ(saved_box(&made->box), once);
}

// --- Somebody else keeps the slots

struct storage {
    _jbox box;
};
static std::string s_told;
static std::vector<long> s_used;
static zubclass* s_storage_class;

static void* storage_new(symbol*, long argc, atom* argv) {
    auto* const x = (storage*)object_alloc(s_storage_class);
    jbox_new(&x->box, boxflag_drawfirstin, argc, argv);
    x->box.firstin = &x->box.header;
    jbox_ready(&x->box);
    return x;
}

static void storage_anything(storage*, symbol* message, long argc, atom* argv) {
    s_told +=
        std::string(message->name) + (argc ? " " + std::to_string(atom_getlong(argv)) : "") + "; ";
    if (message == "store"_sym)
        s_used.push_back(atom_getlong(argv));
}

static void storage_int(storage* x, long n) {
    atom a;
    atom_setlong(&a, n);
    storage_anything(x, ps_int, 1, &a);
}

static long storage_used(storage*, long* count, atom** atoms) {
    *count = (long)s_used.size();
    *atoms = (atom*)sysmem_newptr((s_used.size() + 1) * sizeof(atom));
    for (size_t i = 0; i < s_used.size(); ++i)
        atom_setlong(*atoms + i, s_used[i]);
    return 0;
}

TEST_F(Preset, HandsItsSlotsToAStorage) {
    if (!s_storage_class) {
        zubclass* const c = class_new("teststorage", (method)storage_new, (method)jbox_free,
                                      sizeof(storage), nullptr, ATYPE_GIMME, 0);
        c->flags |= CLASS_FLAG_NEWDICTIONARY;
        jbox_initclass(c, 0);
        class_addmethod(c, (method)storage_int, "int", ATYPE_LONG, 0);
        class_addmethod(c, (method)storage_anything, "anything", ATYPE_GIMME, 0);
        class_addmethod(c, (method)storage_used, "usedslotlist", ATYPE_CANT, 0);
        class_register("box"_sym, c);
        s_storage_class = c;
    }
    s_used = {3};
    _jbox* const kept = make("teststorage", R"({"varname": "states"})");
    object_attr_setsym(x, "pattrstorage"_sym, "states"_sym);
    sched_dequeue();
    EXPECT_EQ(states(), "--s-");
    send("store", "1");
    send("int", "3");
    send("clear", "3");
    send("clearall");
    EXPECT_EQ(s_told, "store 1; int 3; delete 3; delete; ");
    const std::string text = saved_box(&x->box);
    EXPECT_NE(text.find(R"("pattrstorage":"states")"), std::string::npos);
    EXPECT_EQ(text.find("preset_data"), std::string::npos);
    object_free(kept);
    send("int", "3");
    EXPECT_EQ(states(), "----");
    // Another one takes its place, as when it comes back by undo.
    typedef void (*mousemethod)(void*, void*, _pt, long);
    for (const bool clicked : {false, true}) {
        _jbox* const again = make("teststorage", R"({"varname": "states"})");
        s_told.clear();
        if (clicked)
            ((mousemethod)zgetfn(x, "mousedown"_sym))(x, nullptr, {32, 8}, 0);
        else
            send("int", "3");
        EXPECT_EQ(s_told, "int 3; ");
        ((mousemethod)zgetfn(x, "mouseup"_sym))(x, nullptr, {32, 8}, 0);
        object_free(again);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
