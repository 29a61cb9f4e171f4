/*
 * Checks the text of a value in both directions: as it is displayed, as it is offered for typing,
 * and what number is read from it. The unit style of the parameter decides the form, unless its
 * object writes the text itself. Small tables stand in the tests; two larger grids are written out
 * as text and compared with a stored file, so a change in format shows there as a difference. The
 * last test checks that the items of an enumeration stay in place while another thread holds up
 * the clocks.
 */
#include "system/schedulerregion.h"
#include "tests/parameters/support/dial.h"
#include "tests/parameters/support/steps.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/support/atoms.h"
#include "tests/support/objects.h"
#include "tests/support/stored.h"

#include <atomic>
#include <chrono>
#include <optional>
#include <thread>

using ValueTexts = DialTest;

// Continues a list of JSON settings, hence the leading comma. The units go in as they are, so they
// must not contain a quote or a backslash.
static std::string more(int style, const char* units = "") {
    return ", \"parameter_unitstyle\": " + std::to_string(style) + ", \"parameter_units\": \"" +
           units + "\"";
}

static std::string shown(param_object* p, double value) {
    return param_object_parameter_string_get(p, nullptr, value);
}

TEST_F(ValueTexts, ShowValuesInTheirUnits) {
    // Decimals follow the value before rounding: 9.999 has two and becomes 10.00 ms, 10 has one
    // and becomes 10.0 ms. For an int, 99.9 is cut to 99 %, while 7.5 in native units is rounded
    // to 8. Notes count from C-2 at 0, so 13 = 12 + 1 is C#-1 and 60 = 5 * 12 is C3.
    const struct {
        int style;
        long type;
        double value;
        // edit is the bare number in the base unit, ready for typing: 1500 ms is shown as 1.50 s
        // but typed as 1500, and a loudness of -70 is shown as -inf dB but typed as -140.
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
    // A unit scales or signs the number, in either case: 2 khz is 2000, 20l is -20. Without one
    // the number counts in the base unit, and a tail that means nothing is dropped, as in -.5x. An
    // int cuts +3.9 to 3, a note that can't be read gives -1, and an empty text in native units
    // gives 0.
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
        // Reading doesn't clip to the range: -inf dB gives -INFINITY although the lower end is
        // -20000.
        EXPECT_EQ(param_object_parameter_value_get(p, c.text), c.value);
    }
    param_object* const e = parameter(
        new_dial(new_patcher(), {.type = PARAMETER_TYPE_ENUM,
                                 .more = R"(, "parameter_enum": ["Sine", "saw", "SAW"])"}));
    // An exact spelling comes before one that differs in case: SAW is item 2, though item 1 fits
    // too when case is ignored. sine has no exact match and so finds Sine.
    EXPECT_EQ(param_object_parameter_value_get(e, "SAW"), 2);
    EXPECT_EQ(param_object_parameter_value_get(e, "sine"), 0);
    EXPECT_EQ(param_object_parameter_value_get(e, "square"), -1);
    EXPECT_EQ(shown(e, 1), "saw");
}

// Looked up by unit style, so the names have to stand in the order of the UNITS_ values, from 0 to
// UNITS_NATIVE.
static const char* const s_units[] = {"int", "float",    "time", "frequency", "loudness", "percent",
                                      "pan", "semitone", "note", "custom",    "native"};

// In every unit, for each type that has values.
TEST_F(ValueTexts, ShowAndReadEveryValue) {
    const struct {
        const char* name;
        dialsettings settings;
    } kinds[] = {
        {"float", {.min = -20000, .max = 20000}},
        {"int", {.type = PARAMETER_TYPE_INT, .min = -100, .max = 155}},
        {"enum",
         {.type = PARAMETER_TYPE_ENUM,
          .more = R"(, "parameter_enum": ["Sine", "saw", "SAW", "c3"])"}},
        {"blob", {.type = PARAMETER_TYPE_BLOB}},
    };
    // Among these are neighbours on either side of a point where rounding adds a digit: with one
    // decimal, 99.94 is 99.9 but 99.96 is 100.0.
    const double values[] = {-15000, -140,  -70,   -69.6, -12,  -9.96, -1.5, -0.5,
                             -0.4,   0,     0.004, 0.49,  0.5,  1,     2.5,  9.996,
                             9.5,    10.04, 11,    12,    23,   24,    60.5, 99.94,
                             99.96,  127.4, 128,   999.4, 1000, 9994,  9996, 15000};
    const char* const texts[] = {"",        "  7",  "+3.9", "-.5",   "-2.5", "1,5",       "1,x",
                                 "1.",      "12 s", "12ms", "2 khz", "2 hz", "-6 db",     "-inf",
                                 "-INF dB", "20 L", "-20l", "20.6l", "20 r", "-20 r",     "3 st",
                                 "50%",     "50 x", "c3",   "C#-1",  "b 2",  "e#4",       "h3",
                                 "60 +1",   "g",    "saw",  "SAW",   "sINE", "9999999999"};
    std::string result;
    for (const auto& kind : kinds) {
        param_object* const p = parameter(new_dial(new_patcher(), kind.settings));
        for (long style = 0; style <= UNITS_NATIVE; ++style) {
            // Types after PARAMETER_TYPE_FLOAT are tried in four styles, and those after
            // PARAMETER_TYPE_INT in the native one alone. Both checks rest on the order of the
            // type constants.
            if (p->type > PARAMETER_TYPE_FLOAT && style != UNITS_INT && style != UNITS_TIME &&
                style != UNITS_PERCENT && style != UNITS_NATIVE)
                continue;
            if (p->type > PARAMETER_TYPE_INT && style != UNITS_NATIVE)
                continue;
            p->unitstyle = (int32_t)style;
            result += std::string(kind.name) + " " + s_units[style] + "\n";
            for (const double value : values) {
                const std::string text = shown(p, value),
                                  typed = param_object_parameter_editstring_get(p, nullptr, value);
                result += "  " + ParameterSteps::shown(value) + " is \"" + text + "\", typed \"" +
                          typed + "\"\n";
            }
            for (const char* const text : texts)
                result +=
                    std::string("  \"") + text + "\" means " +
                    ParameterSteps::shown(param_object_parameter_value_get(p, text)) + ", typed " +
                    ParameterSteps::shown(param_object_parameter_value_get_editstring(p, text)) +
                    "\n";
        }
        // One past the last style. Both calls have to fail and leave the buffer alone; its seven
        // characters and the closing zero fill all 8 bytes, so a changed text would show.
        p->unitstyle = UNITS_NATIVE + 1;
        char text[8] = "as it w";
        EXPECT_EQ(param_object_parameter_valuetostring(p, text, 8, 1), KERR_GENERIC);
        EXPECT_EQ(param_object_parameter_valuetoeditstring(p, text, 8, 1), KERR_GENERIC);
        EXPECT_STREQ(text, "as it w");
    }
    start_objects();
    load_shippedboxes();
    // Units without a placeholder, with one for a whole number, a fraction or a text, with a lone
    // % at the end, and empty. Each is paired with each kind, so placeholders also meet types that
    // they don't fit.
    for (const char* const units : {"Hz", "%d of 8", "%ld%%", "%.1f%%", "<%s>", "100%", ""})
        for (const auto& kind : kinds) {
            const std::string settings = kind.settings.more + more(UNITS_CUSTOM, units);
            // A copy whose .more points into settings, so that string has to live until the dial
            // is made.
            dialsettings custom = kind.settings;
            custom.more = settings.c_str();
            result += std::string(kind.name) + " in \"" + units +
                      "\": " + shown(parameter(new_dial(new_patcher(), custom)), 1.75) + "\n";
        }
    expect_stored("tests/parameters/steps/texts.txt", result);
}

static void write_hour(void*, char* text, long size, double) {
    snprintf(text, size, "5 o'clock");
}

static void write_number(void*, char* text, long size, double) {
    snprintf(text, size, "5");
}

TEST_F(ValueTexts, MayComeFromTheirObjects) {
    dial* const x = new_dial(new_patcher());
    // Added to this one dial, one method for display and one for typing. Their texts differ, which
    // shows that the two are looked up separately.
    object_addmethod(x, (method)write_hour, "valuetostring", ATYPE_CANT, 0);
    object_addmethod(x, (method)write_number, "valuetoeditstring", ATYPE_CANT, 0);
    EXPECT_STREQ(param_object_parameter_string_get(parameter(x), nullptr, 0.5), "5 o'clock");
    EXPECT_STREQ(param_object_parameter_editstring_get(parameter(x), nullptr, 0.5), "5");
}

// The three forms of each value, and the nearest one that the settings allow.
TEST_F(ValueTexts, BelongToValuesInThreeForms) {
    // Some kinds are here for their divisions: a single step leaves no gap between steps, no width
    // leaves nothing to divide by, and an exponent of 0 can't be inverted.
    const struct {
        const char* name;
        dialsettings settings;
    } kinds[] = {
        {"float", {.min = 20, .max = 120}},
        {"curved", {.min = 20, .max = 120, .more = R"(, "parameter_exponent": 2.)"}},
        {"steps", {.min = 20, .max = 120, .more = R"(, "parameter_steps": 5)"}},
        {"one step", {.min = 20, .max = 120, .more = R"(, "parameter_steps": 1)"}},
        {"no width", {.min = 20, .max = 20, .more = R"(, "parameter_steps": 5)"}},
        {"no exponent", {.min = 20, .max = 120, .more = R"(, "parameter_exponent": 0.)"}},
        {"int", {.type = PARAMETER_TYPE_INT, .min = 20, .max = 120}},
        {"curved int",
         {.type = PARAMETER_TYPE_INT,
          .min = 0,
          .max = 100,
          .more = R"(, "parameter_exponent": 2.)"}},
        {"stepped int",
         {.type = PARAMETER_TYPE_INT, .min = 0, .max = 100, .more = R"(, "parameter_steps": 4)"}},
        {"enum", {.type = PARAMETER_TYPE_ENUM, .more = R"(, "parameter_enum": ["a", "b", "c"])"}},
        {"blob", {.type = PARAMETER_TYPE_BLOB}},
    };
    std::string result;
    for (const auto& kind : kinds) {
        const param_object* const p = parameter(new_dial(new_patcher(), kind.settings));
        result += std::string(kind.name) + "\n";
        const auto say = [&](const char* what, double value) {
            result += std::string(" ") + what + " " + ParameterSteps::shown(value);
        };
        // The same number is read once as linear and once as real, also beyond the ends. In the
        // curved kind, real 45 is a quarter of the way from 20 to 120 and so linear 70. Five steps
        // lie 25 apart, and 57.4 is just below the middle of 45 and 70, so it goes to 45.
        for (const double value :
             {-5., 0., 0.5, 1.5, 20., 45., 57.4, 70.5, 120., 500., (double)NAN}) {
            result += "  " + ParameterSteps::shown(value) + ":";
            say("real", param_object_linear2real(p, value));
            say("linear", param_object_real2linear(p, value));
            say("place", param_object_linear2distance(p, value));
            say("of real", param_object_real2distance(p, value));
            say("stepped", param_object_clip_and_step(p, value));
            say("allowed", param_object_allowed(p, value));
            result += "\n";
        }
        for (const double place : {-0.5, 0., 0.2, 0.5, 1., 1.5, (double)NAN}) {
            result += "  place " + ParameterSteps::shown(place) + ":";
            say("real", param_object_distance2real(p, place));
            say("linear", param_object_distance2linear(p, place));
            result += "\n";
        }
    }
    expect_stored("tests/parameters/steps/forms.txt", result);
}

// A message may look for one of them on the thread that runs the clocks.
TEST_F(ValueTexts, KeepTheirChoicesWhileClocksRun) {
    dial* const x = new_dial(
        new_patcher(), {.type = PARAMETER_TYPE_ENUM, .more = R"(, "parameter_enum": ["a", "b"])"});
    param_object* const p = parameter(x);
    std::atomic<bool> done = false;
    // Holds up the clocks from this thread; an optional, so that it can be ended in the middle of
    // the test.
    std::optional<SchedulerRegion> clocks(x);
    const atom* const list = p->enumeration;
    std::thread other([&] {
        const atom name = symbol_atom("c");
        // Has to wait here until the region ends, since whatever runs within it may still be
        // reading the list that this replaces.
        param_object_setenum(p, 1, &name);
        done = true;
    });
    for (int i = 0; i < 50 && !done; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    EXPECT_FALSE(done);
    EXPECT_EQ(p->enumeration, list);
    EXPECT_EQ(p->enumcount, 2);
    // Comes before join, because the other thread can't finish while the region lasts and join
    // would wait for good.
    clocks.reset();
    other.join();
    EXPECT_EQ(p->enumcount, 1);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
