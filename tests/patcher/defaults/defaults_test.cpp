// What a default says of itself, wherever it came from.
#include "kernel/attributes/attributetable.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/defaults/defaults.h"
#include "platform/desktop.h"
#include "tests/patcher/support/records.h"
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

// Tests work on the one object that defaults_getinstance() gives. Definitions reach it as JSON
// through define(), from the rows of a class, from defaults_define() or from files in package
// folders. What came of them is read back with told(), or from the dictionary a new object begins
// with. Since that object is shared, tests mostly use class names of their own; "paddle" serves
// several, and whoever changes its defaults has to put them back.
class Defaults : public CordTest, public TestFolder {
protected:
    // All that the window "Object Defaults" shows of it, and its value.
    static std::string told(const char* classname, const char* attribute) {
        void* const definition =
            defaults_class_attr_get(defaults_getinstance(), gensym(classname), gensym(attribute));
        // Tells an attribute without a definition from one whose parts are merely empty.
        if (!definition)
            return "none";
        std::string text;
        // Parts the definition doesn't have are left out, while an empty symbol still shows as a
        // bare "s". In describe's output a letter for the type precedes each value, as in l30 or
        // f0.5.
        for (const char* const each :
             {"label", "style", "category", "category_first", "enumvals", "classname", "attrname"})
            if (object_attr_get(definition, gensym(each)))
                text += std::string(each) + " " + describe(definition, each) + ", ";
        // The value isn't read from the definition but from the common object, where it is an
        // attribute named after both: "latebeam" and "length" make latebeam_length.
        const std::string name = std::string(classname) + "_" + attribute;
        return text + "is " + describe(defaults_getinstance(), name.c_str());
    }
    // The dictionary is freed at once, so defaults_defineall must not leave anything pointing into
    // it.
    static void define(const char* json) {
        _dictionary* const d = parse(json);
        defaults_defineall(defaults_getinstance(), d);
        object_free(d);
    }
};

// The rows of make_beam reach these fields by offset, so their types have to agree: long for
// "long", and four doubles for the "float64" of size 4.
struct beam {
    object header;
    void* obex;
    long length, width, height, kind, plain;
    double tint[4];
};

// Must be called after define(), as the test is about files that name a class before it exists.
// The rows differ on purpose: most have a defaultname, height has only a standard, and plain has
// neither.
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

// Definitions from a file come first and the class later. What the file left open is then filled
// in from the class, while what it said stays.
TEST_F(Defaults, OfFilesAreCompletedByTheirClass) {
    // Width is defined twice, and the first one holds: 40, not 5. A default may be a bare number
    // or an array. The entries that lack a class or an attribute must not disturb the others.
    define(R"({"definitions": [
        {"class": "latebeam", "attr": "length", "default": 30},
        {"class": "latebeam", "attr": "width", "label": "Own width", "style": "text",
            "enumvals": ["a", "b c"], "default": [40]},
        {"class": "latebeam", "attr": "tint", "default": [1, 2]},
        {"class": "latebeam", "attr": "width", "default": 5},
        {"class": "latebeam", "default": 5}, {"attr": "width", "default": 5},
        {"class": "jpatcher", "attr": "beams"}]})");
    // While the class is unknown, label and style are empty and the category is the name of the
    // class.
    EXPECT_EQ(
        told("latebeam", "length"),
        "label s, style s, category slatebeam, classname slatebeam, attrname slength, is l30");
    EXPECT_EQ(told("latebeam", "width"),
              "label sOwn width, style stext, category slatebeam, enumvals sa sb c, "
              "classname slatebeam, attrname swidth, is l40");
    // Patchers get a category of their own and the mark category_first.
    EXPECT_EQ(told("jpatcher", "beams"), "label s, style s, category sPatcher, category_first l1, "
                                         "classname sjpatcher, attrname sbeams, is l0");
    zubclass* const c = make_beam();
    // The label and style come from the class, but 30 from the file beats its 3. A label filled in
    // later has the class name in brackets behind it; compare kind below, which no file named and
    // which is plain "Kind".
    EXPECT_EQ(told("latebeam", "length"),
              "label sLength (latebeam), style snumber, category slatebeam, classname slatebeam, "
              "attrname slength, is l30");
    EXPECT_EQ(told("latebeam", "width"),
              "label sOwn width, style stext, category slatebeam, enumvals sa sb c, "
              "classname slatebeam, attrname swidth, is l40");
    // Here the file doesn't win: its [1, 2] gives way to the four values of the class.
    EXPECT_EQ(told("latebeam", "tint"),
              "label sTint (latebeam), style srgba, category slatebeam, classname slatebeam, "
              "attrname stint, is f0.5 f0.25 f0 f1");
    EXPECT_EQ(told("latebeam", "kind"),
              "label sKind, style senumindex, category slatebeam, enumvals soak ssteel, "
              "classname slatebeam, attrname skind, is l1");
    // A standard alone makes no definition, though new objects still begin with it, as the 9 below
    // shows.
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
    // Setting the common attribute changes the prototype too, without any further call.
    object_attr_setlong(all, "latebeam_length"_sym, 31);
    EXPECT_EQ(first("length"), "l31");
    // As another theme does: what somebody chose stays.
    atom standard = long_atom(50);
    // Only length was set by hand, so it keeps its 31; kind and height take the new standard of
    // 50.
    for (const char* const name : {"length", "kind", "height"})
        defaults_setstandard(c, gensym(name), 1, &standard);
    EXPECT_EQ(first("length") + " " + first("kind") + " " + first("height"), "l31 l50 l50");
    EXPECT_EQ(object_attr_getlong(all, "latebeam_kind"_sym), 50);

    // What the user gives up.
    static long s_answer;
    const KeptDesktop desktop;
    // The desktop takes a plain function pointer, so the lambda can't capture anything. It can
    // reach s_answer because that is static.
    g_desktop.advise = [](void*, const char*, const char*, const char*, const char*, const char*,
                          long, long, long) -> long { return s_answer; };
    object_attr_setlong(all, "latebeam_kind"_sym, 2);
    // The first answer has to be tried first, as it leaves the chosen 31 and 2 alone. The second
    // gives both up for 50, the standard set last, and not for the 30 of the file.
    for (const auto& [answer, length, kind] :
         {std::tuple(ADVISE_FIRST, 31L, 2L), {ADVISE_SECOND, 50L, 50L}}) {
        s_answer = answer;
        atom result;
        object_method_typed(all, "defaultdefaults"_sym, 0, nullptr, &result);
        EXPECT_EQ(object_attr_getlong(all, "latebeam_length"_sym), length);
        EXPECT_EQ(object_attr_getlong(all, "latebeam_kind"_sym), kind);
    }
}

// A default of several values is handed over as one atom that holds an atomarray.
TEST_F(Defaults, OfSeveralValuesComeAsAnArray) {
    atom values[] = {long_atom(4), float_atom(2.5), symbol_atom("six")},
         choices[] = {symbol_atom("x"), symbol_atom("y")};
    atom list = object_atom(atomarray_new(3, values));
    void* const all = defaults_getinstance();
    defaults_class_addattr(all, "rope"_sym,
                           defaults_define("rope"_sym, "knots"_sym, "Knots"_sym, "text"_sym,
                                           "Boats"_sym, 2, choices, &list));
    // Here values stands for its first atom alone, so the default is just 4. Without a label,
    // style or category the first two are empty, and the class name serves as category.
    defaults_class_addattr(
        all, "rope"_sym,
        defaults_define("rope"_sym, "end"_sym, nullptr, nullptr, nullptr, 0, nullptr, values));
    // Freed before told() asks for the values, so the definition can't depend on this array any
    // more.
    object_free(atom_getobj(&list));
    EXPECT_EQ(told("rope", "knots"), "label sKnots, style stext, category sBoats, enumvals sx sy, "
                                     "classname srope, attrname sknots, is l4 f2.5 ssix");
    EXPECT_EQ(told("rope", "end"),
              "label s, style s, category srope, classname srope, attrname send, is l4");
}

// The window shows those of patchers first, on a page of their own.
TEST_F(Defaults, OfPatchersAreTheCommonOnes) {
    // Stands in for a row of the window. The filter gets nothing but such an object, which can
    // tell the common object it belongs to and its attribute name.
    struct row {
        object header;
        symbol* name;
    };
    // Being static, the class is made once only, however often the test runs in one process.
    // Objects are allocated from the pointer, so it isn't registered under a name.
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("defaultsrow", nullptr, nullptr, sizeof(row), nullptr, ATYPE_CANT, 0);
        // The plus turns the lambda into a function pointer, which can then be cast to method.
        class_addmethod(
            made, (method) + [](row*) { return defaults_getinstance(); }, "getfirstobject",
            ATYPE_CANT, 0);
        class_addmethod(
            made, (method) + [](row* x) { return x->name; }, "getname", ATYPE_CANT, 0);
        return made;
    }();
    // The label "Patcher" on boat is a trap: the filter must go by the class and not by that word.
    define(R"({"definitions": [{"class": "jpatcher", "attr": "sails"},
        {"class": "boat", "attr": "sails", "label": "Patcher"}]})");
    method filter = nullptr;
    object_method(defaults_getinstance(), "inspector_getcommontabfiltermethod"_sym, &filter);
    ASSERT_TRUE(filter);
    auto* const x = (row*)object_alloc(c);
    for (const auto& [name, common] : {std::pair("jpatcher_sails", 1L), {"boat_sails", 0L}}) {
        // One row serves for both names, so the filter has to ask for the name at every call.
        x->name = gensym(name);
        EXPECT_EQ((long)filter(x), common) << name;
    }
    object_free(x);
}

namespace {

// All three rows of make_paddle point at the one field length, so setting any of these attributes
// changes the same number.
struct paddle {
    object header;
    void* obex;
    long length;
};

// Known from files before it is there.
zubclass* make_paddle() {
    zubclass* const c =
        class_new("paddle", nullptr, nullptr, sizeof(paddle), nullptr, ATYPE_GIMME, 0);
    class_obexoffset_set(c, offsetof(paddle, obex));
    // The mark nodefaultname keeps hidden out of the definitions, so told() answers "none", though
    // dumpclass still writes its default of 1.
    const attributerow rows[] = {
        {.name = "length",
         .type = "long",
         .offset = offsetof(paddle, length),
         .label = "Length",
         .style = "number",
         .defaultname = "30",
         .enumvals = "short long"},
        {.name = "hidden",
         .type = "long",
         .offset = offsetof(paddle, length),
         .marks = "nodefaultname",
         .defaultname = "1"},
        {.name = "bare", .type = "long", .offset = offsetof(paddle, length), .defaultname = ""},
    };
    class_addrows(c, rows);
    // The value for patchers of old files: 77 in place of 30, as
    // OfOldFilesAndOfPatchersComeBeforeThoseOfAll checks.
    class_attr_addattr_parse(c, "length", "legacydefault", "long"_sym, 0, "77");
    class_register("nobox"_sym, c);
    return c;
}

// Several tests need the class, but its name is to be registered once. Whichever test asks first
// makes it.
zubclass* paddle_class() {
    static zubclass* const c = make_paddle();
    return c;
}

} // namespace

TEST_F(Defaults, OfOthersOrWithoutAValueChangeNothing) {
    // Covers a class that is never made, an entry without an attribute, an attribute whose default
    // comes from the file, and one that the class doesn't have and that gets no default.
    define(R"({"definitions": [{"class": "oar", "attr": "length", "default": 30},
        {"class": "oar", "default": 5}, {"class": "paddle", "attr": "bare", "default": 7},
        {"class": "paddle", "attr": "later"}]})");
    void* const all = defaults_getinstance();
    auto* const x = (paddle*)object_alloc(paddle_class());
    EXPECT_EQ(told("oar", ""), "none");
    EXPECT_EQ(told("paddle", "hidden"), "none");
    EXPECT_EQ(told("paddle", "bare"),
              "label s, style s, category spaddle, classname spaddle, attrname sbare, is l7");

    // Written straight into the field, and equal to the default of 30, so that the object can
    // follow when the default changes.
    x->length = 30;
    defaults_update_transaction_begin(all);
    // A change to another class within the transaction must leave the paddle at 30.
    object_attr_setlong(all, "oar_length"_sym, 31);
    defaults_update_transaction_object_apply(all, x);
    EXPECT_EQ(x->length, 30);
    object_attr_setlong(all, "paddle_length"_sym, 32);
    defaults_update_transaction_object_apply(all, x);
    EXPECT_EQ(x->length, 32);
    defaults_update_transaction_end(all);
    // The default is still 32, but with the transaction over nothing is applied any more, and the
    // 30 stays.
    x->length = 30;
    defaults_update_transaction_object_apply(all, x);
    EXPECT_EQ(x->length, 30) << "of a transaction that has ended";
    // Back to 30, which other tests of the shared class expect.
    object_attr_setlong(all, "paddle_length"_sym, 30);

    void* const later = defaults_class_attr_get(all, "paddle"_sym, "later"_sym);
    EXPECT_EQ(defaults_comparevalue(x, "later"_sym), 0);
    // Sets the value to no atoms at all, which must not fail any later question about it.
    object_attr_setvalueof(later, "value"_sym, 0, nullptr);
    EXPECT_EQ(defaults_comparevalue(x, "later"_sym), 0) << "neither has a value";
    long count = 0;
    atom* atoms = nullptr;
    char allocated = 0;
    // Both ways of asking have to report an error for a missing value, not hand out an empty one
    // as a success.
    EXPECT_NE(defaults_attr_getvalueof(x, "later"_sym, &count, &atoms, &allocated), 0);
    EXPECT_NE(object_attr_getvalueof(all, "paddle_later"_sym, &count, &atoms), 0);
    object_free(x);

    // What isn't there is no part of them, and one that ends isn't that of all.
    defaults_class_addattr(all, "paddle"_sym, nullptr);
    const KeptDesktop desktop;
    // With this answer defaultdefaults really goes through the definitions, after a null was added
    // to them.
    g_desktop.advise = [](void*, const char*, const char*, const char*, const char*, const char*,
                          long, long, long) -> long { return ADVISE_SECOND; };
    object_method_typed(all, "defaultdefaults"_sym, 0, nullptr, nullptr);
    // The object in use is set aside first, so that defaults_getinstance() has to give another and
    // only that one is freed. Afterwards the symbol must hold nothing, and the old object is put
    // back for the other tests.
    object_free(std::exchange("defs"_sym->thing, nullptr) == all ? defaults_getinstance()
                                                                 : nullptr);
    EXPECT_EQ("defs"_sym->thing, nullptr);
    "defs"_sym->thing = all;
}

// What a new object begins with that a file says nothing of.
TEST_F(Defaults, OfOldFilesAndOfPatchersComeBeforeThoseOfAll) {
    zubclass* const c = paddle_class();
    const auto first = [c] {
        _dictionary* const d = parse(R"({"width": 3})");
        // Only missing keys are copied: width keeps its 3 in every result, while length is filled
        // in.
        dictionary_copyunique_defaults(d, c);
        std::string text;
        for (symbol* const name : {"length"_sym, "width"_sym}) {
            long count = 0;
            atom* atoms = nullptr;
            dictionary_getatoms(d, name, &count, &atoms);
            text += (text.empty() ? "" : " ") + describe(count, atoms);
        }
        object_free(d);
        return text;
    };
    // This symbol holds the dictionary of the patcher being read. It is emptied for the first
    // check, where no file is read and the common 30 holds.
    void* const file = std::exchange("#PD"_sym->thing, nullptr);
    EXPECT_EQ(first(), "l30 l3");
    // A file that doesn't speak of modernui counts as old, just like one that sets it to 0: both
    // get 77. Only with 1 is it 30.
    for (const auto& [text, length] : {std::pair("{}", "l77 l3"),
                                       {R"({"appversion": {"modernui": 0}})", "l77 l3"},
                                       {R"({"appversion": {"modernui": 1}})", "l30 l3"}}) {
        _dictionary* const d = parse(text);
        "#PD"_sym->thing = d;
        EXPECT_EQ(first(), length) << text;
        object_free(d);
    }
    "#PD"_sym->thing = file;

    // An object of defaults for one patcher, with a length of 12. The common object keeps its 30.
    void* const own = object_new("nobox"_sym, "defaults"_sym);
    object_method(own, "initnameddefault"_sym, "paddle"_sym, "length"_sym);
    object_attr_setlong(own, "paddle_length"_sym, 12);
    _jpatcher* const p = new_patcher(R"({"boxes": [{"box": {"zubclass": "textbox", "id": "a"}}]})");
    EXPECT_EQ(jpatcher_getoverriddenprototype(p, c), nullptr);
    // Held by reference: freeing the patcher doesn't free it, so the test does that itself, and
    // only after the patcher is gone.
    object_obex_storeflags(p, "defaults"_sym, own, KFLAG_REF);
    // The patcher whose defaults count is found through this symbol, so it is set for the two
    // calls and then restored. The second call must give the same 12 with the prototype already
    // there.
    void* const before = std::exchange("#P"_sym->thing, (void*)p);
    EXPECT_EQ(first(), "l12 l3");
    EXPECT_EQ(first(), "l12 l3");
    "#P"_sym->thing = before;
    // Making the prototype must not leave an additional box in the patcher.
    EXPECT_EQ(boxes_of(p), "a");
    void* const prototype = jpatcher_getoverriddenprototype(p, c);
    EXPECT_TRUE(prototype);
    EXPECT_EQ(jpatcher_getoverriddenprototype(p, c), prototype) << "made once";
    object_free(p);
    object_free(own);
}

TEST_F(Defaults, ComeFromAllPackagesAndAreWrittenForTheFirst) {
    // Static, as the callback below is a plain function pointer and can't capture them.
    static t_pathid first, second;
    static bool s_enabled;
    first = id("first");
    second = id("second");
    // Puts two folders of the test in the place of the packages. The old function is kept and set
    // again at the end, since the table is shared by all tests.
    const auto before = std::exchange(g_upcalls.packages_createsubpathlist, [](const char*, long) {
        _linklist* const folders = linklist_new();
        // The entries are folder ids cast to pointers, not objects, so the list must not free them
        // along with itself.
        linklist_flags(folders, KFLAG_DATA);
        for (const t_pathid folder : {first, second})
            if (s_enabled)
                linklist_append(folders, (void*)(intptr_t)folder);
        return folders;
    });
    // The flag has to be set first, as the folders are asked for while starting up. What was read
    // outlasts the shutdown, and the checks below rely on that.
    const auto start = [](bool enabled) {
        s_enabled = enabled;
        defaults_startup();
        defaults_shutdown();
    };
    // The files differ only in the attribute they define, so told() reveals which of them were
    // read.
    const auto file = [](const char* name) {
        return R"({"definitions": [{"class": "crate", "attr": ")" + std::string(name) +
               R"(", "default": 5}]})";
    };
    // Both endings, zubpat and zubdefines, are read, and from both folders; the text file holds an
    // equally good definition but has to be ignored.
    write("first/sizes.zubpat", file("size"));
    write("first/notes.txt", file("weight"));
    write("second/heights.zubdefines", file("height"));
    start(true);
    EXPECT_NE(told("crate", "size"), "none");
    EXPECT_EQ(told("crate", "weight"), "none");
    EXPECT_NE(told("crate", "height"), "none");

    zubclass* const c = paddle_class();
    void* const all = defaults_getinstance();
    // The class is registered in "nobox", so asking for it in the other namespace only posts a
    // message and writes no file.
    object_method(all, "dumpclass"_sym, c->name, ps_);
    EXPECT_EQ(posted(), "defaults dump: unknown class paddle") << "boxes are meant";
    object_method(all, "dumpclass"_sym, c->name, "nobox"_sym);
    // The new file is named after the class and goes to the first folder; the second stays as it
    // was.
    EXPECT_EQ(listing("first"), "notes.txt paddle.zubdefines sizes.zubpat");
    EXPECT_EQ(listing("second"), "heights.zubdefines");
    // Parsed and written again before comparing, so that only the content counts and not the
    // layout of the file. The enumvals "short long" of the row have become an array of two.
    _dictionary* const d = parse(read("first/paddle.zubdefines").c_str());
    EXPECT_EQ(::json(d), R"({"definitions":[{"default":1,"class":"paddle","attr":"hidden"},)"
                         R"({"default":30,"class":"paddle","attr":"length","label":"Length",)"
                         R"("style":"number","enumvals":["short","long"]}]})");
    object_free(d);
    // Starts once more with an empty list of folders, so that dumpclass has nowhere to write and
    // says so.
    start(false);
    object_method(all, "dumpclass"_sym, c->name, "nobox"_sym);
    EXPECT_EQ(posted(), "defaults dump: no default-definitions folder");
    g_upcalls.packages_createsubpathlist = before;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
