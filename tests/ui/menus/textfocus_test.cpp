// Menus and shortcuts while somebody types into a text field of a window.
#include "app/menustate.h"
#include "app/zubobject.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/support/objects.h"
#include "tests/support/receiver.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/menus/ZubMenuModel.h"
#include "ui/menus/jmenu.h"
#include "ui/menus/textfocus.h"
#include "view/boxes/BoxComponent.h"
#include "zub/attr.h"
#include "zub/eventcontext.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/typedmess.h"

#include <string>
#include <utility>

using TextFocus = ViewTest;

// The command sits alone in a new menu named after it, "copymenu" for "copy". Its target is the
// symbol "texttest", so a test hears it through the receiver bound to that symbol. The shortcut
// may be null.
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
    // Keyboard focus needs a real window, so without a display the test ends here and counts as
    // passed.
    if (!runs_on_display())
        return;
    m_obj_init();
    jmenu_init();
    "texttest"_sym->thing = receiver_new("patcher");
    _jcommand* const copy = make_command("copy"_sym, "C"_sym);
    _jcommand* const cut = make_command("cut"_sym, "X"_sym);
    // This one has no shortcut, which is why it is run with interface_process below and the others
    // with interface_processkey.
    _jcommand* const clear = make_command("clr"_sym, nullptr);
    _jcommand* const undo = make_command("undo"_sym, "Z"_sym);
    _jcommand* const all = make_command("selectall"_sym, "A"_sym);
    _jcommand* const other = make_command("other"_sym, "T"_sym);

    juce::TextEditor text;
    text.setSize(200, 24);
    text.addToDesktop(juce::ComponentPeer::windowHasTitleBar);
    text.setVisible(true);
    text.setText("verse", false);
    // Collects both events in one string, so that their sequence can be compared and not just
    // their presence.
    std::string order;
    text.onFocusLost = [&] { order += "typing ended, "; };
    // Focus is asked for on each try, because a window just put on the desktop may not be able to
    // take it yet.
    ASSERT_TRUE(wait_until([&] {
        text.grabKeyboardFocus();
        return text.hasKeyboardFocus(false);
    }));
    ::heard();

    EXPECT_FALSE(text_isenabled("copy"_sym)); // nothing is selected
    interface_processkey(all->id, nullptr);
    interface_processkey(copy->id, nullptr);
    EXPECT_EQ(juce::SystemClipboard::getTextFromClipboard(), "verse");
    // Selects the "v" alone. Clearing leaves "erse" and must not touch the clipboard, which is how
    // it differs from cutting.
    text.setHighlightedRegion({0, 1});
    interface_process(clear->id, nullptr);
    EXPECT_EQ(text.getText(), "erse");
    EXPECT_EQ(juce::SystemClipboard::getTextFromClipboard(), "verse");
    interface_processkey(undo->id, nullptr);
    // Overwrites the "verse" left by copying, so that finding "verse" again after the cut proves
    // that the cut wrote it.
    juce::SystemClipboard::copyTextToClipboard("chorus");
    interface_processkey(all->id, nullptr);
    interface_processkey(cut->id, nullptr);
    EXPECT_EQ(text.getText(), "");
    EXPECT_EQ(juce::SystemClipboard::getTextFromClipboard(), "verse");
    interface_processkey(undo->id, nullptr);
    EXPECT_EQ(text.getText(), "verse");
    // Redo and paste have no command here and are performed by name. The redo repeats the cut, and
    // the paste fills the field again.
    text_perform("redo"_sym);
    EXPECT_EQ(text.getText(), "");
    text_perform("paste"_sym);
    EXPECT_EQ(text.getText(), "verse");
    std::string offered;
    // Goes through eight states, writability outermost and selection innermost, each closed by a
    // slash. In the fourth, "verse" is writable with "ve" selected and everything is offered; in
    // the last it is read-only and just "copy selectall" remains. An empty text has nothing to
    // select, so the first two states agree.
    for (const bool readonly : {false, true})
        for (const char* const written : {"", "verse"})
            for (const int selected : {0, 2}) {
                text.setText(written, false);
                text.setReadOnly(readonly);
                text.setHighlightedRegion({0, selected});
                for (const symbol* const each : textcommands())
                    offered += text_isenabled((symbol*)each) ? std::string(each->name) + " " : "";
                offered += "/ ";
            }
    text.setReadOnly(false);
    EXPECT_EQ(offered,
              "paste undo redo / paste undo redo / paste undo redo selectall / "
              "cut copy paste clr undo redo selectall / / / selectall / copy selectall / ");
    // What was heard before the first command has been dropped, so an empty string means that no
    // edit command got through to the receiver.
    EXPECT_EQ(::heard(), "");

    // Runs when the command arrives. If the event context is not that of a command from the
    // interface, "something" is added and the wait below fails.
    receiver_react((receiver*)"texttest"_sym->thing, [&] {
        const eventcontext* const work = eventcontext_get();
        const bool known =
            work && work->eventclass == EVENTCONTEXT_UI && work->variant == EVENTVARIANT_COMMAND;
        order += known ? "command" : "something";
    });
    // This is no command for texts, so the field has to lose the focus first. The command may
    // arrive later, hence the wait.
    interface_processkey(other->id, nullptr);
    ASSERT_TRUE(wait_until([&] { return order.ends_with("command"); }));
    EXPECT_EQ(order, "typing ended, command");
    EXPECT_EQ(::heard(), "patcher: other " + std::to_string(other->id));
    // A hidden field no longer has the focus, so the same copy command that served the text above
    // now goes to the receiver.
    text.setVisible(false);
    interface_processkey(copy->id, nullptr); // now it is the patcher's
    EXPECT_EQ(::heard(), "patcher: copy 4100");
}

// Others are for the box that one types into, and not for what was selected before.
TEST_F(TextFocus, GivesOtherCommandsToTheBoxThatIsTyped) {
    if (!runs_on_display())
        return;
    start_objects();
    jmenu_init();
    _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 500, 300], "boxes": [
        {"box": {"id": "a", "zubclass": "newobj", "text": "t b",
                 "patching_rect": [20, 20, 60, 22]}}]})");
    object_method(p, "vis"_sym);
    auto* const view = (_patcherview*)jpatcher_get_firstview(p);
    object_attr_setchar(view, "locked"_sym, 0);
    // Box "a" is selected before typing starts. If the command worked on that old selection, "a"
    // would turn up in the result.
    atom selected = object_atom(jpatcher_getboxfromid(p, "a"_sym));
    object_attr_setvalueof(view, "selectedboxes"_sym, 1, &selected);
    object_method(view, "insertincenter"_sym, "newobj"_sym);
    // Looks the focus up anew on each call, as editors come and go. Null means that no text editor
    // has the focus.
    const auto editor = [] {
        return dynamic_cast<juce::TextEditor*>(juce::Component::getCurrentlyFocusedComponent());
    };
    ASSERT_TRUE(wait_until([&] { return editor() != nullptr; }));
    editor()->setText("t l", true);
    std::string chosen;
    "texttest"_sym->thing = receiver_new("patcher");
    // Notes the selection at the moment the command arrives. The closing dot tells an empty
    // selection from a command that never came.
    receiver_react((receiver*)"texttest"_sym->thing, [&] {
        for (SelectableComponent* const each : view->canvas->getBoxSelection().getItemArray())
            chosen += jbox_get_id(each->getObject())->name;
        chosen += ".";
    });
    interface_process(make_command("other"_sym, "T"_sym)->id, view->holder);
    ASSERT_TRUE(wait_until([&] { return !chosen.empty(); }));
    EXPECT_EQ(chosen, "obj-1.");
}

// Who saves goes on where the caret stood, and what was typed counts before it is saved.
TEST_F(TextFocus, ComesBackAfterSaving) {
    if (!runs_on_display())
        return;
    start_objects();
    jmenu_init();
    _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 500, 300], "boxes": [
        {"box": {"id": "b", "zubclass": "newobj", "text": "t b",
                 "patching_rect": [20, 20, 60, 22]}}]})");
    object_method(p, "vis"_sym);
    auto* const view = (_patcherview*)jpatcher_get_firstview(p);
    object_attr_setchar(view, "locked"_sym, 0);
    std::string saved;
    "texttest"_sym->thing = receiver_new("patcher");
    // Reads the stored text of the box while the command runs, not afterwards, so text that is
    // taken over too late is noticed.
    receiver_react((receiver*)"texttest"_sym->thing, [&] {
        saved =
            (const char*)object_method(jpatcher_getboxfromid(p, "b"_sym)->textfield, "getptr"_sym);
    });
    const auto editor = [] {
        return dynamic_cast<juce::TextEditor*>(juce::Component::getCurrentlyFocusedComponent());
    };
    // Saving must leave the editor open, while any other command ends typing; both must see the
    // new text.
    for (const char* const name : {"windsave", "other"}) {
        SCOPED_TRACE(name);
        const _jcommand* const command = make_command(gensym(name), "S"_sym);
        view->canvas->boxComponentFromBox(jpatcher_getboxfromid(p, "b"_sym))->beginEdit();
        ASSERT_TRUE(wait_until([&] { return editor() != nullptr; }));
        editor()->setText("t b l", true);
        // Place 3 lies inside "t b l", so an editor opened anew with its caret at the start or the
        // end would not pass.
        editor()->setCaretPosition(3);
        interface_process(command->id, view->holder);
        ASSERT_TRUE(wait_until([&] { return !saved.empty(); }));
        // Empties the string as well, or the wait of the next round would end at once on the old
        // text.
        EXPECT_EQ(std::exchange(saved, ""), "t b l");
        // Gives messages still under way time to run before the focus is looked at.
        handle_messages(20);
        ASSERT_EQ(editor() != nullptr, command->name == "windsave"_sym);
        // Without an editor 3 is compared with itself, so the caret counts only after "windsave".
        EXPECT_EQ(editor() ? editor()->getCaretPosition() : 3, 3);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
