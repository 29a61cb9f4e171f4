// What each setting does to a parameter of each type, and to what the inspector shows of it.
#include "tests/parameters/support/steps.h"
#include "tests/support/atoms.h"
#include "tests/support/objects.h"
#include "zub/dictionary.h"
#include "zub/object_attr.h"

using ParameterSettings = ParameterSteps;

// Each entry becomes one dial; its name serves as box id, parameter longname and step title. The
// text in more follows directly after the value of parameter_mmax in new_dial()'s JSON, so it has
// to begin with a comma. Kinds without min and max keep the defaults 0 and 127.
static const struct {
    const char* name;
    dialsettings settings;
} s_kinds[] = {
    {"float", {.min = 20, .max = 120}},
    {"modulated",
     {.min = 20, .max = 120, .more = R"(, "parameter_modmode": 1, "parameter_unitstyle": 3)"}},
    {"curved",
     {.min = 0, .max = 100, .more = R"(, "parameter_exponent": 2., "parameter_steps": 5)"}},
    {"int", {.type = PARAMETER_TYPE_INT, .min = -30, .max = 90}},
    {"enum", {.type = PARAMETER_TYPE_ENUM, .more = R"(, "parameter_enum": ["off", "on", "auto"])"}},
    {"blob", {.type = PARAMETER_TYPE_BLOB}},
    {"file", {.type = PARAMETER_TYPE_FILE}},
};

// Names stand without their prefix: "mmin" is set as parameter_mmin. The values are text for
// atoms_from_text(), so "70.5 30.5" is a pair, here in falling order, and "word" stands where a
// number belongs. Each change is taken back before the next one; what stays behind shows up as a
// "left" line.
static const struct {
    const char *name, *value;
} s_changes[] = {
    {"order", "3"},
    {"linknames", "1"},
    {"longname", "other name"},
    {"longname", ""},
    {"shortname", "short"},
    {"type", "0"},
    {"type", "1"},
    {"type", "2"},
    {"type", "3"},
    {"type", "9"},
    {"mmin", "50.5"},
    {"mmin", "-1000"},
    {"mmin", "word"},
    {"mmax", "30"},
    {"mmax", "1000"},
    {"mmax", "word"},
    {"enum", "one two 3"},
    {"enum", "only"},
    {"enum_icons", "a.png b.png"},
    {"range", "70.5 30.5"},
    {"range", "0 1000"},
    {"range", "5"},
    {"range", "low high"},
    {"maxval", "60"},
    {"maxval", "2.6"},
    {"maxval", "-500"},
    {"liveval", "64"},
    {"liveval", "1"},
    {"modmode", "1"},
    {"modmode", "4"},
    {"modmode", "7"},
    {"modrange", "9 3"},
    {"modrange", "9"},
    {"modrange", "a b"},
    {"initial_enable", "1"},
    {"initial", "33 34"},
    {"initial_editable", "0"},
    {"unitstyle", "2"},
    {"unitstyle", "9"},
    {"unitstyle", "77"},
    {"units", "per day"},
    {"exponent", "3"},
    {"exponent", "0"},
    {"steps", "3"},
    {"steps", "-4"},
    {"speedlim", "5"},
    {"defer", "1"},
    {"info", "what it does"},
    {"annotation_name", "a title"},
    {"invisible", "0"},
    {"invisible", "1"},
    {"invisible", "2"},
    {"type_enable", "0"},
    {"type_enable", "2"},
    {"scriptname", "script"},
    {"mapping_index", "4"},
    {"mapping_index", "word"},
    {"fileref_path", "a.wav"},
    {"noblobcache", "1"},
};

TEST_F(ParameterSettings, DependOnEachOther) {
    for (const auto& kind : s_kinds) {
        dialsettings settings = kind.settings;
        settings.name = kind.name;
        // Lives outside the lambdas: make() fills it within the first step, and the later ones use
        // it by reference.
        dial* x = nullptr;
        step(kind.name, [&] {
            x = make(kind.name, settings);
            follow(parameter(x), "parameter");
        });
        step("set", [&] { set(x, 41); });
        for (const auto& change : s_changes) {
            const std::string name = std::string("parameter_") + change.name;
            // Taken before the change, as the way back: the second function hands it to
            // parameter_setstate().
            _dictionary* const before = parameter_getstate(x);
            std::vector<atom> value = atoms_from_text(change.value);
            step_and_back(
                std::string(kind.name) + " " + change.name + " " + change.value,
                [&] {
                    void* const valueof = object_attr_get(x, "valueof"_sym);
                    // As the inspector does, where that shows it.
                    void* const place = object_attr_get(x, gensym(("_" + name).c_str())) ? x
                                        : object_attr_get(valueof, gensym(name.c_str()))
                                            ? valueof
                                            : parameter(x);
                    // Only the name on the box has the leading underscore: the box takes
                    // "_parameter_mmin", valueof and the parameter take "parameter_mmin".
                    object_attr_setvalueof(place, gensym(((place == x ? "_" : "") + name).c_str()),
                                           (long)value.size(), value.data());
                },
                [&] { parameter_setstate(x, before, nullptr); });
            // Not earlier, since step_and_back() still needs this dictionary when it undoes the
            // change.
            object_free(before);
        }
        // Removes the dial outside any step, so that the next kind's first step doesn't report it
        // as gone.
        forget(kind.name);
    }
    compare("settings");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
