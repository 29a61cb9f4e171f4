// What a compiler says about a text, shown at its lines: a badge beside the line numbers, and a
// strip with the message across the row below.
#pragma once

#include "ui/editors/JedCodeEditorComponent.h"

#include <memory>
#include <optional>
#include <vector>

struct _dictionary;
class JedCodeAnnotation;

// Holds a code editor and the annotations over it.
class JedCodeAnnotationComponent : public juce::Component,
                                   private JedCodeEditorComponent::JedListener {
public:
    JedCodeAnnotationComponent(juce::CodeDocument& document, juce::CodeTokeniser* tokeniser);
    ~JedCodeAnnotationComponent() override;

    JedCodeEditorComponent& getEditor() { return *editor; }
    bool isInActiveWindow() const { return is_in_activewindow(*this); }

    // Lines count from 1; column -1: none.
    JedCodeAnnotation& addAnnotation(int type, const juce::String& message, int line, int column);
    void clearAnnotations() { annotations.clear(); }
    const std::vector<std::unique_ptr<JedCodeAnnotation>>& getAnnotations() { return annotations; }
    void updateAnnotations(); // the text or the size has changed

    void resized() override;

private:
    void codeEditorFontChanged() override;

    const std::unique_ptr<JedCodeEditorComponent> editor;
    std::vector<std::unique_ptr<JedCodeAnnotation>> annotations;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(JedCodeAnnotationComponent)
};

class JedCodeAnnotation : private JedCodeEditorComponent::JedListener {
public:
    enum Type { error, warning };

    JedCodeAnnotation(JedCodeAnnotationComponent& holder, int type, const juce::String& message,
                      int line, int column);
    ~JedCodeAnnotation() override;

    void setDescription(const juce::String& text); // is shown instead of the message
    void updateComponents();

    // It moves with its line when lines come and go before it.
    int getLine() const;
    void setLine(int newLine);

    juce::Component& getBadge() { return *badge; }
    juce::Component& getStrip() { return *strip; }

private:
    class Badge;
    class Strip;

    void codeEditorFirstLineChanged() override { updateComponents(); }
    void codeEditorFontChanged() override { updateComponents(); }

    JedCodeAnnotationComponent& holder;
    const int type; // both look alike
    const juce::String message;
    juce::String description;
    juce::CodeDocument::Position place; // the start of its line, if the text has it
    std::optional<int> missingLine;     // else its number
    const int column;
    bool expanded = true;
    std::unique_ptr<juce::Component> badge, strip;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(JedCodeAnnotation)
};

// From {"type", "line", "col", "msg", "description"}; all may be missing.
void annotation_component_add_annotation_to_editor(JedCodeAnnotationComponent& component,
                                                   const _dictionary* d);
// With as many spaces for each tab as reach the next multiple of its size.
juce::String convertTabs(const juce::String& text, int tabSize);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
