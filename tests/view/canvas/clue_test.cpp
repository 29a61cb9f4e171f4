// The clue window: its tables, and what it shows.
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxpath.h"
#include "tests/externals/support/externals.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/userinterface.h"
#include "ui/windows/jclue.h"
#include "view/bubbles/PointerHints.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/jcolor.h"
#include "zub/json.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/preferences.h"
#include "zub/typedmess.h"

using Clue = ViewTest;

// Parses the JSON and gives the dictionary to the clue tables. The reader can go as soon as
// parsing is done, and the dictionary goes once the tables have been told of it. ASSERT_EQ returns
// from this function alone, so after a failed parse the calling test goes on.
static void add_table(const char* json) {
    jsonreader* const reader = jsonreader_new();
    atom result;
    ASSERT_EQ(jsonreader_parse(reader, json, &result), 0);
    object_free(reader);
    jclue_class_fromdictionary((_dictionary*)atom_getobj(&result));
    object_free(atom_getobj(&result));
}

TEST_F(Clue, FindsTextsByClassAndItem) {
    // The element without an id must not disturb the others. Two share the id titled and the later
    // one counts, so its text is new and not old.
    add_table(R"({"class": "testclues", "elements": [
        {"id": "plain", "text": "Some text."}, {"text": "nobody's"},
        {"id": "titled", "head": "Title", "text": "old"},
        {"id": "titled", "head": "Title", "text": "new"}]})");
    const struct {
        const char *classname, *item, *headline, *text; // null: not found
    } cases[] = {
        {"testclues", "plain", "", "Some text."},
        {"testclues", "titled", "Title", "new"},
        {"testclues", "other", nullptr, nullptr},
        {"nobody", "plain", nullptr, nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.item);
        // Both start as null and must still be null after a failed search. A text without a head
        // gives an empty headline, not null.
        char *headline = nullptr, *text = nullptr;
        const long result = jclue_getmessage(gensym(c.classname), gensym(c.item), &headline, &text);
        EXPECT_EQ(result == 0, c.text != nullptr);
        EXPECT_STREQ(headline, c.headline);
        EXPECT_STREQ(text, c.text);
    }
    add_table(R"({"class": "testclues"})"); // takes its place
    char *headline = nullptr, *text = nullptr;
    // Nothing of the old table is merged into the new one, which has no elements, so plain is
    // gone.
    EXPECT_NE(jclue_getmessage("testclues"_sym, "plain"_sym, &headline, &text), 0);
}

// Classes may ask for it, whatever the mouse does.
TEST_F(Clue, ShowsTheHintOfABoxThatWantsIt) {
    if (!runs_on_display())
        return;
    _jbox* const box = new_box(new_patcher(), "viewbox",
                               R"({"hint": "Louder", "patching_rect": [10, 10, 50, 20]})");
    _patcherview* const view = show((_jpatcher*)box->patcher);
    view->canvas->setVisible(true);
    view->canvas->addToDesktop(0);
    jbox_show_caption(box);
    // The hint may take a while to come up, but it has to be gone as soon as jbox_hide_caption
    // returns.
    EXPECT_TRUE(wait_until([] { return PointerHints::getInstance().isShown(); }));
    jbox_hide_caption(box);
    EXPECT_FALSE(PointerHints::getInstance().isShown());
}

TEST_F(Clue, FollowsTheThemeWhileItIsOpen) {
    if (!runs_on_display())
        return;
    jwind_initclass();
    load_external("comment");
    const _jrgba before{1, 1, 1, 1}, after{0, 0, 1, 1};
    jcolor_new("clue_system_background"_sym, &before, nullptr, 0, "", "");
    jclue_show();
    jclue_writetext(0, "Something", "It does this.");
    // Paints the top-level windows into pictures and looks at one pixel of each, in the middle and
    // 20 above the lower edge: for a window of 300 by 200 that is (150, 180).
    const auto shows = [](juce::Colour color) {
        for (int i = juce::TopLevelWindow::getNumTopLevelWindows(); --i >= 0;) {
            juce::TopLevelWindow* const window = juce::TopLevelWindow::getTopLevelWindow(i);
            const juce::Image picture = window->createComponentSnapshot(window->getLocalBounds());
            if (picture.getPixelAt(picture.getWidth() / 2, picture.getHeight() - 20) == color)
                return true;
        }
        return false;
    };
    EXPECT_TRUE(wait_until([&] { return shows(juce::Colours::white); }));
    // The window is not opened again after this, so it has to take up the new colour while it is
    // showing.
    jcolor_setcolor("clue_system_background"_sym, &after, nullptr);
    EXPECT_TRUE(wait_until([&] { return shows(juce::Colours::blue); }));
    jclue_shutdown();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
