// What a default says of itself, wherever it came from.
#include "kernel/attributes/attributetable.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/defaults/defaults.h"
#include "platform/desktop.h"
#include "tests/patcher/support/textbox.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/objects.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/quit.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <string>
#include <tuple>

namespace {

class Defaults : public CordTest, public TestFolder {
protected:
    // All that the window "Object Defaults" shows of it, and its value.
    static std::string told(const char* classname, const char* attribute) {
        void* const definition =
            defaults_class_attr_get(defaults_getinstance(), gensym(classname), gensym(attribute));
        if (!definition)
            return "none";
        std::string text;
        for (const char* const each :
             {"label", "style", "category", "category_first", "enumvals", "classname", "attrname"})
            if (object_attr_get(definition, gensym(each)))
                text += std::string(each) + " " + describe(definition, each) + ", ";
        const std::string name = std::string(classname) + "_" + attribute;
        return text + "is " + describe(defaults_getinstance(), name.c_str());
    }
    static void define(const char* json) {
        _dictionary* const d = parse(json);
        defaults_defineall(defaults_getinstance(), d);
        object_free(d);
    }
};

struct beam {
    object header;
    void* obex;
    long length, width, height, kind, plain;
    double tint[4];
};

zubclass* make_beam() {
    zubclass* const c =
        class_new("latebeam", nullptr, nullptr, sizeof(beam), nullptr, ATYPE_GIMME, 0);
    class_obexoffset_set(c, offsetof(beam, obex));
    const attributerow rows[] = {
        {.name = "length",
         .type = "long",
         .offset = offsetof(beam, length),
         .label = "Length",
         .style = "number",
         .defaultname = "3"},
        {.name = "width",
         .type = "long",
         .offset = offsetof(beam, width),
         .label = "Width",
         .defaultname = "4"},
        {.name = "tint",
         .type = "float64",
         .offset = offsetof(beam, tint),
         .size = 4,
         .label = "Tint",
         .style = "rgba",
         .defaultname = "0.5 0.25 0. 1."},
        {.name = "kind",
         .type = "long",
         .offset = offsetof(beam, kind),
         .label = "Kind",
         .style = "enumindex",
         .defaultname = "1",
         .enumvals = "oak steel"},
        {.name = "height", .type = "long", .offset = offsetof(beam, height), .standard = "9"},
        {.name = "plain", .type = "long", .offset = offsetof(beam, plain)},
    };
    class_addrows(c, rows);
    class_register("nobox"_sym, c);
    return c;
}

} // namespace

TEST_F(Defaults, OfFilesAreCompletedByTheirClass) {
    define(R"({"definitions": [
        {"class": "latebeam", "attr": "length", "default": 30},
        {"class": "latebeam", "attr": "width", "label": "Own width", "style": "text",
            "enumvals": ["a", "b c"], "default": [40]},
        {"class": "latebeam", "attr": "tint", "default": [1, 2]},
        {"class": "latebeam", "attr": "width", "default": 5},
        {"class": "latebeam", "default": 5}, {"attr": "width", "default": 5},
        {"class": "jpatcher", "attr": "beams"}]})");
    EXPECT_EQ(
        told("latebeam", "length"),
        "label s, style s, category slatebeam, classname slatebeam, attrname slength, is l30");
    EXPECT_EQ(told("latebeam", "width"),
              "label sOwn width, style stext, category slatebeam, enumvals sa sb c, "
              "classname slatebeam, attrname swidth, is l40");
    EXPECT_EQ(told("jpatcher", "beams"), "label s, style s, category sPatcher, category_first l1, "
                                         "classname sjpatcher, attrname sbeams, is l0");
    zubclass* const c = make_beam();
    EXPECT_EQ(told("latebeam", "length"),
              "label sLength (latebeam), style snumber, category slatebeam, classname slatebeam, "
              "attrname slength, is l30");
    EXPECT_EQ(told("latebeam", "width"),
              "label sOwn width, style stext, category slatebeam, enumvals sa sb c, "
              "classname slatebeam, attrname swidth, is l40");
    EXPECT_EQ(told("latebeam", "tint"),
              "label sTint (latebeam), style srgba, category slatebeam, classname slatebeam, "
              "attrname stint, is f0.5 f0.25 f0 f1");
    EXPECT_EQ(told("latebeam", "kind"),
              "label sKind, style senumindex, category slatebeam, enumvals soak ssteel, "
              "classname slatebeam, attrname skind, is l1");
    EXPECT_EQ(told("latebeam", "height"), "none");

    // New objects begin with them, also after they were changed; and others have the class's.
    const auto first = [c](const char* name) {
        long count = 0;
        atom* atoms = nullptr;
        return dictionary_getatoms(dictionary_prototypefromclass(c), gensym(name), &count, &atoms)
                   ? std::string("none")
                   : describe(count, atoms);
    };
    EXPECT_EQ(first("length") + " " + first("tint") + " " + first("height") + " " + first("plain"),
              "l30 f0.5 f0.25 f0 f1 l9 none");
    void* const all = defaults_getinstance();
    object_attr_setlong(all, "latebeam_length"_sym, 31);
    EXPECT_EQ(first("length"), "l31");
    // As another theme does: what somebody chose stays.
    atom standard = long_atom(50);
    for (const char* const name : {"length", "kind", "height"})
        defaults_setstandard(c, gensym(name), 1, &standard);
    EXPECT_EQ(first("length") + " " + first("kind") + " " + first("height"), "l31 l50 l50");
    EXPECT_EQ(object_attr_getlong(all, "latebeam_kind"_sym), 50);

    // What the user gives up.
    static long s_answer;
    const KeptDesktop desktop;
    g_desktop.advise = [](void*, const char*, const char*, const char*, const char*, const char*,
                          long, long, long) -> long { return s_answer; };
    object_attr_setlong(all, "latebeam_kind"_sym, 2);
    for (const auto& [answer, length, kind] :
         {std::tuple(ADVISE_FIRST, 31L, 2L), {ADVISE_SECOND, 50L, 50L}}) {
        s_answer = answer;
        atom result;
        object_method_typed(all, "defaultdefaults"_sym, 0, nullptr, &result);
        EXPECT_EQ(object_attr_getlong(all, "latebeam_length"_sym), length);
        EXPECT_EQ(object_attr_getlong(all, "latebeam_kind"_sym), kind);
    }
}

TEST_F(Defaults, OfSeveralValuesComeAsAnArray) {
    atom values[] = {long_atom(4), float_atom(2.5), symbol_atom("six")},
         choices[] = {symbol_atom("x"), symbol_atom("y")};
    atom list = object_atom(atomarray_new(3, values));
    void* const all = defaults_getinstance();
    defaults_class_addattr(all, "rope"_sym,
                           defaults_define("rope"_sym, "knots"_sym, "Knots"_sym, "text"_sym,
                                           "Boats"_sym, 2, choices, &list));
    defaults_class_addattr(
        all, "rope"_sym,
        defaults_define("rope"_sym, "end"_sym, nullptr, nullptr, nullptr, 0, nullptr, values));
    object_free(atom_getobj(&list));
    EXPECT_EQ(told("rope", "knots"), "label sKnots, style stext, category sBoats, enumvals sx sy, "
                                     "classname srope, attrname sknots, is l4 f2.5 ssix");
    EXPECT_EQ(told("rope", "end"),
              "label s, style s, category srope, classname srope, attrname send, is l4");
}

// The window shows those of patchers first, on a page of their own.
TEST_F(Defaults, OfPatchersAreTheCommonOnes) {
    struct row {
        object header;
        symbol* name;
    };
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("defaultsrow", nullptr, nullptr, sizeof(row), nullptr, ATYPE_CANT, 0);
        class_addmethod(
            made, (method) + [](row*) { return defaults_getinstance(); }, "getfirstobject",
            ATYPE_CANT, 0);
        class_addmethod(
            made, (method) + [](row* x) { return x->name; }, "getname", ATYPE_CANT, 0);
        return made;
    }();
    define(R"({"definitions": [{"class": "jpatcher", "attr": "sails"},
        {"class": "boat", "attr": "sails", "label": "Patcher"}]})");
    method filter = nullptr;
    object_method(defaults_getinstance(), "inspector_getcommontabfiltermethod"_sym, &filter);
    ASSERT_TRUE(filter);
    auto* const x = (row*)object_alloc(c);
    for (const auto& [name, common] : {std::pair("jpatcher_sails", 1L), {"boat_sails", 0L}}) {
        x->name = gensym(name);
        EXPECT_EQ((long)filter(x), common) << name;
    }
    object_free(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
