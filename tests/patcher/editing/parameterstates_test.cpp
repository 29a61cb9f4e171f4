// Settings of parameters are undone and redone with what they bring along.
#include "kernel/object/symbol_literal.h"
#include "tests/patcher/support/edits.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/support/objects.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <functional>
#include <utility>

namespace {

class ParameterStates : public EditingTest {
protected:
    void SetUp() override {
        EditingTest::SetUp();
        start_objects();
        load_shippedboxes();
    }
    // Creates the box through the controller, as an edit, and returns the object inside it. The
    // record must carry the id "s", as the box is looked up by that name.
    void* make(const char* record) const {
        _dictionary* const d = parse(record);
        const atom a = object_atom(d);
        jpatchercontroller_newobjects(x, 0, 1, &a);
        object_free(d);
        return jbox_get_object(box("s"));
    }
    // Each edit is a step of its own.
    void set(const char* parameter, const char* setting, std::vector<atom> values) const {
        // With the end of the last edit put far into the past, the next one is not joined to it,
        // and one undo takes back just this setting.
        x->endtime = -1000;
        jpatchercontroller_setparameterattr(x, gensym(parameter), gensym(setting),
                                            (long)values.size(), values.data());
    }
};

// No minimum is given, so the range reads as 0 to 127 until a test changes it.
constexpr const char* level_record = R"({"box": {"id": "s", "zubclass": "slider",
    "parameter_enable": 1, "saved_attribute_attributes": {"valueof":
        {"parameter_longname": "level", "parameter_type": 0, "parameter_mmax": 127.0,
         "parameter_speedlim": 0.0}}}})";

// The getter allocates the atoms, as it is handed a null pointer, and they are freed here. Each
// value is written with a letter for its type: l5 is an integer, f0 a float, stune a symbol.
std::string text_of(void* object, const char* attribute) {
    long count = 0;
    atom* atoms = nullptr;
    object_attr_getvalueof(object, gensym(attribute), &count, &atoms);
    const std::string text = describe(count, atoms);
    sysmem_freeptr(atoms);
    return text;
}

// Sets the attribute on the object itself and not through the controller, so it adds no undo step.
// The tests use it for changes that come from a message between edits.
void tell(void* object, const char* attribute, std::vector<atom> values) {
    object_attr_setvalueof(object, gensym(attribute), (long)values.size(), values.data());
}

// Reads the value that the object holds, such as the position of a slider, where text_of() reads a
// named attribute.
std::string value_of(void* object) {
    long count = 0;
    atom* atoms = nullptr;
    object_getvalueof(object, &count, &atoms);
    const std::string text = describe(count, atoms);
    sysmem_freeptr(atoms);
    return text;
}

} // namespace

// What hangs on a slider hears of its value when that is another one, not whenever its range is.
TEST_F(ParameterStates, AreHeardWhenUndoneIfTheyWereWhenSet) {
    // A value outside the new range moves to its nearest end, and that is heard: 0 becomes 2 in 2
    // to 50, and 110 becomes 1000 in 1000 to 1200. In 100 to 120 the value 110 stays, so nothing
    // may be heard in either direction. The exponent must make no difference to this.
    const struct {
        double exponent;
        long value;
        std::vector<atom> range;
        const char *set, *undone;
    } cases[] = {
        {1, 0, {long_atom(2), long_atom(50)}, "out: int 2", "out: int 0"},
        {1, 110, {long_atom(100), long_atom(120)}, "", ""},
        {1, 110, {long_atom(1000), long_atom(1200)}, "out: int 1000", "out: int 110"},
        {3, 110, {long_atom(1000), long_atom(1200)}, "out: int 1000", "out: int 110"},
        {3, 110, {long_atom(100), long_atom(120)}, "", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.exponent << " " << c.value);
        void* const slider = make(level_record);
        const atom exponent = float_atom(c.exponent);
        jpatchercontroller_setparameterattr(x, "level"_sym, "parameter_exponent"_sym, 1, &exponent);
        send_text(slider, 0, std::to_string(c.value).c_str());
        receiver* const hears = receiver_new("out");
        outlet* const from = outlet_nth(slider, 0);
        outlet_add(from, hears);
        // heard() returns what has arrived since it was last called and starts afresh. Dropping
        // the result here keeps output from the setup out of the first check.
        heard();
        jpatchercontroller_setparameterattr(x, "level"_sym, "parameter_range"_sym, 2,
                                            c.range.data());
        EXPECT_EQ(heard(), c.set);
        // The second round shows that undo and redo leave behind a state from which both work
        // again.
        for (int i = 0; i < 2; ++i) {
            jpatchercontroller_undo(x);
            EXPECT_EQ(heard(), c.undone);
            jpatchercontroller_redo(x);
            EXPECT_EQ(heard(), c.set);
        }
        // Silence alone does not prove that the value is right, so after a last undo a bang makes
        // the slider send what it holds.
        jpatchercontroller_undo(x);
        heard();
        send_text(slider, 0, "bang");
        EXPECT_EQ(heard(), "out: int " + std::to_string(c.value));
        // The receiver leaves the outlet before it is freed, or the outlet would keep a dangling
        // pointer. The box goes too, so that the next case can make its own "s" and "level".
        outlet_rm(from, hears);
        object_free(hears);
        object_free(box("s"));
    }
}

// On stage a fader must not jump to where it was before somebody changed its range.
TEST_F(ParameterStates, LeaveAValueAloneThatHasMovedSince) {
    void* const slider = make(level_record);
    send_text(slider, 0, "110");
    receiver* const hears = receiver_new("out");
    outlet* const from = outlet_nth(slider, 0);
    outlet_add(from, hears);
    heard();
    set("level", "parameter_range", {long_atom(0), long_atom(50)});
    // 110 lies above the new top of 50 and is brought down to it.
    EXPECT_EQ(heard(), "out: int 50");
    // 5 fits both 0 to 127 and 0 to 50, so neither undo nor redo has a reason to move it. Going
    // back to 110 would be the jump that must not happen.
    send_text(slider, 0, "5");
    heard();
    for (int turns = 2; turns--;) {
        jpatchercontroller_undo(x);
        EXPECT_EQ(value_of(slider), "l5");
        EXPECT_EQ(text_of(slider, "_parameter_range"), "f0 f127");
        jpatchercontroller_redo(x);
        EXPECT_EQ(value_of(slider), "l5");
        EXPECT_EQ(text_of(slider, "_parameter_range"), "f0 f50");
    }
    jpatchercontroller_undo(x);
    // Nothing has called heard() since the 5 was sent, so this covers both rounds and the last
    // undo.
    EXPECT_EQ(heard(), "");
    // The range is 0 to 127 again at this point, so 100 is accepted as it is.
    send_text(slider, 0, "100");
    heard();
    jpatchercontroller_redo(x);
    EXPECT_EQ(heard(), "out: int 50");
    jpatchercontroller_undo(x);
    // The value to return to is the one that the redo found, 100, and not the 110 from before the
    // first edit.
    EXPECT_EQ(heard(), "out: int 100"); // the range alone had moved it
    outlet_rm(from, hears);
    object_free(hears);
}

TEST_F(ParameterStates, LeaveOtherSettingsAloneThatHaveChangedSince) {
    void* const menu = make(R"({"box": {"id": "s", "zubclass": "umenu", "items": ["a", "b", "c"],
        "parameter_enable": 1, "saved_attribute_attributes": {"valueof":
            {"parameter_longname": "song", "parameter_type": 2}}}})");
    set("song", "parameter_shortname", {symbol_atom("tune")});
    // These items arrive by message after the edit of the short name. The menu then has 23, and
    // its parameter's range follows them. Undoing the name must not bring back the range of three
    // items.
    for (int i = 0; i < 20; ++i)
        send_text(menu, 0, ("append number" + std::to_string(i)).c_str());
    // Index 15 exists only in the longer list, so a return to three choices would also disturb the
    // value.
    send_text(menu, 0, "15");
    receiver* const hears = receiver_new("out");
    outlet* const from = outlet_nth(menu, 0);
    outlet_add(from, hears);
    heard();
    const std::string items = text_of(menu, "items"), choices = text_of(menu, "_parameter_range");
    // Makes sure that the added items have reached the range, as otherwise the comparisons below
    // would hold without testing anything.
    EXPECT_NE(choices.find("number19"), std::string::npos);
    for (int turns = 2; turns--;) {
        jpatchercontroller_undo(x);
        EXPECT_NE(text_of(menu, "_parameter_shortname"), "stune");
        EXPECT_EQ(text_of(menu, "items"), items);
        EXPECT_EQ(text_of(menu, "_parameter_range"), choices);
        EXPECT_EQ(value_of(menu), "l15");
        jpatchercontroller_redo(x);
        EXPECT_EQ(text_of(menu, "_parameter_shortname"), "stune");
        EXPECT_EQ(text_of(menu, "_parameter_range"), choices);
    }
    EXPECT_EQ(heard(), "");
    outlet_rm(from, hears);
    object_free(hears);
}

// A box becomes a parameter in the steps of one patcher, and gets its settings by others.
TEST_F(ParameterStates, ComeBackWithAllThatAParameterHadAtLast) {
    void* const slider = make(R"({"box": {"id": "s", "zubclass": "slider"}})");
    const atom object = object_atom(slider), on = long_atom(1);
    // This edit does not go through set(), so it has to be separated from the making of the box
    // here.
    x->endtime = -1000;
    jpatchercontroller_setattr(x, 1, &object, "parameter_enable"_sym, -1, 1, &on);
    const std::pair<const char*, std::vector<atom>> settings[] = {
        {"_parameter_longname", {symbol_atom("Cutoff")}},
        {"_parameter_range", {float_atom(20), float_atom(90)}},
        {"_parameter_exponent", {float_atom(2)}},
    };
    const auto shown = [&] {
        std::string all;
        for (const auto& [name, values] : settings)
            all += text_of(slider, name) + ", ";
        return all;
    };
    // The settings come after the step that turned the parameter on and are not steps themselves.
    // Redoing that step still has to bring them back.
    for (const auto& [name, values] : settings)
        tell(slider, name, values);
    // The text is read back from the slider and not built from the list, so the comparison is with
    // what the slider made of the values.
    const std::string told = shown();
    jpatchercontroller_undo(x);
    EXPECT_EQ(text_of(slider, "parameter_enable"), "l0");
    jpatchercontroller_redo(x);
    EXPECT_EQ(shown(), told);
}

// --- Other attributes

TEST_F(ParameterStates, AttributesGoOnFromWhereMessagesHaveLeftThem) {
    void* const menu = make(R"({"box": {"id": "s", "zubclass": "umenu", "items": ["a"]}})");
    // The returned function runs after this call has ended, so it copies the name and the menu
    // pointer. A reference to the argument would dangle by then.
    const auto of_box = [&](const char* name) {
        return [=, this](std::vector<atom> values) {
            const atom object = object_atom(menu);
            jpatchercontroller_setattr(x, 1, &object, gensym(name), -1, (long)values.size(),
                                       values.data());
        };
    };
    const auto of_patcher = [&](const char* name) {
        return [=, this](std::vector<atom> values) {
            jpatchercontroller_setpatcherattr(x, gensym(name), (long)values.size(), values.data());
        };
    };
    const struct {
        void* object;
        const char* name;
        std::function<void(std::vector<atom>)> edit;
        std::vector<atom> values[2]; // by hand, by a message
    } cases[] = {
        {menu,
         "items",
         of_box("items"),
         {{symbol_atom("b"), symbol_atom("c")}, {symbol_atom("b"), symbol_atom("d")}}},
        {menu, "hint", of_box("hint"), {{symbol_atom("b")}, {symbol_atom("c")}}},
        {menu,
         "bgcolor",
         of_box("bgcolor"),
         {{float_atom(0), float_atom(0), float_atom(1), float_atom(1)},
          {float_atom(0), float_atom(1), float_atom(1), float_atom(1)}}},
        {p, "title", of_patcher("title"), {{symbol_atom("b")}, {symbol_atom("c")}}},
        {p, "fontsize", of_patcher("fontsize"), {{float_atom(20)}, {float_atom(30)}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const std::string before = text_of(c.object, c.name);
        // Keeps the edit of this case apart from that of the case before, so that a single undo
        // stops at the state read into before.
        x->endtime = -1000;
        c.edit(c.values[0]);
        const std::string edited = text_of(c.object, c.name);
        tell(c.object, c.name, c.values[1]);
        const std::string told = text_of(c.object, c.name);
        // If an edit or a message changed nothing, the checks below could not tell the states
        // apart.
        ASSERT_TRUE(before != edited && edited != told);
        for (int turns = 2; turns--;) {
            // Undo goes past the message to the state before the edit, and redo returns to what
            // the message left. For the title, the edit sets b and the message c, so redo gives c
            // and not b.
            jpatchercontroller_undo(x);
            EXPECT_EQ(text_of(c.object, c.name), before);
            jpatchercontroller_redo(x);
            EXPECT_EQ(text_of(c.object, c.name), told);
        }
        jpatchercontroller_undo(x);
        // A message that comes while the step is undone does not alter what redo brings, but it
        // becomes what the next undo returns to. For the title: b by message, c after redo, b
        // after undo.
        tell(c.object, c.name, c.values[0]);
        jpatchercontroller_redo(x);
        EXPECT_EQ(text_of(c.object, c.name), told);
        jpatchercontroller_undo(x);
        EXPECT_EQ(text_of(c.object, c.name), edited);
        jpatchercontroller_redo(x);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
