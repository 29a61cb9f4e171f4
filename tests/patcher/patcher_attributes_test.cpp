/*
 * Sets and reads attributes of real patchers by name, with values given and compared as text.
 * Nearly all of the tests go through write, which parses text into atoms for the setter, and read,
 * which prints the atoms of the getter with a letter for their type. Thus a test sees the setter's
 * result, the value that was really kept and its type. Some attributes reach beyond one patcher,
 * to the user's defaults, to global names or to a shared colour, and the tests put back or give up
 * what they changed there.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/defaults/defaults.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "tests/patcher/support/patcher.h"
#include "tests/support/atoms.h"
#include "tests/support/insisting.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/format.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cmath>
#include <set>

using PatcherAttributes = PatcherTest;

// Prints each atom behind a letter for its type, so "10" written to gridsize reads back as "f10
// f10". An object shows as "o" without its address, which differs from run to run. A getter that
// fails gives "none", and no atoms are freed then.
static std::string read(void* x, const char* name) {
    long count = 0;
    atom* atoms = nullptr;
    if (object_attr_getvalueof(x, gensym(name), &count, &atoms))
        return "none";
    std::string text = describe(count, atoms);
    sysmem_freeptr(atoms);
    return text;
}

// Gives back the setter's own result, 0 where the value was taken and -1 where it was refused.
// Empty text may leave no atoms at all, so the pointer is checked before it is freed.
static long write(void* x, const char* name, const char* text) {
    long count = 0;
    atom* atoms = nullptr;
    atom_setparse(&count, &atoms, text);
    const long result = object_attr_setvalueof(x, gensym(name), count, atoms);
    if (atoms)
        sysmem_freeptr(atoms);
    return result;
}

TEST_F(PatcherAttributes, ReadBackWhatTheyAccept) {
    _jpatcher* p = new_patcher();
    // The rows run in order on one patcher and build on each other. The empty gridsize is refused
    // and must leave the "f8 f12" of the row before, and devicewidth reads 300 because an openrect
    // of that width was set earlier.
    const struct {
        const char* name;
        const char* text;
        long result;
        const char* value;
    } cases[] = {
        {"gridsize", "10", 0, "f10 f10"},
        {"gridsize", "8 12", 0, "f8 f12"},
        {"gridsize", "", -1, "f8 f12"},
        {"boxanimatetime", "20000", 0, "l10000"},
        {"boxanimatetime", "-5", 0, "l0"},
        {"title", "my patch 2", 0, "smy patch 2"},
        {"enablehscroll", "7", 0, "l1"},
        {"enablehscroll", "", -1, "l1"},
        {"locked", "0", 0, "l1"},
        {"dirty", "0", 0, "l0"},
        {"dirty", "1", 0, "l1"},
        {"dirty", "0", 0, "l1"}, // only saving does that
        {"openrect", "1 2 3", -1, "f0 f0 f0 f0"},
        {"openrect", "1 2 300 400", 0, "f1 f2 f300 f400"},
        {"devicewidth", "", -1, "f300"}, // taken from openrect
        {"rect", "5 6 70 80", 0, "f5 f6 f70 f80"},
        {"collective", "", -1, "o"},
        {"noedit", "0", -1, "l0"},
        {"zoomfactor", "1.5", 0, "f1.5"},
        {"tallnewobj", "2", 0, "l1"},
        {"locked_bgcolor", "0.5 0.25 1", 0, "f0.5 f0.25 f1 f1"},
        {"default_sigplcolor", "0.5 0.5 0.5 0.5", 0, "f0.5 f0.5 f0.5 f0.5"},
        {"workspacedisabled", "1", 0, "l1"},
        {"fontsize", "14", 0, "f14"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.name) + " " + c.text);
        EXPECT_EQ(write(p, c.name, c.text), c.result);
        EXPECT_EQ(read(p, c.name), c.value);
    }
    // Without a title of its own the patcher falls back to its name for the full title.
    write(p, "title", "");
    EXPECT_EQ(read(p, "fulltitle"), "s" + std::string(p->name->name));
}

TEST_F(PatcherAttributes, StartWithTheirDefaults) {
    _jpatcher* p = new_patcher();
    EXPECT_EQ(read(p, "unlocked_iocolor"), "f0.33 f0.33 f0.33 f1");
    EXPECT_EQ(read(p, "default_matrixplcolor"), "f0.5 f0.9 f0.5 f1");
    EXPECT_EQ(read(p, "default_multichannelplcolor"), "f0 f0 f0 f0");
    EXPECT_EQ(read(p, "patchlinecolor"), read(p, "default_plcolor"));
    EXPECT_EQ(read(p, "fontname"), "sArial");
    EXPECT_EQ(read(p, "classnamespace"), "sbox");
    EXPECT_EQ(read(p, "zubclass"), "sjpatcher");
    EXPECT_EQ(read(p, "toppatcher"), "o");
    EXPECT_EQ(read(p, "parentclass"), "s"); // there is none around it
}

TEST_F(PatcherAttributes, FollowTheUsersDefaultsWithoutBecomingTheirOwn) {
    const InsistingUser user;
    void* const defaults = defaults_getinstance();
    _jpatcher* const open = new_patcher();
    for (const char* name : {"patchlinecolor", "locked_bgcolor"}) {
        SCOPED_TRACE(name);
        const std::string key = std::string("jpatcher_") + name;
        // Read before the default changes, so that the last check of the loop has the original
        // value to compare with.
        const std::string factory = read(open, name);
        write(defaults, key.c_str(), "0.5 0.25 0.125 1");
        // The patcher that was open already and one made after the change must both show the new
        // colour, while localstyle stays 0: the value is looked up and not copied into them.
        for (_jpatcher* const p : {open, new_patcher()}) {
            EXPECT_EQ(read(p, name), "f0.5 f0.25 f0.125 f1");
            EXPECT_EQ(p->localstyle, 0u);
        }
        atom result;
        object_method_typed(defaults, "defaultdefaults"_sym, 0, nullptr, &result);
        EXPECT_EQ(read(open, name), factory);
    }
}

TEST_F(PatcherAttributes, HaveFlagsAndLabels) {
    _jpatcher* p = new_patcher();
    const struct {
        const char* name;
        long flags;
        const char* label;
    } cases[] = {
        {"count", 514, ""},
        {"pathname", 770, ""},
        {"classnamespace", 768, ""},
        {"title", 0, "Title"},
        {"bottomtoolbarpinned", 0, "Pin Bottom Toolbar on Open"},
        {"editing_bgcolor", 0, "Unlocked Patcher Background Color"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        void* attribute = object_attr_get(p, gensym(c.name));
        ASSERT_TRUE(attribute);
        EXPECT_EQ(((_attr*)attribute)->flags & ~ATTR_FLAG_TOUCHED, c.flags);
        symbol* label = object_attr_getsym(attribute, "label"_sym);
        EXPECT_STREQ(label ? label->name : "", c.label);
        // An attribute without a label is expected to be invisible, and one with a label is not:
        // !*c.label is 1 for "" and 0 for "Title".
        EXPECT_EQ(object_attr_getlong(attribute, "invisible"_sym), !*c.label);
    }
}

// Every attribute can be read, and refuses or stores nonsense without harm.
TEST_F(PatcherAttributes, SurviveAnyValue) {
    _jpatcher* p = new_patcher();
    // These are read like the others but not written, since they hold objects and the nonsense
    // below is no object.
    const std::set<std::string> pointers{"box", "controller", "project", "collective", "saver"};
    long count = 0;
    symbol** names = nullptr;
    ASSERT_EQ(object_attr_getnames(p, &count, &names), 0);
    EXPECT_GT(count, 100);
    for (long i = 0; i < count; ++i) {
        SCOPED_TRACE(names[i]->name);
        long size = 0;
        atom* atoms = nullptr;
        EXPECT_EQ(object_attr_getvalueof(p, names[i], &size, &atoms), 0);
        sysmem_freeptr(atoms);
        if (pointers.count(names[i]->name))
            continue;
        for (const char* text : {"", "-1", "foo 2 bar 4 5 6 7"})
            write(p, names[i]->name, text);
    }
    sysmem_freeptr(names);
    // The loop has written to this attribute, too. An empty name gives up whatever global name was
    // left from that.
    write(p, "globalpatchername", "");
    // Levels are held between -200 and 60, so 500 becomes 60 and -500 becomes -200, while -3
    // passes unchanged. NaN compares with no limit. It has to leave 60, which is also what the row
    // before has set.
    for (const auto& [level, kept] :
         {std::pair(500., 60.), {NAN, 60.}, {-500., -200.}, {-3., -3.}}) {
        object_attr_setfloat(p, "outputlevel"_sym, level);
        EXPECT_EQ(object_attr_getfloat(p, "outputlevel"_sym), kept);
    }
}

TEST_F(PatcherAttributes, GiveGlobalNamesToOnePatcherEach) {
    _jpatcher* p[] = {new_patcher(), new_patcher(), new_patcher()};
    for (_jpatcher* x : p)
        write(x, "globalpatchername", "g");
    EXPECT_STREQ(p[0]->globalpatchername->name, "g");
    EXPECT_STREQ(p[1]->globalpatchername->name, "g[1]");
    EXPECT_STREQ(p[2]->globalpatchername->name, "g[2]");
    // Asking again for the name that it already holds must not count the patcher as its own rival,
    // or it would become "g[3]" or the like.
    write(p[0], "globalpatchername", "g");
    EXPECT_STREQ(p[0]->globalpatchername->name, "g");
    write(p[0], "globalpatchername", "");
    // Names come free in two ways: the first patcher has just emptied its own, and this one dies
    // with "g[1]". Both can then be had again without a new number.
    object_free(p[1]);
    write(p[2], "globalpatchername", "g[1]");
    EXPECT_STREQ(p[2]->globalpatchername->name, "g[1]");
    EXPECT_EQ(write(p[0], "globalpatchername", "g"), 0);
    EXPECT_STREQ(p[0]->globalpatchername->name, "g");
}

TEST_F(PatcherAttributes, TellTheViews) {
    _jpatcher* p = new_patcher();
    void* view = show(p);
    notified();
    write(p, "toolbarid", "mine");
    // The same value again tells nobody, so four writes give three lines.
    write(p, "toolbarid", "mine");
    write(p, "bglocked", "1");
    write(p, "title", "new");
    EXPECT_EQ(notified(), "patcher toolbarid\npatcher bglocked\npatcher title");
    write(p, "locked", "0");
    EXPECT_EQ(object_attr_getlong(view, "locked"_sym), 0);
    write(p, "zoomfactor", "2");
    EXPECT_EQ(object_attr_getfloat(view, "zoomfactor"_sym), 2);
    object_free(view);
}

TEST_F(PatcherAttributes, ShareTheColourOfMissingObjects) {
    _jpatcher *a = new_patcher(), *b = new_patcher();
    // The colour is one global for all patchers, so it is put back for the tests that follow.
    const _jrgba before = g_boguscolor;
    write(a, "boguscolor", "1 0 0 1");
    EXPECT_EQ(read(b, "boguscolor"), "f1 f0 f0 f1");
    g_boguscolor = before;
}

TEST_F(PatcherAttributes, TakeTheFullTitleFromWhoeverHoldsThePatcher) {
    _jpatcher* p = new_patcher();
    void* owner = new_receiver();
    // The plus sign turns the lambda, which captures nothing, into a plain function pointer that
    // can be cast to method. The text it hands out needs 13 of the 16 bytes, with its final zero.
    object_addmethod(
        owner,
        (method) + [](void*, void*, char** text) -> void* {
            *text = (char*)sysmem_newptrclear(16);
            strcpy(*text, "from outside");
            return nullptr;
        },
        "titleassoc", ATYPE_CANT, 0);
    write(p, "title", "own");
    object_method(p, "setassoc"_sym, owner);
    EXPECT_EQ(read(p, "fulltitle"), "sfrom outside");
    object_method(p, "setassoc"_sym, nullptr);
    EXPECT_EQ(read(p, "fulltitle"), "sown");
    object_free(owner);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
