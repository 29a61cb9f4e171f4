// Colours the language of script objects.
#pragma once

#include <juce_gui_extra/juce_gui_extra.h>

class JSCodeTokeniser : public juce::CodeTokeniser {
public:
    int readNextToken(juce::CodeDocument::Iterator& source) override;
    juce::CodeEditorComponent::ColourScheme getDefaultColourScheme() override;

    // Kind 0: a function of the language, else one of our objects.
    static void addFunctionName(const char* name, long kind);
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
