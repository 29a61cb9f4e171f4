/*
 * Wraps one text editor in a question window and turns its keys into modal results: Return ends
 * the loop with 1 and Escape with 0, the same numbers the OK and Cancel buttons give.
 */
#include "ui/dialogs/ModalEditorWindow.h"

#include "app/settings/translation.h"
#include "ui/frameclue.h"

bool ModalEditorWindow::Editor::keyPressed(const juce::KeyPress& key) {
    if (!isMultiLine() ||
        key != juce::KeyPress(juce::KeyPress::returnKey, juce::ModifierKeys::shiftModifier, 0))
        return TextEditor::keyPressed(key);
    insertTextAtCaret("\n");
    return true;
}

ModalEditorWindow::ModalEditorWindow(juce::Component* over, const juce::String& initialText,
                                     const juce::String& title, bool multiLine)
    : QuestionWindow(title, {}, over) {
    editor.setMultiLine(multiLine);
    // The height has to be set before layOut, which adds these 140 or 26 pixels to the height of
    // the window.
    editor.setSize(340, multiLine ? 140 : 26);
    editor.setText(initialText, false);
    editor.selectAll();
    editor.onReturnKey = [this] { exitModalState(1); };
    editor.onEscapeKey = [this] { exitModalState(0); };
    set_frameclue(editor, multiLine ? "dialog_lines" : "dialog_text");
    addContent(editor);
    addButton(String_tr("OK"), 1, juce::KeyPress(juce::KeyPress::returnKey));
    addButton(String_tr("Cancel"), 0, juce::KeyPress(juce::KeyPress::escapeKey));
    layOut();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
