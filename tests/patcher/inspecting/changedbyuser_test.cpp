// What the inspector and boxes that become others ask of attributes.
#include "kernel/attributes/attributevalue.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/inspecting/attributequeries.h"
#include "patcher/patcher.h"
#include "tests/patcher/support/textbox.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/transforms.h"
#include "zub/typedmess.h"

#include <gtest/gtest.h>

#include <array>
#include <utility>

using Attributes = CordTest;

// Each row sets a value from text, touches the attribute and then reads whether it counts as
// dirty, which depends on the entry for "textbox" in the defaults file written here.
TEST_F(Attributes, CountAsChangedUnlessTheyAreAsTheDefaultsSay) {
    const TestFolder files;
    files.write("transform-defaults.json", R"({"textbox": {"fontsize": 12.0, "hint": "some",
        "varname": "##uniqueid##", "background": 1, "patching_position": [5.0, 6.0],
        "patching_size": [7.0, 8.0, 9.0]}})");
    // The default path outlives this test, so the old one is kept and put back after the table.
    // Later tests would otherwise still look for their files in this folder.
    const t_pathid before = path_getdefault();
    path_setdefault(files.id(), 1); // the program has a file of that name, too
    _jbox* const x = new_textbox(new_patcher(), "a");
    // A font size 0.00000005 off the default passes as equal, one 0.0000002 off doesn't, so the
    // tolerance lies between. The default "##uniqueid##" is met by a "u" and exactly nine digits:
    // eight, ten, another first letter or a letter among the digits all count as changed.
    const struct {
        const char *name, *value;
        long changed;
    } cases[] = {
        {"fontsize", "12.00000005", 0},
        {"fontsize", "12.0000002", 1},
        {"fontsize", "11.9", 1},
        {"hint", "some", 0},
        {"hint", "other", 1},
        {"varname", "u123456789", 0},
        {"varname", "u12345678", 1},
        {"varname", "u1234567890", 1},
        {"varname", "x123456789", 1},
        {"varname", "u12345678x", 1},
        {"varname", "ux23456789", 1},
        {"background", "1", 0},
        {"background", "0", 1},
        {"patching_position", "5 6", 0},
        {"patching_position", "5 7", 1},
        {"patching_position", "4 6", 1},
        {"patching_size", "7 8", 1}, // another number of values
        {"fontname", "Courier", 1},  // it doesn't say
        {"nothing", "5", 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.name) + " " + c.value);
        // The rows share one box, so what the row before has marked must go first. The check below
        // proves that it has.
        object_attr_cleanall(x);
        EXPECT_EQ(object_attr_getdirty(x, gensym(c.name)), 0); // nobody has set it
        object_attr_setparse(x, gensym(c.name), c.value);
        object_attr_touch(x, gensym(c.name));
        EXPECT_EQ(object_attr_getdirty(x, gensym(c.name)), c.changed) << describe(x, c.name);
    }
    path_setdefault(before, 1);
    // Without values there is nothing to take along.
    atom none;
    object_addattr_atoms(x, "empty", "long"_sym, 0, 0, &none);
    object_attr_touch(x, "empty"_sym);
    EXPECT_EQ(object_attr_getdirty(x, "empty"_sym), 0);
    // A frozen one was chosen, whatever it says.
    object_attr_setparse(x, "hint"_sym, "some");
    // The mark is an attribute of the attribute: "frozen" with the value 1 is hung on "hint", and
    // that alone settles the answer.
    object_attr_addattr_parse(x, "hint", "frozen", "long"_sym, 0, "1");
    EXPECT_EQ(object_attr_getdirty(x, "hint"_sym), 1);
}

// By their marks, one at a time: what the inspector shows and how, and what edits take along.
TEST_F(Attributes, AreWhatTheirMarksSay) {
    _jbox* const x = new_textbox(new_patcher(), "a");
    // The labels make up the expected texts of the table below, joined in this order, so a
    // question added in the middle changes where its label appears there.
    const std::pair<const char*, long (*)(void*, symbol*)> questions[] = {
        {"of boxes", object_attr_jboxattr},
        {"inspectable", object_attr_inspectable},
        {"unique", object_attr_unique},
        {"with a default", object_attr_hasdefault},
        {"with a default of looks", object_attr_appearancedefault},
        {"frozen", object_attr_frozen},
    };
    // Joins the labels of the questions answered with yes. An answer that is neither 0 nor 1 gets
    // "not 1: " before its label, so a merely nonzero result fails the comparison.
    const auto answers = [&](const char* name) {
        std::string all;
        for (const auto& [what, ask] : questions)
            if (const long answer = ask(x, gensym(name)))
                all += (all.empty() ? "" : ", ") + std::string(answer == 1 ? "" : "not 1: ") + what;
        return all;
    };
    // For "jboxattr", "invisible", "unique" and "frozen" a value of 0 is as good as no mark.
    // "default" is different: its 0 is the default itself, so having it is enough. "alias",
    // "invisible" and "dynamicattr" take an attribute out of the inspector.
    const struct {
        const char *mark, *type, *value, *answers;
    } cases[] = {
        {"label", "symbol", "Loudness", "inspectable"},
        {"jboxattr", "long", "1", "of boxes, inspectable"},
        {"jboxattr", "long", "0", "inspectable"},
        {"alias", "symbol", "loudness", ""},
        {"invisible", "long", "1", ""},
        {"invisible", "long", "0", "inspectable"},
        {"dynamicattr", "long", "1", ""},
        {"unique", "long", "1", "inspectable, unique"},
        {"unique", "long", "0", "inspectable"},
        {"default", "long", "0", "inspectable, with a default"},
        {"defaultname", "symbol", "loud", "inspectable, with a default"},
        {"appearance_default", "symbol", "loud", "inspectable, with a default of looks"},
        {"frozen", "long", "1", "inspectable, frozen"},
        {"frozen", "long", "0", "inspectable"},
    };
    const atom value = long_atom(3);
    int number = 0;
    for (const auto& c : cases) {
        // A fresh attribute for each row, "marked1", "marked2" and so on, keeps the marks of one
        // row from adding to those of the next.
        const std::string name = "marked" + std::to_string(++number);
        object_addattr_atoms(x, name.c_str(), "long"_sym, 0, 1, (atom*)&value);
        object_attr_addattr_parse(x, name.c_str(), c.mark, gensym(c.type), 0, c.value);
        EXPECT_EQ(answers(name.c_str()), c.answers) << c.mark << " " << c.value;
    }
    // Here no mark is needed: the flag given when the attribute is made already keeps it from
    // being inspectable. A name that the box doesn't have gets no for every question instead of an
    // error.
    object_addattr_atoms(x, "secret", "long"_sym, ATTR_FLAG_USER_NOGET, 1, (atom*)&value);
    EXPECT_EQ(answers("secret"), "");
    EXPECT_EQ(answers("nobody's"), "");
}

// A host application asks for it, and keeps it with the rest.
TEST_F(Attributes, IncludeTheLatencyThatAHostAsksFor) {
    _jbox* const x = new_textbox(new_patcher(), "a");
    _jpatcher* const p = new_patcher();
    // The patcher defines its attributes on the object that is passed along, here a box of another
    // patcher, so they can be read from there.
    object_method(p, "defineattributes"_sym, x);
    object_attr_setlong(x, "latency"_sym, 5); // the host's own
    EXPECT_EQ(object_attr_getlong(x, "latency"_sym), 0);
    void* const attribute = object_attr_get(x, "latency"_sym);
    std::string text;
    // The marks are read from the attribute object itself, not from the box. In the text a letter
    // for the type comes before the value: "l1" is the long 1, "s" starts a symbol.
    for (const char* const each : {"invisible", "category", "label"}) {
        const AttributeValue value(attribute, gensym(each));
        text += describe(value.count, value.atoms) + "\n";
    }
    EXPECT_EQ(text, "l1\nsZub for Rondo\nsDefined Latency (ms)\n");
    _dictionary* const d = dictionary_new();
    object_method(p, "saveattributes"_sym, nullptr, d);
    // Starts at -1, so that the 0 expected below can only have come out of the dictionary. An
    // entry that wasn't saved would leave the -1.
    long latency = -1;
    dictionary_getlong(d, "latency"_sym, &latency);
    EXPECT_EQ(latency, 0);
    object_free(d);
}

// The patcher answers these messages by writing through the pointers it is given, so the variables
// start with zeros or null and show whether an answer has arrived.
TEST_F(Attributes, OfAPatcherHaveAnInspectorOfTheirOwn) {
    _jpatcher* const p = new_patcher();
    double x = 0, y = 0, width = 0, height = 0;
    object_method(p, "inspector_rect"_sym, &x, &y, &width, &height);
    EXPECT_EQ((std::array{x, y, width, height}), (std::array{100., 100., 560., 500.}));
    _jrgba color{};
    object_method(p, "inspector_color"_sym, &color);
    EXPECT_EQ((std::array{color.red, color.green, color.blue, color.alpha}),
              (std::array{243 / 255., 237 / 255., 235 / 255., 1.}));
    symbol *title = nullptr, *names[3]{}, *id = nullptr;
    // The name is swapped by hand and put back at the end of each round. A patcher without a name
    // must not be read through its null pointer: its title is just " inspector", with the space in
    // front.
    for (symbol* const name : {"my song"_sym, (symbol*)nullptr}) {
        symbol* const before = std::exchange(p->name, name);
        object_method(p, "inspector_title"_sym, &title);
        EXPECT_EQ(title, name ? "my song inspector"_sym : " inspector"_sym);
        p->name = before;
    }
    object_method(p, "inspector_fontattr"_sym, names, names + 1, names + 2);
    EXPECT_EQ((std::array{names[0], names[1], names[2]}),
              (std::array{"fontname"_sym, "fontsize"_sym, "fontface"_sym}));
    object_method(p, "inspector_toolbarid"_sym, &id);
    EXPECT_EQ(id, "patcherinspector"_sym);
    // Long names of settings need room.
    _jbox* const inspector = new_textbox(p, "inspector");
    // The box gets a "name_width" of 0 first, so the 260 read afterwards must have been set by the
    // patcher's message.
    const atom none = long_atom(0);
    object_addattr_atoms(inspector, "name_width", "long"_sym, 0, 1, (atom*)&none);
    object_method(p, "inspector_customize"_sym, inspector);
    EXPECT_EQ(object_attr_getlong(inspector, "name_width"_sym), 260);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
