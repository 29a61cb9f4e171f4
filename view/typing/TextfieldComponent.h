// The text of a box while it is typed. At all other times the box paints its text itself, and this
// only takes the clicks that begin an edit in a locked view.
//
// The box hears of every letter ("settext"). In the end the text is entered: by an edit of the
// patcher, which can be undone and may put another object into the place of the box, or by the
// box's own "enter". Then box, canvas and view may be gone.
#pragma once

#include "view/canvas/ZoomableComponent.h"

class AutoCompletionComponent;
class BoxComponent;
class PatcherComponent;
class TextfieldTextEditor;

class TextfieldComponent : public ZoomableComponent,
                           private juce::TextEditor::Listener,
                           private juce::Timer {
public:
    TextfieldComponent(BoxComponent& boxComponent, PatcherComponent& patcherComponent);
    ~TextfieldComponent() override;

    void beginEdit(const juce::KeyPress* key); // which began it, and belongs to the text; or null
    void endEdit();
    bool isEditing() const { return editor != nullptr; }
    TextfieldTextEditor* getEditor() const { return editor.get(); }
    AutoCompletionComponent* getCompletion() const { return completion.get(); }
    void* getTextfield() const;
    bool canCutOrCopy() const;
    void somethingChanged(); // in the looks of the box
    void updateMouseInterception();

    // --- What the editor tells

    void textEditorTextChangedSync();
    void editorKeyPressed(const juce::KeyPress& key);
    void editorMouseDown();
    bool handleSpaceBar();
    bool handleUpOrDownArrowKey(const juce::KeyPress& key);
    bool handleTabKey(const juce::KeyPress& key);
    bool handleEscapeKey();
    void showAutocompletion();

    using ZoomableComponent::paint;
    void getBoundsCanvasRelative(double& x, double& y, double& width, double& height) override;
    juce::Rectangle<int> getComponentBounds() override;
    void resized() override;
    void lookAndFeelChanged() override;
    void mouseDown(const juce::MouseEvent& event) override;
    void mouseDrag(const juce::MouseEvent& event) override;
    void mouseUp(const juce::MouseEvent& event) override;

private:
    void textEditorReturnKeyPressed(juce::TextEditor&) override;
    void textEditorFocusLost(juce::TextEditor&) override;
    void timerCallback() override;

    void initTextEditor(void* view);
    void initTextEditorParams();
    void initTextEditorFont();
    void initTextEditorColors();
    void updateTextEditorText(void* view);
    void enterText();
    void noteStep();
    void showCaret();

    BoxComponent& box;
    PatcherComponent& canvas;
    std::unique_ptr<TextfieldTextEditor> editor;         // while the text is typed
    std::unique_ptr<AutoCompletionComponent> completion; // from the first key on
    bool initialising = false;
    bool changed = false; // by the user, since the edit began
    bool begunByClick = false;
    bool isNew = false; // the box, empty and not yet typed into
    long madeBy = 0;    // the step of undo, known from the first key on; 0: none

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(TextfieldComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
