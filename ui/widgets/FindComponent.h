// The search bar of a window: a field, buttons to step through what was found, and how much that
// is. It doesn't search: what the user does becomes messages to a master, which drives the bar.
#pragma once

#include "ui/buttons/CloseButton.h"
#include "ui/widgets/ClearableTextEditor.h"
#include "zub/base.h"

#include <juce_gui_basics/juce_gui_basics.h>

// Looks like a link, and opens nothing.
class UnderlinedButton : public juce::HyperlinkButton {
public:
    explicit UnderlinedButton(const juce::String& text) : juce::HyperlinkButton(text, {}) {
        setTooltip({});
    }
    void clicked() override {}
};

class FindComponent;

class FindComponentLabel : public juce::Label {
public:
    FindComponentLabel(FindComponent& findComponent, const juce::String& name);

    void changeWidthToFitText(int height); // below 0: as high as it is
    void mouseDown(const juce::MouseEvent& event) override;

private:
    FindComponent& owner;
};

class FindComponent : public juce::Component,
                      private juce::TextEditor::Listener,
                      private juce::Button::Listener,
                      private ClearableTextEditorListener {
public:
    explicit FindComponent(bool selectAllVisible);
    ~FindComponent() override;

    void setFindMaster(object* findMaster) { master = findMaster; }
    object* getFindMaster() const { return master; }
    void setSelectAllVisible(bool on);
    void activateFind(bool on); // the text is selected and has the keyboard focus

    juce::String getFindText() const;
    void setFindText(const juce::String& text); // the master doesn't hear of it
    unsigned long getFindFlags() const { return flags; }
    void setFindFlags(unsigned long newFlags) { flags = newFlags; }
    void setFindResult1Text(const juce::String& text);
    void setFindResult2Text(const juce::String& text);
    void setFindEnablement(bool on);

    void handleDoneClicked();
    void findComponentLabelClicked(FindComponentLabel* label);

    void paint(juce::Graphics& g) override;
    void resized() override;
    void lookAndFeelChanged() override;

private:
    void tell(const char* message);
    void textEditorTextChanged(juce::TextEditor&) override { tell("findtextchanged"); }
    void textEditorReturnKeyPressed(juce::TextEditor&) override { tell("findreturnkeypressed"); }
    void textEditorEscapeKeyPressed(juce::TextEditor&) override { handleDoneClicked(); }
    void textEditorFocusLost(juce::TextEditor&) override {}
    void buttonClicked(juce::Button* button) override;

    object* master = nullptr;
    ClearableTextEditor field{false};
    UnderlinedButton selectAll, previous, next;
    CloseButton done;
    FindComponentLabel result1, result2;
    unsigned long flags = 0xffff; // the master's
    bool hasSelectAll;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(FindComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
