/*
 * Checks how boxes and patchers are searched for, named, described and reached by path. The
 * fixture writes two files and loads one of them, so each test starts with a song that holds a
 * subpatcher saved within it and an abstraction from the other file. Tests that need more of a
 * patcher's surroundings, such as an owner or a held object, set those fields by hand and put them
 * back before the song is freed.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxpath.h"
#include "patcher/functions.h"
#include "patcher/names/description.h"
#include "patcher/names/finding.h"
#include "patcher/patcher.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/textbox.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/loader.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstring>
#include <string>
#include <utility>

// A patcher with others inside it, one of them from a file.
class Finding : public CordTest, public TestFolder {
protected:
    void SetUp() override {
        CordTest::SetUp();
        start_objects();
        // Has to be written before the song is loaded, as the box "f" there is made from this
        // file.
        write("scale.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "s1", "text": "+ 5"}}]}})");
        write("song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "a", "text": "Select 5", "varname": "Picker"}},
            {"box": {"zubclass": "newobj", "id": "b", "text": "+ 7"}},
            {"box": {"zubclass": "newobj", "id": "p", "text": "p Verse one", "patcher":
                {"fileversion": 1, "boxes": [
                    {"box": {"zubclass": "newobj", "id": "c", "text": "+ 75"}},
                    {"box": {"zubclass": "newobj", "id": "d", "text": "+ 7"}}]}}},
            {"box": {"zubclass": "newobj", "id": "f", "text": "scale"}}]}})");
        song = (_jpatcher*)fileload("song.zubpat", id());
        // Drops what loading has logged.
        posted();
    }
    // The song was loaded by this class, so it is freed here, before the base class takes down the
    // rest.
    void TearDown() override {
        object_free(song);
        CordTest::TearDown();
    }

    _jbox* box(const char* id) const { return jpatcher_getboxfromid(song, gensym(id)); }
    _jpatcher* inside(const char* id) const { return (_jpatcher*)jbox_get_object(box(id)); }

    // "a b, 2 in Verse"
    std::string find(const char* text, long flags) const {
        // The results start with leftovers, so that a search without hits also has to overwrite
        // them. If it left an array pointer alone, the text returned says so.
        long count = 7, patchers = 7; // of a search before
        atom old[7] = {}, *ids = old, *pairs = old;
        object_method(song, "find"_sym, text, flags, &count, &ids, &patchers, &pairs);
        if (ids == old || pairs == old)
            return "what was there before";
        std::string found;
        for (long i = 0; i < count; ++i)
            found += (i ? " " : "") + std::string(atom_getsym(ids + i)->name);
        // The second array holds two atoms for each patcher: its id at 2 * i, the number of hits
        // in it at 2 * i + 1.
        for (long i = 0; i < patchers; ++i)
            found += ", " + std::to_string(atom_getlong(pairs + 2 * i + 1)) + " in " +
                     jpatcher_frompatcherid(atom_getsym(pairs + 2 * i))->name->name;
        // Both arrays belong to the caller.
        sysmem_freeptr(ids);
        sysmem_freeptr(pairs);
        return found;
    }

    _jpatcher* song = nullptr;
};

TEST_F(Finding, LooksWhereTheFlagsSay) {
    // Hits in the song itself are listed by id, those further inside just counted per patcher. "+
    // 7" is also part of "+ 75", hence 2 in Verse, and 1 when whole texts are asked for. Case is
    // ignored unless FIND_CASE is given, and "Picker" is a name, which FIND_TEXT alone doesn't
    // look at. FIND_CLASS goes by what a box holds, so "jpatch" finds both boxes with patchers.
    const struct {
        const char* text;
        long flags;
        const char* found;
    } cases[] = {
        {"+ 7", FIND_TEXT, "b, 2 in Verse"},
        {"+ 7", FIND_TEXT | FIND_WHOLE, "b, 1 in Verse"},
        {"5", FIND_TEXT, "a, 1 in scale, 1 in Verse"},
        {"select", FIND_TEXT, "a"},
        {"select", FIND_TEXT | FIND_CASE, ""},
        {"pick", FIND_TEXT, ""},
        {"pick", FIND_TEXT | FIND_NAME, "a"},
        {"Picker", FIND_NAME | FIND_CASE | FIND_WHOLE, "a"},
        {"jpatch", FIND_CLASS, "f p"},
        {"jpatch", FIND_CLASS | FIND_WHOLE, ""},
        {"", FIND_TEXT, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.text) + " " + std::to_string(c.flags));
        EXPECT_EQ(find(c.text, c.flags), c.found);
    }
    // Without places for the results the search fails instead of writing to them.
    EXPECT_EQ(jpatcher_find(song, "a", FIND_TEXT, nullptr, nullptr, nullptr, nullptr), -1);
}

TEST_F(Finding, CallsPatchersByTheirNames) {
    char text[512], display[512];
    const auto named = [&](_jpatcher* x) {
        jpatcher_namestring(x, text);
        return std::string(text);
    };
    EXPECT_EQ(named(song), "song");
    _jpatcher* const untitled = new_patcher();
    EXPECT_EQ(named(untitled), "patcher");
    untitled->title = "A title"_sym;
    EXPECT_EQ(jpatcher_getmenuclassname(untitled, nullptr), "A title"_sym);
    // A name that is a file's loses its extension.
    untitled->name = "raw.zubpat"_sym;
    EXPECT_EQ(named(untitled), "raw");

    // The size includes the final zero: with 6, five letters of "abstraction" are left.
    const auto described = [&](_jpatcher* x, long size = 512) {
        jpatcher_getdescription(x, text, size);
        return std::string(text);
    };
    EXPECT_EQ(described(song), "");
    EXPECT_EQ(described(inside("p")), "subpatcher Verse one");
    EXPECT_EQ(described(inside("f")), "abstraction scale.zubpat");
    EXPECT_EQ(described(inside("f"), 6), "abstr");

    const auto help = [&](const char* id, const char* name_space) {
        // Something is in there beforehand, so the empty text expected next must have been written
        // by the call.
        strcpy(display, "of another box");
        jbox_get_helpname_for_namespace(box(id), gensym(name_space), text, display, sizeof(text));
        EXPECT_STREQ(display, "");
        return std::string(text);
    };
    EXPECT_EQ(help("f", "box"), "patcher");
    EXPECT_EQ(help("a", "other"), "Select");
    // Until a help file with its name can be found, the abstraction gets the help of "patcher", as
    // above. With this file in the default path the answer becomes "scale".
    write("scale.zubhelp", "{}");
    path_setdefault(id(), 0);
    EXPECT_EQ(help("f", "box"), "scale");
    path_setdefault(0, 0);
}

TEST_F(Finding, LeadsToBoxesByTheirPath) {
    // A path starts at the outermost patcher and joins the ids of the boxes with "::", so
    // resolving it has to start from that same patcher.
    _jbox* const c = jpatcher_getboxfromid(inside("p"), "c"_sym);
    EXPECT_EQ(jbox_get_boxpath(box("a")), "a"_sym);
    EXPECT_EQ(jbox_get_boxpath(c), "p::c"_sym);
    EXPECT_EQ(jpatcher_resolvebox_boxpath(song, "p::c"_sym), c);
    EXPECT_EQ(jbox_get_boxpath(nullptr), ps_);
    // Patchers that an object holds: one of several, and one of an object that belongs to another.
    _jpatcher* const held = new_patcher();
    _jbox *const owner = box("a"), *const part = new_box(new_patcher());
    // The owner says which of its patchers this is, and the 7 ends up in the path after a dot:
    // "a.7::d".
    object_addmethod(
        owner, (method) + [](void*, void*) { return 7L; }, "getindex", ATYPE_CANT, 0);
    object_obex_storeflags(owner, "#B"_sym, owner, KFLAG_REF);
    held->owner = (object*)owner;
    EXPECT_EQ(jbox_get_boxpath(new_box(held, R"({"id": "d"})")), "a.7::d"_sym);
    // Now the holder isn't "a" but an object whose "owner" attribute leads there. The path follows
    // it, and without an index from the holder there is no number.
    object_addattr(part, attribute_new("owner", "object"_sym, 0, nullptr, nullptr));
    object_attr_setobj(part, "owner"_sym, owner);
    held->owner = (object*)part;
    EXPECT_EQ(jbox_get_boxpath(new_box(held, R"({"id": "e"})")), "a::e"_sym);
    // The link was made by hand, and "held" doesn't belong to the box, so it is undone.
    held->owner = nullptr;
    // However deep: one that is cut would name another box.
    _jpatcher* inner = new_patcher();
    std::string path;
    // Each round puts a patcher into a box of the one before. The 60 ids and the "::" between them
    // come to 2988 characters, too many for a small fixed buffer.
    for (int i = 0; i < 60; ++i) {
        const std::string id = "a-rather-long-name-of-a-box-in-a-deep-patcher-" + std::to_string(i);
        inner = new_subpatcher(inner, "{}", ("{\"id\": \"" + id + "\"}").c_str());
        path += (i ? "::" : "") + id;
    }
    EXPECT_EQ(jbox_get_boxpath(inner->box)->name, path);
}

TEST_F(Finding, DescribesOtherKindsOfBoxes) {
    // The patcher answers with a new dictionary through the pointer, which the caller has to free.
    // Without an answer the text is "none".
    const auto transformed = [](_jpatcher* x, const char* message) {
        _dictionary* d = nullptr;
        object_method(x, gensym(message), gensym(message), &d);
        const std::string text = d ? ::json(d) : "none";
        object_free(d);
        return text;
    };
    // What comes from a file is named by it, while what was saved in the song takes its contents
    // along, with the words after "p" as arguments. Turning the abstraction into a subpatcher
    // copies its contents, too.
    EXPECT_TRUE(transformed(inside("f"), "transform_tobpatcher")
                    .starts_with(R"({"zubclass":"bpatcher","name":"scale",)"));
    const std::string embedded = transformed(inside("p"), "transform_tobpatcher");
    EXPECT_TRUE(embedded.starts_with(R"({"zubclass":"bpatcher","embed":1,"patcher":{)"));
    EXPECT_TRUE(embedded.ends_with(R"(,"args":["Verse","one"]})")) << embedded;
    const std::string sub = transformed(inside("f"), "transform_tosubpatcher");
    EXPECT_TRUE(sub.starts_with(R"({"zubclass":"newobj","text":"patcher scale","patcher":{)"))
        << sub;
    // Neither 0 nor 1, so each answer must be written. Becoming a subpatcher is offered to the
    // abstraction, not to what already is one.
    long enabled = 5;
    for (const auto& [id, expected] : {std::pair("f", 1L), std::pair("p", 0L)}) {
        object_method(inside(id), "transfprm_subpatcher_enable"_sym, nullptr, &enabled);
        EXPECT_EQ(enabled, expected);
    }

    _jpatcher* const copy = new_patcher();
    object_method(copy, "pastefrompatcher"_sym, inside("p"));
    EXPECT_EQ(boxes_of(copy), boxes_of(inside("p")));
}

// Objects may call their help, and themselves, as they like.
TEST_F(Finding, AsksObjectsForTheNameOfTheirHelp) {
    _jbox* const plain = new_textbox(song, "plain");
    _jbox* const holder = new_textbox(song, "holder");
    auto* const held = (_jbox*)new_textbox(song, "held");
    // Gives both texts as "name|display". They start as "before", which shows up if a call leaves
    // one of them untouched.
    const auto help = [](_jbox* x, long size) {
        char name[64] = "before", display[512] = "before";
        jbox_get_helpname_for_namespace(x, "box"_sym, name, display, size);
        return std::string(name) + "|" + display;
    };
    const std::string usual = help(plain, 64);
    EXPECT_EQ(usual, std::string(jbox_getdescription(plain)->name) + "|");
    // For a while "holder" appears to hold another box, whose methods are then asked for help. The
    // old value is kept and put back below, as "held" remains a box of its own in the song.
    object* const own = std::exchange(holder->firstin, &held->header);
    object_addmethod(
        held,
        (method) + [](_jbox* x,
                      char* text) { strcpy(text, (x->id->name + std::string(" help")).c_str()); },
        "helpname", ATYPE_CANT, 0);
    EXPECT_EQ(help(holder, 64), "held help|");
    object_addmethod(
        held,
        (method) + [](_jbox* x,
                      char* text) { strcpy(text, (x->id->name + std::string(" shown")).c_str()); },
        "helpdisplayname", ATYPE_CANT, 0);
    EXPECT_EQ(help(holder, 64), "held help|held shown");
    // The size limits the name alone: 5 leaves "held" and the final zero, while the display name
    // stays whole.
    EXPECT_EQ(help(holder, 5), "held|held shown");
    holder->firstin = own;

    // A help file of the older kind does, too.
    write("scale.help", "");
    path_setdefault(id(), 0);
    char text[512];
    jpatcher_helpname(inside("f"), text);
    EXPECT_STREQ(text, "scale");
    path_setdefault(0, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
