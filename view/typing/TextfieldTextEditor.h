// The editor of a box's text. Whatever is typed may free the box, which takes the editor along: it
// stays in memory until all of its functions have returned.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class BoxComponent;
class TextfieldComponent;

class TextfieldTextEditor : public juce::TextEditor {
public:
    TextfieldTextEditor(BoxComponent& boxComponent, TextfieldComponent& textfieldComponent);

    // Takes the editor away from the screen now, and frees it once nobody works in it.
    static void retire(std::unique_ptr<TextfieldTextEditor> editor);

    bool keyPressed(const juce::KeyPress& key) override;
    void insertTextAtCaret(const juce::String& text) override;
    void mouseEnter(const juce::MouseEvent& event) override;
    void mouseDown(const juce::MouseEvent& event) override;
    void mouseDoubleClick(const juce::MouseEvent& event) override;
    juce::String getWordAtIndex(int index) const; // the letters and digits around it

protected:
    void textChanged() override;

private:
    class Retired;
    struct Counted {
        explicit Counted(int& counter) : count(++counter) {}
        ~Counted() { --count; }
        int& count;
    };
    bool endsEdit(const juce::KeyPress& key) const;
    void endEdit(const juce::KeyPress& key);

    const SafePointer<BoxComponent> box;
    const SafePointer<TextfieldComponent> field;
    int handledKeys = 0; // whose handling isn't over
    int calls = 0;       // of all kinds
    int presses = 0;     // of the mouse

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(TextfieldTextEditor)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
