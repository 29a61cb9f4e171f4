// The window that explains what is under the mouse.
#include "kernel/object/symbol_literal.h"
#include "patcher/fields.h"
#include "tests/externals/support/externals.h"
#include "tests/support/atoms.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "ui/windows/jclue.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

using ClueWindow = ViewTest;

// Of the three tables, the first also holds an element without an id and one that is no
// dictionary, the second names no class, and the third has no elements. The bad entries must be
// passed over without losing the good ones.
TEST_F(ClueWindow, KnowsTheTextsOfItsTables) {
    jclue_initclass();
    for (const char* const table :
         {R"({"class": "clues", "elements": [{"id": "a", "head": "A", "text": "one"},
              {"id": "b", "text": "two"}, {"id": "c", "head": "C"}, {"head": "D"}, 5]})",
          R"({"elements": [{"id": "a", "head": "none"}]})", R"({"class": "empty"})"}) {
        _dictionary* const d = parse(table);
        jclue_class_fromdictionary(d);
        object_free(d);
    }
    std::string all;
    for (const char* const group : {"clues", "empty", "nobody"})
        for (const char* const item : {"a", "b", "c", "d"}) {
            char *headline = nullptr, *text = nullptr;
            if (!jclue_getmessage(gensym(group), gensym(item), &headline, &text))
                all += std::string(item) + " '" + headline + "' '" + text + "' ";
        }
    // A missing headline or text comes back as an empty string, not as null. D has no id, so
    // nothing finds it.
    EXPECT_EQ(all, "a 'A' 'one' b '' 'two' c 'C' '' ");
    _dictionary* const d = parse(R"({"class": "clues", "elements": [{"id": "d", "text": "new"}]})");
    jclue_class_fromdictionary(d); // in place of all that was there
    object_free(d);
    char *headline = nullptr, *text = nullptr;
    // A result other than 0 means that there is no such text: a went with the old table.
    EXPECT_NE(jclue_getmessage("clues"_sym, "a"_sym, &headline, &text), 0);
    EXPECT_EQ(jclue_getmessage("clues"_sym, "d"_sym, &headline, &text), 0);
    jclue_writemessage("clues", "d");
    EXPECT_FALSE(jclue_isclear());
    jclue_writemessage("clues", "nothing"); // the other stays
    EXPECT_FALSE(jclue_isclear());
    jclue_clear();
    EXPECT_TRUE(jclue_isclear());
}

TEST_F(ClueWindow, ShowsTheLastTextWhereItWasLeft) {
    if (!runs_on_display())
        return;
    read_interface();
    load_external("comment");
    // Runs the messages, then what is queued in the scheduler, then the messages that this may
    // have caused.
    const auto settle = [] {
        handle_messages(30);
        sched_dequeue();
        handle_messages(30);
    };
    // Looks the window and its boxes up anew on each call, so no pointers are kept between texts.
    // The window must be open.
    const auto boxes = [] {
        const auto* const canvas = find_within<PatcherComponent>(*window_named("Clue"));
        std::vector<_jbox*> all;
        for (void* box = jpatcher_get_firstobject(canvas->getPatcher()); box;
             box = jbox_get_nextobject(box))
            all.insert(all.begin(), (_jbox*)box); // the lowest first
        return all;
    };
    const auto texts = [&] {
        std::string all;
        for (const _jbox* const box : boxes())
            all += std::string((const char*)object_method(box->textfield, "getptr"_sym)) + "|";
        return all;
    };
    // The text is written before there is a window and must be in it once it opens.
    jclue_writetext(0, "Lock", "Keeps boxes where they are."); // before anybody reads it
    jclue_show();
    settle();
    juce::TopLevelWindow* const window = window_named("Clue");
    ASSERT_NE(window, nullptr);
    EXPECT_EQ(texts(), "Lock|Keeps boxes where they are.|");
    std::string all;
    // Notes all that is saved of each box, so that the stored text also shows any difference
    // between a clue of the program, written with 0, and one of the user, written with 1.
    const auto look = [&](const char* when) {
        all += when + std::string("\n");
        for (_jbox* const box : boxes()) {
            _dictionary* const d = dictionary_new();
            jbox_appendtodictionary(box, d);
            all += "  " + json(d) + "\n";
            object_free(d);
        }
    };
    look("of the program");
    jclue_writetext(1, "Verse", "");
    EXPECT_EQ(texts(), "Verse||");
    look("of the user");
    jclue_clear();
    // With nothing to explain, the headline is empty and a standing hint fills the other box.
    EXPECT_EQ(texts(), "|Point at something to read what it does.|");
    look("nothing");
    expect_stored("tests/ui/windows/clue.txt", all);

    const juce::Rectangle<int> place(300, 200, 420, 160);
    window->setBounds(place);
    settle();
    // The boxes follow the window: at a width of 420 each has to be between 410 and 430 wide.
    for (const _jbox* const box : boxes())
        EXPECT_NEAR(box->patching_rect.width, place.getWidth(), 10);
    // Closes the window as its close button would. The pointer is not used after this; the window
    // is looked up by name.
    window->userTriedToCloseWindow();
    settle();
    ASSERT_EQ(window_named("Clue"), nullptr);
    // Closing it by hand also notes that it should not open at the next start.
    EXPECT_FALSE(preferences_getchar("cluewindow_startup"));
    jclue_show();
    settle();
    ASSERT_NE(window_named("Clue"), nullptr);
    // The new window has to come back at the place and size of the closed one.
    EXPECT_TRUE(wait_until([&] { return window_named("Clue")->getBounds() == place; }));
    jclue_shutdown();
    settle();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
