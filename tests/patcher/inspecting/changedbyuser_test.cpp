// What the inspector and boxes that become others ask of attributes.
#include "kernel/attributes/attributevalue.h"
#include "kernel/object/symbol_literal.h"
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

using Attributes = CordTest;

TEST_F(Attributes, CountAsChangedUnlessTheyAreAsTheDefaultsSay) {
    const TestFolder files;
    files.write("transform-defaults.json", R"({"textbox": {"fontsize": 12.0, "hint": "some",
        "varname": "##uniqueid##", "background": 1, "patching_position": [5.0, 6.0],
        "patching_size": [7.0, 8.0, 9.0]}})");
    const t_pathid before = path_getdefault();
    path_setdefault(files.id(), 1); // the program has a file of that name, too
    _jbox* const x = new_textbox(new_patcher(), "a");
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
        object_attr_cleanall(x);
        EXPECT_EQ(object_attr_getdirty(x, gensym(c.name)), 0); // nobody has set it
        object_attr_setparse(x, gensym(c.name), c.value);
        object_attr_touch(x, gensym(c.name));
        EXPECT_EQ(object_attr_getdirty(x, gensym(c.name)), c.changed) << describe(x, c.name);
    }
    path_setdefault(before, 1);
    // A frozen one was chosen, whatever it says.
    object_attr_setparse(x, "hint"_sym, "some");
    object_attr_addattr_parse(x, "hint", "frozen", "long"_sym, 0, "1");
    EXPECT_EQ(object_attr_getdirty(x, "hint"_sym), 1);
}

// A host application asks for it, and keeps it with the rest.
TEST_F(Attributes, IncludeTheLatencyThatAHostAsksFor) {
    _jbox* const x = new_textbox(new_patcher(), "a");
    _jpatcher* const p = new_patcher();
    object_method(p, "defineattributes"_sym, x);
    object_attr_setlong(x, "latency"_sym, 5); // the host's own
    EXPECT_EQ(object_attr_getlong(x, "latency"_sym), 0);
    void* const attribute = object_attr_get(x, "latency"_sym);
    std::string text;
    for (const char* const each : {"invisible", "category", "label"}) {
        const AttributeValue value(attribute, gensym(each));
        text += describe(value.count, value.atoms) + "\n";
    }
    EXPECT_EQ(text, "l1\nsZub for Rondo\nsDefined Latency (ms)\n");
    _dictionary* const d = dictionary_new();
    object_method(p, "saveattributes"_sym, nullptr, d);
    long latency = -1;
    dictionary_getlong(d, "latency"_sym, &latency);
    EXPECT_EQ(latency, 0);
    object_free(d);
}

// Long names of settings need room.
TEST_F(Attributes, HaveAWiderColumnOfNamesInTheInspectorOfAPatcher) {
    _jpatcher* const p = new_patcher();
    _jbox* const inspector = new_textbox(p, "inspector");
    atom width;
    atom_setlong(&width, 0);
    object_addattr_atoms(inspector, "name_width", "long"_sym, 0, 1, &width);
    object_method(p, "inspector_customize"_sym, inspector);
    EXPECT_EQ(object_attr_getlong(inspector, "name_width"_sym), 260);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
