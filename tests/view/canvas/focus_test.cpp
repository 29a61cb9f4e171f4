// Which box of a locked patcher the keys go to.
#include "kernel/object/symbol_literal.h"
#include "tests/support/listener.h"
#include "tests/view/support/view.h"
#include "zub/attr.h"
#include "zub/obex.h"

#include <string>

using BoxFocus = ViewTest;

// Returns 0 for a tab and 1 for other characters. So the box leaves tabs to the canvas, which
// moves the focus, and gets the other keys itself.
static long leave_tab(_jbox*, void*, long*, long*, long* character) {
    return *character != '\t';
}

TEST_F(BoxFocus, GoesOnWithTab) {
    _jpatcher* const p = new_patcher();
    // The id serves as varname too, so the focus attributes further down can name the boxes by the
    // same letters.
    const auto add = [&](const char* id, int x, int y) {
        char text[200];
        snprintf(text, sizeof text,
                 R"({"id": "%s", "varname": "%s", "patching_rect": [%d, %d, 50, 20]})", id, id, x,
                 y);
        _jbox* const box = new_box(p, "viewbox", text);
        object_addmethod(box, (method)leave_tab, "keyfilter", ATYPE_CANT, 0);
        return box;
    };
    // As one reads: b, c, a.
    _jbox* const a = add("a", 20, 100);
    _jbox* const b = add("b", 20, 20);
    add("c", 200, 20);
    // It lies between b and c in the same row. Since it ignores clicks, tabs have to pass it by.
    object_attr_setchar(add("passed", 100, 20), "ignoreclick"_sym, 1);
    _patcherview* const view = show(p);
    patcherview_set_locked(view, 1);
    heard();
    // Presses tab once, with shift to go back, and returns only what the boxes were told because
    // of it.
    const auto tab = [&](int keys = 0) {
        EXPECT_TRUE(view->canvas->keyPressedFromContentComponent(
            juce::KeyPress(juce::KeyPress::tabKey, keys, '\t')));
        return heard();
    };
    constexpr int back = juce::ModifierKeys::shiftModifier;
    // Nothing has the focus yet, so the first tab goes to the first box in reading order. After a
    // the order starts again at b, and going back from b leads to a.
    EXPECT_EQ(tab(), "b focusgained");
    EXPECT_EQ(tab(), "b focuslost\nc focusgained");
    EXPECT_EQ(tab(), "c focuslost\na focusgained");
    EXPECT_EQ(tab(), "a focuslost\nb focusgained");
    EXPECT_EQ(tab(back), "b focuslost\na focusgained");
    EXPECT_EQ(tab(back), "a focuslost\nc focusgained");

    // Other keys are the box's.
    view->canvas->keyPressedFromContentComponent(juce::KeyPress('x', 0, 'x'));
    EXPECT_EQ(heard().substr(0, 6), "c key ");

    // Boxes may name their neighbours, and the patcher the first one.
    object_addattr_parse(b, "nextfocus", "symbol"_sym, 0, "a");
    object_addattr_parse(a, "prevfocus", "symbol"_sym, 0, "c");
    EXPECT_EQ(tab(back), "c focuslost\nb focusgained");
    EXPECT_EQ(tab(), "b focuslost\na focusgained");
    EXPECT_EQ(tab(back), "a focuslost\nc focusgained");
    // With no focus left, the next tab would go to b if the patcher did not name c. What this step
    // itself tells is thrown away below.
    view->canvas->setFocusBox(nullptr);
    object_attr_setsym(p, "defaultfocusbox"_sym, "c"_sym);
    heard();
    EXPECT_EQ(tab(), "c focusgained");
}

TEST_F(BoxFocus, IsToldToOthersAroundEachKey) {
    _jpatcher* const p = new_patcher();
    _jbox* const box = new_box(p, "viewbox", R"({"patching_rect": [20, 20, 50, 20]})");
    _patcherview* const view = show(p);
    patcherview_set_locked(view, 1);
    view->canvas->setFocusBox(box);
    std::string told;
    // Keeps only messages that begin with "keymessage_" and notes whether the box came with them.
    // It is attached after the focus was set, so that change is not part of the record.
    Listener listener([&](symbol* message, void*, void* data) {
        if (std::string(message->name).starts_with("keymessage_"))
            told += std::string(message->name) + (data == box ? " of the box\n" : "\n");
    });
    listener.attach(view);
    view->canvas->keyPressedFromContentComponent(juce::KeyPress('x', 0, 'x'));
    EXPECT_EQ(told, "keymessage_begin of the box\nkeymessage_end of the box\n");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
