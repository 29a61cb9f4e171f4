/*
 * Answers for the component that has the keyboard focus at the moment of the call. Nothing is
 * stored, so an answer holds until the focus moves, and text_perform looks again for itself. The
 * editing commands are symbols, compared by pointer; text_isenabled and text_perform treat them
 * alike. text_finish moves the focus away first and then lets its function follow as a message.
 */
#include "ui/menus/textfocus.h"

#include "kernel/object/symbol_literal.h"
#include "ui/windows/jwind.h"
#include "zub/typedmess.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <algorithm>

// Null when nothing has the focus, as well as when something other than a text editor has it.
static juce::TextEditor* focused_text() {
    return dynamic_cast<juce::TextEditor*>(juce::Component::getCurrentlyFocusedComponent());
}

bool text_hasfocus() {
    return focused_text() != nullptr;
}

bool text_takeskeys() {
    const auto* const text =
        dynamic_cast<juce::TextInputTarget*>(juce::Component::getCurrentlyFocusedComponent());
    return text && text->isTextInputActive();
}

void text_finish(void* window, std::function<void()> then) {
    if (!text_hasfocus())
        return then();
    // Selecting the owner may already move the focus. If a text still has it afterwards, it is
    // taken from all components.
    if (void* const owner = jwind_owner(window))
        if (const method select = zgetfn(owner, "select"_sym))
            select(owner);
    if (text_hasfocus())
        juce::Component::unfocusAllComponents();
    juce::MessageManager::callAsync(std::move(then)); // behind the message that they get
}

std::array<symbol*, 7> textcommands() {
    return {"cut"_sym, "copy"_sym, "paste"_sym, "clr"_sym, "undo"_sym, "redo"_sym, "selectall"_sym};
}

bool is_textcommand(symbol* command) {
    const auto commands = textcommands();
    return std::find(commands.begin(), commands.end(), command) != commands.end();
}

bool text_isenabled(symbol* command) {
    const juce::TextEditor* const text = focused_text();
    if (!text)
        return false;
    const bool selected = !text->getHighlightedRegion().isEmpty();
    if (command == "copy"_sym)
        return selected;
    if (command == "selectall"_sym)
        return !text->isEmpty();
    // What is left here changes the text. Cut and clr need a selection too; paste, undo and redo
    // do not, so undo is on even when there is nothing to undo.
    return !text->isReadOnly() && (selected || (command != "cut"_sym && command != "clr"_sym));
}

void text_perform(symbol* command) {
    juce::TextEditor* const text = focused_text();
    if (!text)
        return;
    if (command == "copy"_sym) {
        text->copy();
    } else if (command == "selectall"_sym) {
        // This and copy stand before the test for read-only text because they change nothing.
        text->selectAll();
    } else if (text->isReadOnly()) {
        return;
    } else if (command == "cut"_sym) {
        text->cutToClipboard();
    } else if (command == "paste"_sym) {
        text->pasteFromClipboard();
    } else if (command == "clr"_sym) {
        text->cut(); // which leaves the clipboard alone
    } else if (command == "undo"_sym) {
        text->undo();
    } else if (command == "redo"_sym) {
        text->redo();
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
