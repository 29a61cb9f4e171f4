// Asks for files or a folder. Folders stand above files, and typing starts in the name.
#pragma once

#include "ui/dialogs/QuestionWindow.h"

// These ask.
bool may_replace(const juce::File& file);
bool may_make(const juce::File& folder);

class FileDialogWindow : public QuestionWindow, private juce::FileBrowserListener {
public:
    // `flags` are those of juce::FileBrowserComponent; `patterns` are separated by semicolons.
    FileDialogWindow(const juce::String& title, int flags, const juce::File& start,
                     const juce::String& patterns, const juce::String& proposed);
    ~FileDialogWindow() override;

    juce::Array<juce::File> run(); // empty when it was cancelled

private:
    class Browser;

    juce::File typed() const;
    bool hasAnswer() const;
    void confirm();
    void makeFolder();
    void selectionChanged() override;
    void fileClicked(const juce::File&, const juce::MouseEvent&) override {}
    void fileDoubleClicked(const juce::File&) override { confirm(); }
    void browserRootChanged(const juce::File&) override { selectionChanged(); }

    juce::WildcardFileFilter filter;
    std::unique_ptr<Browser> browser;
    juce::Button* confirmButton = nullptr;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
