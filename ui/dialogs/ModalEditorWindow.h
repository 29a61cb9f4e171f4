// Asks for a text in a window over a component. Return confirms, Escape cancels, and Shift-Return
// begins a new line where there may be several.
#pragma once

#include "ui/dialogs/QuestionWindow.h"

// runModalLoop() gives something else than 0 when the user confirmed.
class ModalEditorWindow : public QuestionWindow {
public:
    ModalEditorWindow(juce::Component* over, const juce::String& initialText,
                      const juce::String& title, bool multiLine);

    juce::String getEditorText() const { return editor.getText(); }

private:
    class Editor : public juce::TextEditor {
    public:
        bool keyPressed(const juce::KeyPress& key) override;
    };
    Editor editor;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
