// Settings of parameters are undone and redone with what they bring along.
#include "kernel/object/symbol_literal.h"
#include "tests/patcher/support/edits.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/support/objects.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/object.h"
#include "zub/outlet.h"

namespace {

class ParameterStates : public EditingTest {
protected:
    void SetUp() override {
        EditingTest::SetUp();
        start_objects();
        load_shippedboxes();
    }
};

} // namespace

// What hangs on a slider hears of its value when that is another one, not whenever its range is.
TEST_F(ParameterStates, AreHeardWhenUndoneIfTheyWereWhenSet) {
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
        _dictionary* const d = parse(R"({"box": {"id": "s", "zubclass": "slider",
            "parameter_enable": 1, "saved_attribute_attributes": {"valueof":
                {"parameter_longname": "level", "parameter_type": 0, "parameter_mmax": 127.0,
                 "parameter_speedlim": 0.0}}}})");
        const atom record = object_atom(d);
        jpatchercontroller_newobjects(x, 0, 1, &record);
        object_free(d);
        ASSERT_NE(box("s"), nullptr);
        void* const slider = jbox_get_object(box("s"));
        const atom exponent = float_atom(c.exponent);
        jpatchercontroller_setparameterattr(x, "level"_sym, "parameter_exponent"_sym, 1, &exponent);
        send_text(slider, 0, std::to_string(c.value).c_str());
        receiver* const hears = receiver_new("out");
        outlet* const from = outlet_nth(slider, 0);
        outlet_add(from, hears);
        heard();
        jpatchercontroller_setparameterattr(x, "level"_sym, "parameter_range"_sym, 2,
                                            c.range.data());
        EXPECT_EQ(heard(), c.set);
        for (int i = 0; i < 2; ++i) {
            jpatchercontroller_undo(x);
            EXPECT_EQ(heard(), c.undone);
            jpatchercontroller_redo(x);
            EXPECT_EQ(heard(), c.set);
        }
        jpatchercontroller_undo(x);
        heard();
        send_text(slider, 0, "bang");
        EXPECT_EQ(heard(), "out: int " + std::to_string(c.value));
        outlet_rm(from, hears);
        object_free(hears);
        object_free(box("s"));
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
