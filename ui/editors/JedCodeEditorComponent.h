// The code editor of text windows and code boxes: its keys, its colours, and how it tells others of
// what it does. What it can't do alone it asks of its owner, by messages.
#pragma once

#include "juce-additions/LineCodeEditorComponent.h"
#include "zub/base.h"

#include <optional>
#include <vector>

class JedCodeEditorComponent : public LineCodeEditorComponent, public juce::ChangeBroadcaster {
public:
    class JedListener {
    public:
        virtual ~JedListener() = default;
        virtual void evaluate() {} // the user wants the text to run
        virtual void codeEditorFirstLineChanged() {}
        virtual void codeEditorFontChanged() {}
    };

    JedCodeEditorComponent(juce::CodeDocument& document, juce::CodeTokeniser* tokeniser);

    void setOwner(object* newOwner) { owner = newOwner; }
    void addJedListener(JedListener* listener); // once
    void removeJedListener(JedListener* listener);

    void updateColors();
    void setTextColour(juce::Colour colour); // instead of the theme's
    void handlePaste();                      // copied boxes come as readable text
    bool isInActiveWindow() const;
    bool whitespaceUntilEnd() const; // behind the caret, in its line

    void paint(juce::Graphics& g) override;
    bool keyPressed(const juce::KeyPress& key) override;
    bool isTextInputActive() const override { return !isReadOnly(); }
    void insertNewLine(const juce::String& newLine) override;
    void editorViewportPositionChanged() override { tellWhatChanged(); }
    void caretPositionMoved() override { sendChangeMessage(); }
    void lookAndFeelChanged() override;
    void performPopupMenuAction(int item) override;

private:
    template <class Tell> void tellListeners(Tell tell);
    void tellWhatChanged();

    object* owner = nullptr;
    std::vector<JedListener*> listeners;
    juce::CodeTokeniser* const tokeniser;
    int lastFirstLine = 0;
    juce::Font lastFont;
    std::optional<juce::Colour> textColour;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(JedCodeEditorComponent)
};

// Whether the window that holds the component is the active one.
bool is_in_activewindow(const juce::Component& component);
// The colour of bars in that window.
juce::Colour bar_color(const juce::Component& component);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
