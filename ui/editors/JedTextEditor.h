// A text that is edited, the lexer that colours it, and the code editor that shows both. Its owner,
// a text window or a code box, says by its attribute "syntax" which lexer, and learns by its
// attribute "dirty" whether there is something to save.
#pragma once

#include "ui/editors/JedCodeAnnotation.h"

#include <optional>

class JedTextEditor : private juce::CodeDocument::Listener {
public:
    explicit JedTextEditor(object* ownerObject); // which outlives it
    ~JedTextEditor() override;

    JedCodeAnnotationComponent& getAnnotationComponent() { return *annotationComponent; }
    JedCodeEditorComponent& getCodeEditor() { return annotationComponent->getEditor(); }
    juce::CodeDocument& getDocument() { return document; }

    // All of it; the caret goes to its start. Resetting the history makes it the saved text.
    void setText(const juce::String& text, bool resetHistory);
    void setSavePoint();  // from now on it is the saved text
    void loseSavePoint(); // no file has that any more
    void setCaretPosition(int index);
    void normalize(); // every line ends with a line feed

    static std::unique_ptr<juce::CodeTokeniser> createTokeniserFromType(object* owner);

private:
    void codeDocumentTextInserted(const juce::String&, int) override { documentChanged(); }
    void codeDocumentTextDeleted(int, int) override { documentChanged(); }
    void documentChanged();

    object* const owner;
    juce::CodeDocument document;
    std::optional<size_t> savedText = 0; // its hash
    const std::unique_ptr<juce::CodeTokeniser> tokeniser;
    const std::unique_ptr<JedCodeAnnotationComponent> annotationComponent;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(JedTextEditor)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
