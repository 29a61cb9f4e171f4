// A field beside a toolbar button in which one types the name under which something is saved. It
// says what came of it, and fades. Its owner saves; it hears "cleanup" at the end.
#pragma once

#include "ui/widgets/ClearableTextEditor.h"
#include "ui/widgets/FindComponent.h"
#include "zub/base.h"

class PatcherFrameComponent;

class SaveByNameComponent : public juce::Component,
                            private juce::TextEditor::Listener,
                            private juce::Button::Listener,
                            private juce::Timer,
                            private juce::ComponentListener {
public:
    explicit SaveByNameComponent(PatcherFrameComponent* patcherFrame);
    ~SaveByNameComponent() override;

    void setOwner(object* newOwner);
    void activate(bool on); // begins or ends the typing
    void layout();
    juce::String textForPhase();
    void fade();

    void paint(juce::Graphics& g) override;
    void resized() override;
    void mouseEnter(const juce::MouseEvent& event) override;
    void mouseExit(const juce::MouseEvent& event) override;

private:
    void end(const char* message); // with the text
    void releaseOwner();
    void timerCallback() override;
    void buttonClicked(juce::Button* button) override;
    void textEditorTextChanged(juce::TextEditor&) override {}
    void textEditorReturnKeyPressed(juce::TextEditor&) override;
    void textEditorEscapeKeyPressed(juce::TextEditor&) override {
        textEditorFocusLost(field.getEditor());
    }
    void textEditorFocusLost(juce::TextEditor&) override;
    void componentMovedOrResized(juce::Component&, bool, bool) override { layout(); }

    PatcherFrameComponent* const frame;
    ClearableTextEditor field{false};
    const int textX = 18;
    object* owner = nullptr;
    bool finished = false, committed = false, cancelled = false;
    bool fadePending = false, mouseOver = false;
    long count = 1;
    UnderlinedButton view; // what was saved, in the browser

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(SaveByNameComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
