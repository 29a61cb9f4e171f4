// A code box in one view: a frame with a title and a button that compiles, and the editor in it.
#pragma once

#include "ui/editors/JedTextEditor.h"
#include "ui/editors/codebox.h"

class CodeBoxComponent : public juce::Component,
                         private JedCodeEditorComponent::JedListener,
                         private juce::CodeDocument::Listener {
public:
    explicit CodeBoxComponent(_codebox* shownBox); // which outlives it
    ~CodeBoxComponent() override;

    void makeEditor(); // anew, for another syntax
    JedTextEditor& getTextEditor() { return *textEditor; }
    JedCodeEditorComponent& getCodeEditor() { return textEditor->getCodeEditor(); }
    void loadText(const juce::String& text); // not typed

    void paint(juce::Graphics& g) override;
    void resized() override;

private:
    void evaluate() override;
    void codeDocumentTextInserted(const juce::String&, int) override { textChanged(); }
    void codeDocumentTextDeleted(int, int) override { textChanged(); }
    void textChanged();
    void forgetEditor();

    _codebox* const box;
    std::unique_ptr<JedTextEditor> textEditor;
    const std::unique_ptr<juce::Component> compileButton;
    bool loading = false;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(CodeBoxComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
