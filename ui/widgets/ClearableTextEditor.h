// A search field: a round field with a magnifying glass and a button that clears it, both optional,
// around a text editor of one line. Owners listen to the editor itself.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class ClearableTextEditor;

class ClearableTextEditorListener {
public:
    virtual ~ClearableTextEditorListener() = default;
    virtual void clearButtonClicked(ClearableTextEditor*) {}
    virtual void searchMenuItemChosen(ClearableTextEditor*, int) {}
};

// Takes the keyboard focus only by a click, not when its window comes to the front.
class UnfocusedTextEditor : public juce::TextEditor {
public:
    UnfocusedTextEditor();

    void mouseDown(const juce::MouseEvent& event) override;
    void focusLost(FocusChangeType cause) override;
};

class ClearableTextEditor : public juce::Component, public juce::TextEditor::Listener {
public:
    explicit ClearableTextEditor(bool unfocused); // with an UnfocusedTextEditor
    ~ClearableTextEditor() override;

    juce::TextEditor& getEditor() const { return *editor; }
    void setText(const juce::String& text); // tells no listener
    void setMargins(int left, int top);
    void setHasClearButton(bool on);
    void setHasMagnifyingGlass(bool on); // before the field is first sized
    void setEmptyText(const juce::String& text);

    void setTextColour(juce::Colour c);
    void setEmptyTextColour(juce::Colour c);
    void setHighlightBackgroundColour(juce::Colour c); // of the selection and the focus ring
    void setBackgroundColour(juce::Colour c) { background = c; }
    void setMagnifyingGlassColour(juce::Colour c) { glass = c; }

    void addClearableTextEditorListener(ClearableTextEditorListener* l) { listener = l; }

    // The looks of an empty field with a glass, for who makes the field only when it is used: each
    // text editor of the framework asks ten times a second where the mouse is.
    static void paintEmptyField(juce::Graphics& g, int width, int height, const juce::String& text,
                                int topMargin, juce::Colour background, juce::Colour glass,
                                juce::Colour textColour);

    void resized() override;
    void paint(juce::Graphics& g) override;
    void mouseDown(const juce::MouseEvent& event) override;
    void mouseUp(const juce::MouseEvent& event) override;
    void focusOfChildComponentChanged(FocusChangeType) override { repaint(); }

    void textEditorTextChanged(juce::TextEditor&) override;
    void textEditorReturnKeyPressed(juce::TextEditor&) override {}
    void textEditorEscapeKeyPressed(juce::TextEditor&) override {}
    void textEditorFocusLost(juce::TextEditor&) override {}

private:
    juce::Rectangle<int> getClearButton() const;

    std::unique_ptr<juce::TextEditor> editor;
    ClearableTextEditorListener* listener = nullptr;
    bool hasClearButton = false;
    bool hasText = false;
    bool hasMagnifyingGlass = false;
    bool pressed = false;
    juce::String emptyText;
    juce::Colour background, glass, emptyTextColour, highlight;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ClearableTextEditor)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
