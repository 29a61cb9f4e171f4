// The framework's code editor, and what ours do beyond it: they indent whole lines, flash the
// bracket that belongs to the one beside the caret, let others say what a new line begins with, and
// show the selection in another colour while the keyboard is elsewhere.
#pragma once

#include <juce_gui_extra/juce_gui_extra.h>

class LineCodeEditorComponent : public juce::CodeEditorComponent, private juce::Timer {
public:
    using Position = juce::CodeDocument::Position;

    enum { unfocusedHighlightColourId = highlightColourId + 4 };

    LineCodeEditorComponent(juce::CodeDocument& document, juce::CodeTokeniser* tokeniser);

    // For all lines of the selection, also empty ones; the caret stays at its character. Each is
    // one step of undo. A line that begins with only a part of the prefix loses that part.
    void prependToLines(const juce::String& prefix);
    void removeFromLines(const juce::String& prefix);

    virtual void insertNewLine(const juce::String& newLine); // when Return is pressed

    void startCharacterHighlight(const Position& position); // for a moment

    void paint(juce::Graphics& g) override;
    bool keyPressed(const juce::KeyPress& key) override;
    void handleReturnKey() override;
    void focusGained(FocusChangeType cause) override;
    void focusLost(FocusChangeType cause) override;

private:
    template <class Change> void changeLines(Change change);
    void flashPartner(const Position& bracket);
    void timerCallback() override;

    Position highlighted; // while the timer runs
};

// The bracket that closes the one at the position, or that opens it; the position itself when there
// is none. Strings and comments count like other text. Lines behind (before) the last one to look
// at aren't searched.
juce::CodeDocument::Position
findNextMatchingCharacter(const juce::CodeDocument::Position& position, juce::juce_wchar matching,
                          juce::juce_wchar opening, int lastLine = std::numeric_limits<int>::max());
juce::CodeDocument::Position
findPreviousMatchingCharacter(const juce::CodeDocument::Position& position,
                              juce::juce_wchar matching, juce::juce_wchar closing,
                              int lastLine = 0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
