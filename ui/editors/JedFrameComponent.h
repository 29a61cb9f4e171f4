// What a text window shows: the text, the find bar above it while one searches, and below it a bar
// that names the lines of the mouse and of the caret, and what the owner says about errors. Windows
// also have a toolbar there, and a bar on top while something must not be missed.
#pragma once

#include "ui/editors/JedTextEditor.h"
#include "ui/editors/JedToolbarComponent.h"
#include "ui/widgets/FindComponent.h"
#include "ui/widgets/MessageBarComponent.h"

class JedLineComponent : public juce::Component, private juce::ChangeListener {
public:
    JedLineComponent(object* ownerObject, JedTextEditor& shownEditor);
    ~JedLineComponent() override;

    void paint(juce::Graphics& g) override;
    // Of the text, too.
    void mouseMove(const juce::MouseEvent& event) override;
    void mouseEnter(const juce::MouseEvent& event) override { mouseMove(event); }
    void mouseExit(const juce::MouseEvent& event) override;
    void mouseUp(const juce::MouseEvent& event) override;

private:
    void changeListenerCallback(juce::ChangeBroadcaster*) override { updateCaretLine(); }
    void updateCaretLine();
    void setHovered(int line, bool status);
    juce::String getErrorStatus() const;
    int getStatusWidth(const juce::String& status) const;

    object* const owner;
    JedTextEditor& editor;
    int hoveredLine = -1, caretLine = -1; // from 0; -1: none
    bool statusHovered = false;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(JedLineComponent)
};

class JedFrameComponent : public juce::Component,
                          private juce::ChangeListener,
                          private MessageBarComponentListener {
public:
    explicit JedFrameComponent(object* ownerObject); // which outlives it

    void makeEditorComponents(); // anew, for another syntax: the text is empty then
    void showToolbar(const jtoolbar* definition); // null: none
    void showNotice(const juce::String& text);    // above all, until it is empty or dismissed
    JedTextEditor& getTextEditor() { return *textEditor; }
    FindComponent& getFindBar() { return *findBar; }
    JedLineComponent& getStatusBar() { return *statusBar; }

    void paint(juce::Graphics& g) override;
    void resized() override;

private:
    void changeListenerCallback(juce::ChangeBroadcaster*) override;
    void messageBarClearButtonClicked(MessageBarComponent*) override;

    object* const owner;
    juce::String notice; // dismissed or not
    MessageBarComponent noticeBar;
    std::unique_ptr<JedToolbarComponent> toolbar;
    std::unique_ptr<JedTextEditor> textEditor;
    std::unique_ptr<FindComponent> findBar;
    std::unique_ptr<JedLineComponent> statusBar; // goes before the editor

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(JedFrameComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
