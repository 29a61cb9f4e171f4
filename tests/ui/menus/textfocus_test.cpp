// Menus and shortcuts while somebody types into a text field of a window.
#include "app/menustate.h"
#include "app/zubobject.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/receiver.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/menus/ZubMenuModel.h"
#include "ui/menus/jmenu.h"
#include "ui/menus/textfocus.h"

using TextFocus = ViewTest;

static _jcommand* make_command(symbol* name, symbol* shortcut) {
    _jcommand* const command =
        jcommand_new(name, name, "texttest"_sym, nullptr, nullptr, nullptr, nullptr, shortcut, 0, 0,
                     nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, nullptr);
    t_jmenu* const menu =
        jmenu_new(gensym((std::string(name->name) + "menu").c_str()), name, nullptr, nullptr,
                  nullptr, nullptr, nullptr, nullptr, 0, 0, 0, nullptr);
    jmenu_add(menu, command);
    return command;
}

TEST_F(TextFocus, GivesEditCommandsToTheTextAndEndsTypingForOthers) {
    if (!runs_on_display())
        return;
    m_obj_init();
    jmenu_init();
    "texttest"_sym->thing = receiver_new("patcher");
    _jcommand* const copy = make_command("copy"_sym, "C"_sym);
    _jcommand* const cut = make_command("cut"_sym, "X"_sym);
    _jcommand* const undo = make_command("undo"_sym, "Z"_sym);
    _jcommand* const all = make_command("selectall"_sym, "A"_sym);
    _jcommand* const other = make_command("other"_sym, "T"_sym);

    juce::TextEditor text;
    text.setSize(200, 24);
    text.addToDesktop(juce::ComponentPeer::windowHasTitleBar);
    text.setVisible(true);
    text.setText("verse", false);
    std::string order;
    text.onFocusLost = [&] { order += "typing ended, "; };
    ASSERT_TRUE(wait_until([&] {
        text.grabKeyboardFocus();
        return text.hasKeyboardFocus(false);
    }));
    ::heard();

    EXPECT_FALSE(text_isenabled("copy"_sym)); // nothing is selected
    interface_processkey(all->id, nullptr);
    interface_processkey(copy->id, nullptr);
    EXPECT_EQ(juce::SystemClipboard::getTextFromClipboard(), "verse");
    interface_processkey(cut->id, nullptr);
    EXPECT_EQ(text.getText(), "");
    interface_processkey(undo->id, nullptr);
    EXPECT_EQ(text.getText(), "verse");
    EXPECT_EQ(::heard(), "");

    receiver_react((receiver*)"texttest"_sym->thing, [&] { order += "command"; });
    interface_processkey(other->id, nullptr);
    ASSERT_TRUE(wait_until([&] { return order.ends_with("command"); }));
    EXPECT_EQ(order, "typing ended, command");
    EXPECT_EQ(::heard(), "patcher: other " + std::to_string(other->id));
    text.setVisible(false);
    interface_processkey(copy->id, nullptr); // now it is the patcher's
    EXPECT_EQ(::heard(), "patcher: copy 4100");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
