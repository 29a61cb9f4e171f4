#include "tests/parameters/support/dial.h"

using ValueTexts = DialTest;

static std::string more(int style, const char* units = "") {
    return ", \"parameter_unitstyle\": " + std::to_string(style) + ", \"parameter_units\": \"" +
           units + "\"";
}

static std::string shown(param_object* p, double value) {
    return param_object_parameter_string_get(p, nullptr, value);
}

TEST_F(ValueTexts, ShowValuesInTheirUnits) {
    const struct {
        int style;
        long type;
        double value;
        const char *text, *edit;
    } cases[] = {
        {UNITS_TIME, PARAMETER_TYPE_FLOAT, 9.999, "10.00 ms", "10.00"},
        {UNITS_TIME, PARAMETER_TYPE_FLOAT, 10, "10.0 ms", "10.0"},
        {UNITS_TIME, PARAMETER_TYPE_FLOAT, 1500, "1.50 s", "1500"},
        {UNITS_TIME, PARAMETER_TYPE_FLOAT, 12000, "12.0 s", "12000"},
        {UNITS_FREQUENCY, PARAMETER_TYPE_FLOAT, 440, "440 Hz", "440"},
        {UNITS_FREQUENCY, PARAMETER_TYPE_FLOAT, 2500, "2.50 kHz", "2500"},
        {UNITS_LOUDNESS, PARAMETER_TYPE_FLOAT, -3.5, "-3.5 dB", "-3.5"},
        {UNITS_LOUDNESS, PARAMETER_TYPE_FLOAT, -12, "-12 dB", "-12"},
        {UNITS_LOUDNESS, PARAMETER_TYPE_FLOAT, -70, "-inf dB", "-140"},
        {UNITS_PAN, PARAMETER_TYPE_FLOAT, -0.4, "C", "0"},
        {UNITS_PAN, PARAMETER_TYPE_FLOAT, -25, "25L", "-25"},
        {UNITS_PAN, PARAMETER_TYPE_FLOAT, 25, "25R", "25"},
        {UNITS_SEMITONE, PARAMETER_TYPE_FLOAT, 0, "0 st", "0"},
        {UNITS_SEMITONE, PARAMETER_TYPE_FLOAT, 3, "+3 st", "3"},
        {UNITS_SEMITONE, PARAMETER_TYPE_FLOAT, -2.4, "-2 st", "-2"},
        {UNITS_PERCENT, PARAMETER_TYPE_INT, 99.9, "99 %", "99"},
        {UNITS_PERCENT, PARAMETER_TYPE_FLOAT, 5.5, "5.50 %", "5.50"},
        {UNITS_NOTE, PARAMETER_TYPE_FLOAT, 60, "C3", "60"},
        {UNITS_NOTE, PARAMETER_TYPE_FLOAT, 13, "C#-1", "13"},
        {UNITS_NATIVE, PARAMETER_TYPE_INT, 7.5, "8", "8"},
        {UNITS_NATIVE, PARAMETER_TYPE_FLOAT, 7.5, "7.50", "7.50"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        const std::string settings = more(c.style);
        param_object* const p =
            parameter(new_dial(new_patcher(), {.type = c.type,
                                               .min = c.type == PARAMETER_TYPE_INT ? 0. : -20000,
                                               .max = 20000,
                                               .more = settings.c_str()}));
        EXPECT_EQ(shown(p, c.value), c.text);
        EXPECT_STREQ(param_object_parameter_editstring_get(p, nullptr, c.value), c.edit);
    }
}

TEST_F(ValueTexts, AreReadInTheirUnits) {
    const struct {
        int style;
        const char* text;
        double value;
    } cases[] = {
        {UNITS_TIME, "1.5 s", 1500},
        {UNITS_TIME, "  20ms", 20},
        {UNITS_FREQUENCY, "2 khz", 2000},
        {UNITS_FREQUENCY, "440", 440},
        {UNITS_PAN, "20l", -20},
        {UNITS_PAN, "20R", 20},
        {UNITS_PAN, "c", 0},
        {UNITS_NOTE, "c3", 60},
        {UNITS_NOTE, "C#-1", 13},
        {UNITS_NOTE, "61", 61},
        {UNITS_NOTE, "?", -1},
        {UNITS_LOUDNESS, "-inf dB", -INFINITY},
        {UNITS_INT, "+3.9", 3},
        {UNITS_NATIVE, "", 0},
        {UNITS_NATIVE, "-.5x", -0.5},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        const std::string settings = more(c.style);
        param_object* const p = parameter(
            new_dial(new_patcher(), {.min = -20000, .max = 20000, .more = settings.c_str()}));
        EXPECT_EQ(param_object_parameter_value_get(p, c.text), c.value);
    }
    param_object* const e = parameter(
        new_dial(new_patcher(), {.type = PARAMETER_TYPE_ENUM,
                                 .more = R"(, "parameter_enum": ["Sine", "saw", "SAW"])"}));
    EXPECT_EQ(param_object_parameter_value_get(e, "SAW"), 2);
    EXPECT_EQ(param_object_parameter_value_get(e, "sine"), 0);
    EXPECT_EQ(param_object_parameter_value_get(e, "square"), -1);
    EXPECT_EQ(shown(e, 1), "saw");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
