// Boxes as parameters: what they say of their values, and the texts of "sprintf".
#include "kernel/object/symbol_literal.h"
#include "parameters/classes.h"
#include "parameters/mapping/sources.h"
#include "parameters/parameters.h"
#include "patcher/saving/patcherfile.h"
#include "tests/externals/support/externals.h"
#include "tests/support/goingon.h"
#include "tests/support/objects.h"
#include "tests/view/support/view.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

// Builds boxes from JSON in a fresh patcher and checks that box and parameter agree on type, range
// and value. The text helper turns an attribute into one string, so a number, a list and an empty
// value are compared in the same way. Changes come from both sides: attributes of the box must
// show up in "_parameter_range", and what set_range writes there must show up in the box. For
// snapshots the hub of the patcher is asked with "saveparamstodictionary". The last two tests look
// at formatting alone: values put into units, and the messages of "sprintf".
class BoxesAsParameters : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        for (const char* name : {"number", "flonum", "slider", "toggle", "umenu", "sprintf"})
            load_external(name);
        patcher = new_patcher();
    }

    _jbox* make(const char* name, const std::string& json) {
        const Making making(patcher);
        return new_box(patcher, name, json.c_str());
    }

    // The null pointers let the attribute and atom_gettext allocate the results, which are freed
    // here. Without atoms the conversion is skipped, so an empty attribute gives "". Symbols come
    // without quotes: three items of a menu read "sine saw noise".
    static std::string text(void* x, const char* attribute) {
        long count = 0, size = 0;
        atom* atoms = nullptr;
        char* all = nullptr;
        object_attr_getvalueof(x, gensym(attribute), &count, &atoms);
        if (count > 0)
            atom_gettext(count, atoms, &size, &all, ATOM_GETTEXT_SYM_NO_QUOTE);
        const std::string result = all ? all : "";
        sysmem_freeptr(all);
        sysmem_freeptr(atoms);
        return result;
    }

    static void set_range(void* x, std::vector<long> values) {
        std::vector<atom> atoms(values.size());
        for (size_t i = 0; i < values.size(); ++i)
            atom_setlong(&atoms[i], values[i]);
        object_attr_setvalueof(x, "_parameter_range"_sym, (long)atoms.size(), atoms.data());
    }

    _jpatcher* patcher = nullptr;
};

// The slider has no maximum of its own: it follows from its first value and its size, -5 + 11 - 1
// = 5. A flonum changes its type with its limits: with both it is type 0, with none it is type 3
// and has an empty range.
TEST_F(BoxesAsParameters, BringTheirRangesAlong) {
    const struct {
        const char *name, *json, *type, *range;
    } cases[] = {
        {"slider", R"({"parameter_enable": 1, "min": -5, "size": 11})", "1", "-5 5"},
        {"toggle", R"({"parameter_enable": 1})", "2", "0 1"},
        {"umenu", R"({"parameter_enable": 1, "items": ["sine", ",", "saw", ",", "noise"]})", "2",
         "sine saw noise"},
        {"number", R"({"parameter_enable": 1, "minimum": 10, "maximum": 20})", "1", "10 20"},
        {"flonum", R"({"parameter_enable": 1, "minimum": 0.5, "maximum": 2.5})", "0", "0.5 2.5"},
        {"flonum", R"({"parameter_enable": 1})", "3", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.json);
        _jbox* const box = make(c.name, c.json);
        ASSERT_TRUE(object_parameter_is_initialized(box));
        EXPECT_EQ(text(box, "_parameter_type"), c.type);
        EXPECT_EQ(text(box, "_parameter_range"), c.range);
    }
}

TEST_F(BoxesAsParameters, KeepAFixedRangeWhereverTheirNameComesFrom) {
    const char* const named =
        R"({"parameter_enable": 1, "saved_attribute_attributes": {"valueof": {"parameter_longname": "a"}}})";
    // The slider has to go first, so that the toggle takes the same long name "a" after it. Its
    // range must be its own "0 1", not what the slider had under that name.
    object_free(make("slider", named));
    EXPECT_EQ(text(make("toggle", named), "_parameter_range"), "0 1");
}

// What a class brings along may differ from what all parameters begin with.
TEST_F(BoxesAsParameters, SaveWhatTheirClassWouldSetOtherwise) {
    const Making making(patcher);
    _jbox* const box = make("toggle", R"({"parameter_enable": 1})");
    zubclass* const c = object_class(box);
    atom order;
    atom_setlong(&order, 5);
    // The class gets order 5 when the box has 0 already. The record must therefore name the 0, or
    // the box made from it would begin with 5.
    class_parameter_setinfo(c, PARAMETER_INFO_ORDER, 1, &order);
    _dictionary* const record = dictionary_new();
    object_method(box, "appendtodictionary"_sym, record);
    object_free(box);
    _jbox* const again = newobject_fromdictionary(patcher, record);
    object_free(record);
    // The prototype belongs to the class and outlasts this test. Left there, the 5 would be the
    // order of boxes in later tests.
    dictionary_deleteentry(class_parameter_prototype(c, 0), "parameter_order"_sym);
    EXPECT_EQ(text(again, "_parameter_order"), "0");
}

TEST_F(BoxesAsParameters, TakeNoRecordsAsLimits) {
    // A dictionary in place of a limit, or a list that begins with one, leaves the limit unset. It
    // must not be read as a number.
    _jbox* const number = make("number", R"({"minimum": {"is": "damaged"}, "maximum": [{}, 1]})");
    EXPECT_EQ(text(number, "minimum") + " " + text(number, "maximum"), "<none> <none>");
}

TEST_F(BoxesAsParameters, KeepOneRangeWithTheirParameter) {
    _jbox* const number =
        make("number", R"({"parameter_enable": 1, "minimum": 10, "maximum": 20, "value": 15})");
    // Both directions on one number box: the range {12, 60} replaces the limits 10 and 20, then a
    // maximum of 14 gives the range "12 14".
    set_range(number, {12, 60});
    EXPECT_EQ(text(number, "minimum") + " " + text(number, "maximum"), "12 60");
    object_attr_setlong(number, "maximum"_sym, 14);
    EXPECT_EQ(text(number, "_parameter_range"), "12 14");

    _jbox* const slider = make("slider", R"({"parameter_enable": 1, "size": 1000, "value": 700})");
    EXPECT_EQ(text(slider, "_parameter_range"), "0 999");
    // The size stays 1000 when the minimum moves, so the range becomes 100 to 100 + 1000 - 1 =
    // 1099. The other way round, the range {0, 49} means size 50, and the value 700 is clipped to
    // 49.
    object_attr_setlong(slider, "min"_sym, 100);
    EXPECT_EQ(text(slider, "_parameter_range"), "100 1099");
    set_range(slider, {0, 49});
    EXPECT_EQ(text(slider, "min") + " " + text(slider, "size"), "0 50");
    EXPECT_EQ(text(slider, "valueof"), "49.");

    _jbox* const menu = make("umenu", R"({"parameter_enable": 1, "items": ["a", ",", "b"]})");
    send_text(menu, 0, "append c");
    sched_dequeue();
    EXPECT_EQ(text(menu, "_parameter_range"), "a b c");
    // A normalised 1 is the last of the three items, so the real value is its index 2. With the
    // range from before "append c" it would have been 1.
    double normalised = 1, real = 0;
    object_parameter_value_set(menu, PARAMETER_SET_NORMALISED, &normalised, &real, 0);
    EXPECT_EQ(real, 2);
}

TEST_F(BoxesAsParameters, PressAButtonWithAKeyEachTime) {
    load_external("button");
    _jbox *const button = make("button", R"({"parameter_enable": 1})"), *const turned =
                                                                            make("toggle", "{}");
    connect(button, 0, turned, 0);
    // The key that is mapped here is the one sent below with the same two numbers, -2 and 0. The
    // flag makes a key press the button instead of setting a value.
    const _parameter_mapinfo m = {.srctype = "key"_sym,
                                  .srcname = parameter_map_keysourcename(-2, 0),
                                  .dstname = parameter_api_getparamname(button, button),
                                  .flags = MAP_PRESS};
    ASSERT_EQ(parameter_map_docreate_direct_imp(parameter_map_frompatcher(patcher, 1), &m), 0);
    void* const hub = parameter_get_hub_for_patcher(patcher, 0);
    // Begins at 1, so that the 0 expected below has to come from the dictionary.
    double kept = 1;
    // Each round sends key down and key up. The toggle behind the button changes once a round,
    // which shows that the release doesn't press the button again.
    for (const long on : {1, 0, 1, 0}) {
        for (const long down : {1, 0})
            parameter_map_source_key_newevent_keycode(-2, 0, down);
        long count = 0;
        atom* value = nullptr;
        ASSERT_EQ(object_getvalueof(turned, &count, &value), 0);
        EXPECT_EQ(atom_getlong(value), on);
        sysmem_freeptr(value);
        _dictionary* const values = dictionary_new();
        object_method(hub, "saveparamstodictionary"_sym, values);
        EXPECT_EQ(dictionary_getfloat(values, m.dstname, &kept), 0);
        EXPECT_EQ(kept, 0); // or a snapshot would press it
        object_free(values);
    }
}

// Whatever made the boxes anew: what snapshots keep is what they show.
TEST_F(BoxesAsParameters, ShowWhatSnapshotsKeep) {
    make("slider", R"({"id": "a", "parameter_enable": 1, "value": 70, "saved_attribute_attributes":
        {"valueof": {"parameter_longname": "slider", "parameter_initial_enable": 1, "parameter_initial": [64]}}})");
    make("toggle", R"({"id": "b", "parameter_enable": 1})");
    send_text(jpatcher_getboxfromid(patcher, "b"_sym), 0, "1");
    void* const controller = jpatcher_get_controller(patcher);
    // A name that the hub doesn't know leaves its value at -1, which no box here has. The hub is
    // fetched anew at each call, as packing and undo come between the calls.
    const auto kept = [&] {
        void* const hub = parameter_get_hub_for_patcher(patcher, 0);
        _dictionary* const values = dictionary_new();
        object_method(hub, "saveparamstodictionary"_sym, values);
        std::string all;
        for (symbol* name : {"slider"_sym, "toggle"_sym}) {
            double value = -1;
            dictionary_getfloat(values, name, &value);
            all += std::to_string((long)value) + " ";
        }
        object_free(values);
        return all;
    };
    // The slider was saved with value 70 and initial value 64. The 70 counts, for the snapshot as
    // for the box.
    EXPECT_EQ(kept(), "70 1 ");
    std::vector<atom> boxes(2);
    atom_setobj(&boxes[0], jpatcher_getboxfromid(patcher, "a"_sym));
    atom_setobj(&boxes[1], jpatcher_getboxfromid(patcher, "b"_sym));
    object_method_typed(controller, "encapsulate"_sym, 2, boxes.data(), nullptr);
    ASSERT_EQ(jpatcher_get_count(patcher), 1);
    EXPECT_EQ(kept(), "70 1 ") << "packed";
    jpatchercontroller_undo(controller);
    ASSERT_EQ(jpatcher_get_count(patcher), 2);
    EXPECT_EQ(kept(), "70 1 ") << "back";
    jpatchercontroller_redo(controller);
    // Redo has packed the boxes again, so the first object is the box around them. Its atom
    // replaces one of a box that was unpacked, and just this one is passed on.
    atom_setobj(&boxes[0], jpatcher_get_firstobject(patcher));
    object_method_typed(controller, "deencapsulate"_sym, 1, boxes.data(), nullptr);
    ASSERT_EQ(jpatcher_get_count(patcher), 2);
    EXPECT_EQ(kept(), "70 1 ") << "unpacked";
}

TEST_F(BoxesAsParameters, PutValuesIntoTheUsersUnits) {
    // The value is 7.6. Units without a place for it follow the value, which then has two digits:
    // "7.60 lux". "%d" rounds to 8, and "%s" stands for "7.60". Further places than the first, and
    // letters such as "%n", must stay text and not reach a formatting function as places.
    const struct {
        const char *units, *text;
    } cases[] = {
        {"lux", "7.60 lux"},
        {"%d of 9", "8 of 9"},
        {"about %.1f", "about 7.6"},
        {"<%s>", "<7.60>"},
        {"%5.1f|%-4d|", "  7.6|8   |"},
        {"100%% of %s", "100% of 7.60"},
        {"%n%n%p %q %", "7.60 %n%n%p %q %"}, // no places: plain text
        {"%s %n", "7.60 %n"},
    };
    _jbox* const box =
        make("flonum", R"({"parameter_enable": 1, "minimum": 0., "maximum": 10., "value": 7.6})");
    object_attr_setlong(box, "_parameter_unitstyle"_sym, 9);
    for (const auto& c : cases) {
        object_attr_setsym(box, "_parameter_units"_sym, gensym(c.units));
        char* shown = nullptr;
        EXPECT_EQ(object_parameter_string_get(box, &shown, 7.6), 0);
        EXPECT_STREQ(shown, c.text) << c.units;
        sysmem_freeptr(shown);
    }
}

TEST_F(BoxesAsParameters, FormatMessages) {
    // The right inlet keeps 440 without an answer, and the 3 at the left inlet sends. The result
    // is split into atoms again: "440.0" leaves as the number 440, and "7 8" as a list.
    EXPECT_EQ(ObjectTest::answers("sprintf voice %d: %.1f Hz", "1: 440; 3"), "0: voice 3: 440 Hz");
    EXPECT_EQ(ObjectTest::answers("sprintf %s-%s @symout 1", "1: b; a"), "0: symbol a-b");
    EXPECT_EQ(ObjectTest::answers("sprintf %d %d", "7 8"), "0: list 7 8");

    // The 8 is stored in the first network and only the 7 is sent to the second. The answer "7 8"
    // shows that go_on has carried the right inlet's value over.
    Network before("x: sprintf %d %d"), after("x: sprintf %d %d"); // as it is packed
    before.send("x", "8", 1);
    go_on(before["x"], after["x"]);
    after.listen("x");
    ::heard();
    after.send("x", "7");
    EXPECT_EQ(::heard(), "x 0: list 7 8");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
