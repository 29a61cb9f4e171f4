/*
 * Checks the life of a box: how it is built from a dictionary or a patcher, what it takes from
 * them, how its attributes behave and what is cleared when it is freed. Two small box classes
 * stand in for real objects, one that gets a dictionary and keeps its text as atoms, and one
 * without either flag. Their constructors share one path, which runs jbox_new first and jbox_ready
 * last. The last test builds unregistered classes to see which attributes and messages each class
 * flag brings.
 */
#include "kernel/attributes/attributes.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/patcher.h"
#include "tests/patcher/support/patcher.h"
#include "tests/support/atoms.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/format.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/zubstring.h"

#include <cstring>
#include <utility>

namespace {

// A box with a text that it keeps as atoms, and one that is made the old way.
zubclass* s_text_class;
zubclass* s_plain_class;

// Builds a box in the order that jbox_new and jbox_ready need. If jbox_new reports an error, the
// half-made object is freed and null is returned, so object_new_typed gives null as well. The box
// is its own first inlet target, and this is set before jbox_ready.
void* make(zubclass* c, long flags, long count, atom* atoms) {
    auto* box = (_jbox*)object_alloc(c);
    if (jbox_new(box, flags, count, atoms)) {
        object_free(box);
        return nullptr;
    }
    box->firstin = &box->header;
    jbox_ready(box);
    return box;
}

void* text_new(symbol*, long count, atom* atoms) {
    return make(s_text_class, boxflag_textatoms | boxflag_growboth, count, atoms);
}

void* plain_new(symbol*, long count, atom* atoms) {
    return make(s_plain_class, boxflag_growboth, count, atoms);
}

// The flags have to be on the class before it is registered, and the box attributes are added
// before that too. Both classes get color and font attributes.
zubclass* make_class(const char* name, method constructor, long flags) {
    zubclass* c =
        class_new(name, constructor, (method)jbox_free, sizeof(_jbox), nullptr, ATYPE_GIMME, 0);
    c->flags |= flags;
    jbox_initclass(c, boxflag_colorattr | boxflag_fontattr);
    class_register("box"_sym, c);
    return c;
}

class Box : public PatcherTest {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        // The fixture is built anew for each test, but a class stays registered for the whole
        // process, so the two are made once.
        if (!s_text_class) {
            s_text_class = make_class("texttestbox", (method)text_new, CLASS_FLAG_NEWDICTIONARY);
            s_plain_class = make_class("plaintestbox", (method)plain_new, 0);
        }
    }

    // Sets the arguments that replace #1, #2 and so on in the texts of boxes. The first atom is
    // not #1: with 1001, 5 and saw, #1 becomes 5 and #2 becomes saw.
    _jpatcher* patcher_with_arguments(std::vector<atom> arguments) {
        _jpatcher* p = new_patcher();
        object_addattr_atoms(p, "arguments", "atom"_sym, 0, (long)arguments.size(),
                             arguments.data());
        return p;
    }
};

} // namespace

TEST_F(Box, TakesItsPlaceFromItsDictionary) {
    _jpatcher* p = new_patcher();
    // The presentation place stays zero unless the dictionary turns presentation on. Without a
    // presentation_rect, or with one whose width is 0, the whole patching place is used, so 5, 6
    // and 8 of the fourth case are dropped too.
    const struct {
        const char* json;
        _rect patching, presentation;
    } cases[] = {
        {R"({"patching_rect": [1, 2, 30, 40]})", {1, 2, 30, 40}, {}},
        {R"({"rect": [1, 2, 30, 40]})", {1, 2, 30, 40}, {}}, // old files
        {R"({"patching_rect": [1, 2, 30, 40], "presentation": 1})", {1, 2, 30, 40}, {1, 2, 30, 40}},
        {R"({"patching_rect": [1, 2, 30, 40], "presentation": 1,
             "presentation_rect": [5, 6, 0, 8]})",
         {1, 2, 30, 40},
         {1, 2, 30, 40}},
        {R"({"patching_rect": [1, 2, 30, 40], "presentation": 1,
             "presentation_rect": [5, 6, 70, 80]})",
         {1, 2, 30, 40},
         {5, 6, 70, 80}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.json);
        _jbox* b = new_box(p, c.json);
        ASSERT_TRUE(b);
        EXPECT_EQ(memcmp(&b->patching_rect, &c.patching, sizeof(_rect)), 0);
        EXPECT_EQ(memcmp(&b->presentation_rect, &c.presentation, sizeof(_rect)), 0);
    }
}

TEST_F(Box, TakesNamesOfSeveralWords) {
    _jbox* const b = new_box(new_patcher(), "{}");
    // The whole text becomes one symbol, though parsing it as atoms would give two for "808 kick"
    // and a number for "5".
    for (const char* typed : {"knob", "my knob", "808 kick", "5"}) {
        object_attr_setparse(b, "varname"_sym, typed);
        EXPECT_STREQ(jbox_get_varname(b)->name, typed);
    }
}

TEST_F(Box, NeedsAPatcherThatCodeGave) {
    _jpatcher* p = new_patcher();
    // A dictionary or a symbol under #P, as a file could hold, does not count as a patcher.
    for (const char* json : {"{}", R"({"#P": {"boxes": []}})", R"({"#P": "p"})"}) {
        SCOPED_TRACE(json);
        _dictionary* d = parse(json);
        atom argument;
        atom_setobj(&argument, d);
        // With this thing cleared, the constructor cannot take the patcher from there. It is put
        // back before the checks, since it is shared by the whole process.
        auto* const created = "#P"_sym->thing;
        "#P"_sym->thing = nullptr;
        EXPECT_FALSE(object_new_typed("box"_sym, "texttestbox"_sym, 1, &argument));
        "#P"_sym->thing = created;
        // The dictionary still belongs to the caller when the box could not be made.
        object_free(d);
        EXPECT_NE(posted().find("no patcher in box dictionary constructor"), std::string::npos);
    }
    // A refused box must not be left in the patcher's count.
    EXPECT_EQ(jpatcher_get_count(p), 0);
}

TEST_F(Box, CanBeMadeFromAPatcherAlone) {
    _jpatcher* p = new_patcher();
    atom argument;
    atom_setobj(&argument, p);
    // This class lacks the flag for dictionaries, so its argument is the patcher itself. The box
    // still gets an id under which the patcher finds it.
    auto* b = (_jbox*)object_new_typed("box"_sym, "plaintestbox"_sym, 1, &argument);
    ASSERT_TRUE(b);
    EXPECT_EQ(b->patcher, &p->header);
    EXPECT_EQ(jpatcher_getboxfromid(p, b->id), b);
}

TEST_F(Box, TellsWhatItsObjectUnderstands) {
    _jbox* const b = new_box(new_patcher());
    EXPECT_EQ(jbox_get_understanding(b, "loadbang"_sym), 1);
    EXPECT_EQ(jbox_get_understanding(b, "no such message"_sym), 0);
    EXPECT_EQ(jbox_get_understanding(nullptr, "loadbang"_sym), 0);
}

TEST_F(Box, SharesNoId) {
    _jpatcher* p = new_patcher();
    // With this dictionary present, the patcher records which new id replaced an old one.
    p->namechanges = dictionary_new(); // as while pasting
    _jbox* a = new_box(p, R"({"id": "obj-7"})");
    _jbox* b = new_box(p, R"({"id": "obj-7"})");
    EXPECT_EQ(a->id, "obj-7"_sym);
    EXPECT_NE(b->id, a->id);
    EXPECT_EQ(jpatcher_getnamechange(p, "obj-7"_sym), b->id); // for pasted cords
    // The field is emptied in the same step, so the patcher is not left with a pointer to a freed
    // dictionary.
    object_free(std::exchange(p->namechanges, nullptr));
    EXPECT_EQ(jpatcher_getboxfromid(p, "obj-7"_sym), a);
    EXPECT_EQ(jpatcher_getboxfromid(p, b->id), b);
    symbol* const first = b->id;
    // An id that another box has, and an empty one, are both ignored and leave the box with the id
    // it had.
    for (const char* taken : {"obj-7", ""})
        object_attr_setsym(b, "id"_sym, gensym(taken));
    EXPECT_EQ(b->id, first);
    object_attr_setsym(b, "id"_sym, "new"_sym);
    // The patcher's lookup follows the change: the old id finds nothing and the new one finds the
    // box.
    EXPECT_EQ(jpatcher_getboxfromid(p, first), nullptr);
    EXPECT_EQ(jpatcher_getboxfromid(p, "new"_sym), b);
    object_free(b);
    EXPECT_EQ(jpatcher_getboxfromid(p, "new"_sym), nullptr);
}

TEST_F(Box, GoesWhereItsDictionarySays) {
    _jpatcher* p = new_patcher();
    _jbox* a = new_box(p, R"({"id": "obj-1"})");
    _jbox* b = new_box(p, R"({"orderfront": 1})");
    _jbox* c = new_box(p, R"({"orderbefore": "obj-1"})");
    _jbox* d = new_box(p);
    // The list grows from a to a b, as orderfront puts b at its end, then to c a b and at last to
    // d c a b, since a box without wishes goes to the head. The loop follows the links from d and
    // compares each with the expected box.
    for (_jbox* expected = d; _jbox * each : {d, c, a, b}) {
        EXPECT_EQ(each, expected);
        expected = jbox_get_nextobject(each);
    }
}

// What an abstraction's arguments replace must be there again when it is saved.
TEST_F(Box, KeepsWhatArgumentsReplaced) {
    _jpatcher* p = patcher_with_arguments({long_atom(1001), long_atom(5), symbol_atom("saw")});
    _dictionary* d = parse(R"({"text": "osc #1 #2", "fontname": "#2", "fontsize": 20})");
    // As a reference the patcher is not owned by the dictionary, so freeing the dictionary below
    // leaves it alive.
    dictionary_appendobject_flags(d, "#P"_sym, p, KFLAG_REF);
    atom argument;
    atom_setobj(&argument, d);
    auto* b = (_jbox*)object_new_typed("box"_sym, "texttestbox"_sym, 1, &argument);
    ASSERT_TRUE(b);
    EXPECT_EQ(describe(b, "boxatoms"), "sosc l5 ssaw");
    // The atoms hold the replaced text, while the text as typed is kept apart for saving.
    auto* typed = (_string*)object_attr_getobj(b, "frozen_text"_sym);
    ASSERT_TRUE(typed);
    EXPECT_STREQ(string_getptr(typed), "osc #1 #2");

    EXPECT_EQ(b->fontname, "saw"_sym);
    // An attribute that an argument filled is frozen with the typed "#2" as its saved value. The
    // size of 20 was given as a plain number, so it is not frozen.
    EXPECT_EQ(object_attr_attr_getlong(b, "fontname"_sym, "frozen"_sym), 1);
    EXPECT_EQ(object_attr_attr_getsym(b, "fontname"_sym, "freezevalue"_sym), "#2"_sym);
    EXPECT_FALSE(object_attr_attr_get(b, "fontsize"_sym, "frozen"_sym));
    void* replaced = nullptr;
    ASSERT_EQ(dictionary_getdictionary(d, "replaced_args"_sym, &replaced), 0);
    // The one entry is for fontname; the text is not counted here, as it is kept in frozen_text.
    EXPECT_EQ(dictionary_getentrycount((_dictionary*)replaced), 1);
    object_free(d);
}

TEST_F(Box, InstanceAttributesReplaceNoObject) {
    _jpatcher* p = new_patcher();
    // A key that names one of the box's own attributes must not overwrite it, or "patcher" would
    // put a dictionary where the box expects its patcher. Plain values such as those of "mine"
    // become new attributes marked as instance attributes, and the dictionary under "held" gives
    // none.
    _jbox* b = new_box(p, R"({"instance_attributes": {"patcher": {"boxes": []}, "mine": [1, 2],
                              "textfield": 5, "held": {"a": 1}}})");
    ASSERT_TRUE(b);
    EXPECT_EQ(jbox_get_patcher(b), p);
    EXPECT_EQ(describe(b, "mine"), "l1 l2");
    EXPECT_EQ(object_attr_attr_getlong(b, "mine"_sym, "instanceattr"_sym), 1);
    EXPECT_FALSE(object_attr_get(b, "held"_sym));
}

TEST_F(Box, FreezesAttributesOnceItIsReady) {
    _jpatcher* p = new_patcher();
    // The name "nosuch" belongs to no attribute and is passed over without harm to the others.
    _jbox* b = new_box(p, R"({"hint": "first", "frozen_box_attributes": ["hint", "nosuch"],
                              "saved_attribute_attributes": {"hint": {"label": "Help"}}})");
    EXPECT_EQ(object_attr_attr_getlong(b, "hint"_sym, "frozen"_sym), 1);
    EXPECT_EQ(object_attr_attr_getsym(b, "hint"_sym, "freezevalue"_sym), "first"_sym);
    EXPECT_EQ(object_attr_attr_getsym(b, "hint"_sym, "label"_sym), "Help"_sym);
    void* left = nullptr;
    // The list of names to freeze is kept with the object until jbox_ready has used it, and must
    // then be gone.
    object_obex_lookup(b, "frozen_pendingattrs"_sym, &left);
    EXPECT_FALSE(left);
}

TEST_F(Box, IsForgottenWhenItIsFreed) {
    _jpatcher* p = new_patcher();
    show(p);
    _jbox* b = new_box(p, R"({"id": "obj-1"})");
    EXPECT_EQ("g_zub_newest_box"_sym->thing, b);
    // Set by hand, so that freeing the box has a pointer to clear here.
    p->lastnewbox = b;
    notified();
    object_free(b);
    // The first 14 characters are exactly "box free obj-1"; more may follow them.
    EXPECT_EQ(notified().substr(0, 14), "box free obj-1");
    EXPECT_FALSE("g_zub_newest_box"_sym->thing);
    EXPECT_FALSE(p->lastnewbox);
    EXPECT_EQ(jpatcher_get_count(p), 0);
    EXPECT_FALSE(jpatcher_getboxfromid(p, "obj-1"_sym));
}

// Otherwise a freed box would stay in the patcher, whose next save would read it.
TEST_F(Box, CannotLoseItsPatcher) {
    _jpatcher* p = new_patcher();
    _jbox* b = new_box(p, R"({"id": "obj-1"})");
    // Neither null nor another patcher may replace the one that the box was made in.
    for (void* other : {(void*)nullptr, (void*)new_patcher()}) {
        EXPECT_NE(object_attr_setobj(b, "patcher"_sym, other), KERR_NONE);
        EXPECT_EQ(jbox_get_patcher(b), p);
    }
    object_free(b);
    _dictionary* d = dictionary_new();
    EXPECT_EQ(jpatcher_appendtodictionary(p, d), KERR_NONE);
    object_free(d);
    EXPECT_EQ(jpatcher_get_count(p), 0);
}

TEST_F(Box, ColorMessageAndAttributeReadTheSameNumbersDifferently) {
    _jpatcher* p = new_patcher();
    _jbox* b = new_box(p, "{}", "texttestbox");
    // Both ways read 1 as the same palette color, but they part on 20, which is a color for the
    // message and white for the attribute. Three numbers are divided by 255 by the message and
    // taken as they are by the attribute, so 255 stays 255. Alpha ends at 1 in each case.
    const struct {
        bool message;
        std::vector<long> values;
        _jrgba color;
    } cases[] = {
        {true, {0}, {1, 1, 1, 1}},
        {true, {1}, {204 / 255., 156 / 255., 97 / 255., 1}},
        {true, {20}, {1, 138 / 255., 215 / 255., 1}},
        {true, {255, 0, 0}, {1, 0, 0, 1}},
        {false, {1}, {204 / 255., 156 / 255., 97 / 255., 1}},
        {false, {20}, {1, 1, 1, 1}},
        {false, {-1}, {1, 1, 1, 1}},
        {false, {255, 0, 0}, {255, 0, 0, 1}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.values));
        std::vector<atom> atoms(c.values.size());
        for (size_t i = 0; i < atoms.size(); ++i)
            atom_setlong(&atoms[i], c.values[i]);
        // None of the expected colors has these values, so a call that changes nothing fails the
        // checks.
        b->color = {.1, .2, .3, .4};
        if (c.message)
            jbox_legacycolormessage(b, nullptr, (long)atoms.size(), atoms.data());
        else
            object_attr_setvalueof(b, "color"_sym, (long)atoms.size(), atoms.data());
        EXPECT_DOUBLE_EQ(b->color.red, c.color.red);
        EXPECT_DOUBLE_EQ(b->color.green, c.color.green);
        EXPECT_DOUBLE_EQ(b->color.blue, c.color.blue);
        EXPECT_DOUBLE_EQ(b->color.alpha, c.color.alpha);
    }
    // Two values are neither a palette index nor a color, and the attribute reports an error.
    atom two[2] = {};
    EXPECT_EQ(object_attr_setvalueof(b, "color"_sym, 2, two), -1);
}

// A script painter may be missing on this machine only.
TEST_F(Box, KeepsThePainterFileWithoutAPainter) {
    _jpatcher* p = new_patcher();
    _jbox* b = new_box(p, R"({"jspainterfile": "rings.js"})");
    EXPECT_EQ(object_attr_getsym(b, "jspainterfile"_sym), "rings.js"_sym);
    object_attr_setsym(b, "jspainterfile"_sym, ps_);
    EXPECT_EQ(object_attr_getsym(b, "jspainterfile"_sym), ps_);
}

TEST_F(Box, FollowsItsPatcherAndItsPainter) {
    _jpatcher* const p = new_patcher();
    // This has to be set before the box is made, which takes it over at that moment.
    p->textjustification = 2;
    _jbox* const box = new_box(p);
    EXPECT_EQ(box->textjustification, 2);
    for (const char locked : {0, 1}) { // where it is played, only its object says what it takes
        p->locked = locked;
        EXPECT_EQ(describe(box, "droprole"), locked ? "" : "sbox");
    }
    p->locked = 1;
    // The class is made once. Its objects have 8 bytes behind the header, where the attribute
    // keeps its symbol.
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("testpainter", nullptr, nullptr, sizeof(object) + 8, nullptr, ATYPE_CANT, 0);
        class_addattr(
            made, attr_offset_new("filename", "symbol"_sym, 0, nullptr, nullptr, sizeof(object)));
        return made;
    }();
    void* const painter = object_alloc(c);
    object_attr_setsym(painter, "filename"_sym, "lamp.js"_sym);
    // The box holds the painter without owning it, so the reference has to be removed before the
    // painter is freed.
    object_obex_storeflags(box, "jspainter"_sym, painter, KFLAG_REF);
    EXPECT_EQ(describe(box, "jspainterfile"), "slamp.js");
    object_obex_chuck(box, "jspainter"_sym);
    object_free(painter);
}

TEST(BoxClass, FlagsSelectWhatAClassHas) {
    // This test has no fixture, so it must start the kernel itself before it makes classes.
    start_kernel();
    // These classes are not registered, so the test may free each one when it is done.
    const auto made = [](const char* name, long flags) {
        zubclass* c = class_new(name, nullptr, nullptr, sizeof(_jbox), nullptr, ATYPE_GIMME, 0);
        jbox_initclass(c, flags);
        return c;
    };
    zubclass* plain = made("boxclasstest plain", 0);
    for (const char* name : {"fontname", "color", "textjustification"})
        EXPECT_FALSE(class_attr_get(plain, gensym(name))) << name;
    EXPECT_FALSE(class_fastmess(plain, "settext"_sym));
    EXPECT_FALSE(class_fastmess(plain, "bfixwidth"_sym));
    class_free(plain);

    zubclass* fixed = made("boxclasstest fixed", boxflag_fixwidth | boxflag_noclick);
    // Without a text field there is no text to fit, so the message goes back to the default size.
    // The text class below gets a different function under the same name.
    EXPECT_EQ(class_fastmess(fixed, "bfixwidth"_sym)->function, (method)jbox_set_to_defaultsize);
    auto* const ignoreclick = (_attr*)class_attr_get(fixed, "ignoreclick"_sym);
    EXPECT_EQ(ignoreclick->flags & 0xfff, 0x302);
    class_free(fixed);

    zubclass* text = made("boxclasstest text", boxflag_textfield | boxflag_fixwidth);
    EXPECT_EQ(class_fastmess(text, "bfixwidth"_sym)->function, (method)jbox_bfixwidth);
    // The text field flag brings the font attributes by itself, as boxflag_fontattr is not given
    // here.
    EXPECT_TRUE(class_attr_get(text, "fontsize"_sym));
    // A subpatcher's contents come under the key "patcher", too.
    EXPECT_TRUE(((_attr*)class_attr_get(text, "patcher"_sym))->flags & ATTR_FLAG_NODICT);
    class_free(text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
