/*
 * Opens the about window and checks its scroll bars, its translated button and a stored
 * description of its looks. Where there is no display the tests return early. Otherwise they load
 * three externals first and then call sysabout_show. The patcher is found by walking with
 * jpatcher_each, not through what sysabout_show returns: that pointer is compared with the "owner"
 * of the patcher's first view.
 */
#include "app/settings/translation.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "tests/externals/support/externals.h"
#include "tests/patcher/support/records.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/dialogs/about.h"
#include "zub/attr.h"
#include "zub/hashtab.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/typedmess.h"

class About : public ViewTest {};

TEST_F(About, ScrollsWhereTheScreenCutsItOff) {
    if (!runs_on_display())
        return;
    for (const char* const name : {"comment", "textbutton", "message"})
        load_external(name);
    sysabout_show(1);
    _patcherview* view = nullptr;
    // A later patcher replaces an earlier one here, so this finds the about window as long as no
    // other patcher is open.
    jpatcher_each([&view](_jpatcher* each) { view = (_patcherview*)jpatcher_get_firstview(each); });
    ASSERT_NE(view, nullptr);
    EXPECT_FALSE(view->enablehscroll || view->enablevscroll);
    void* const owner = object_attr_getobj(view, "owner"_sym);
    ASSERT_NE(owner, nullptr);
    long handled = 0;
    EXPECT_EQ(object_method(owner, "updatecommand"_sym, "save"_sym, &handled), nullptr);
    EXPECT_EQ(handled, 1); // no command is for a document
    _rect rect{};
    patcherview_get_rect(view, &rect);
    // Only the height shrinks, yet scrolling has to come on in both directions.
    rect.height -= 100;
    patcherview_set_rect(view, &rect);
    EXPECT_TRUE(view->enablehscroll && view->enablevscroll);
}

TEST_F(About, SpeaksTheLanguageOfTheProgram) {
    if (!runs_on_display())
        return;
    for (const char* const name : {"comment", "textbutton", "message"})
        load_external(name);
    _hashtab* const texts = hashtab_new(0);
    hashtab_flags(texts, KFLAG_REF);
    // The translation has double quotes and the button is expected to show single ones, so the
    // change of quotes is tested along with the lookup.
    hashtab_store(texts, gensym("Copy support information to clipboard"),
                  gensym("\"Copier\" les informations"));
    // Set before the window is built, which is when its texts are needed, and taken away before
    // the table is freed, so that no later lookup reaches freed memory.
    translation_core_map(texts);
    sysabout_show(1);
    translation_core_map(nullptr);
    object_free(texts);
    _jbox* button = nullptr;
    jpatcher_each([&button](_jpatcher* each) {
        if (_jbox* const found = jpatcher_getnamedbox(each, "about_tb"_sym))
            button = found;
    });
    ASSERT_NE(button, nullptr);
    EXPECT_STREQ(object_attr_getsym(jbox_get_object(button), "text"_sym)->name,
                 "'Copier' les informations");
}

TEST_F(About, HasOneWindowAtATime) {
    if (!runs_on_display())
        return;
    for (const char* const name : {"comment", "textbutton", "message"})
        load_external(name);
    const auto patchers = [] {
        std::vector<_jpatcher*> all;
        jpatcher_each([&all](_jpatcher* each) { all.push_back(each); });
        return all;
    };
    char version[512];
    sysabout_getversion(version);
    std::string told;
    // The second round opens the window again after the first one was freed, so both have to tell
    // the same in the stored text.
    for (const char* const time : {"first", "again"}) {
        void* const x = sysabout_show(1);
        EXPECT_EQ(sysabout_show(1), x);
        // Has to stop the test on failure, since the next line takes element 0.
        ASSERT_EQ(patchers().size(), 1u);
        _jpatcher* const patcher = patchers()[0];
        auto* const view = (_patcherview*)jpatcher_get_firstview(patcher);
        ASSERT_NE(view, nullptr);
        EXPECT_EQ(object_attr_getobj(view, "owner"_sym), x);
        told += std::string(time) + "\n";
        for (const char* const name : {"title", "locked", "noedit", "toolbarid"})
            told += std::string("  ") + name + " " + describe(patcher, name) + "\n";
        told += "  at " + describe(view, "rect") + "\n";
        // Names just the parts that are on; one that is off leaves no line.
        for (const char* const name : {"hasgrow", "haszoom", "hasminimize", "hasclose", "hasmenu"})
            if (object_attr_getchar(view->holder, gensym(name)))
                told += std::string("  ") + name + "\n";
        // The version is replaced in the boxes' texts, so the stored file stays valid when the
        // number changes.
        for (void* box = jpatcher_get_firstobject(patcher); box; box = jbox_get_nextobject(box))
            told += "  " + replaced(saved_box((_jbox*)box), version, "(version)") + "\n";
        told += "  " + cords_of(patcher) + "\n";
        object_free(patcher);
        EXPECT_TRUE(patchers().empty());
    }
    expect_stored("tests/ui/dialogs/about.txt", told);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
