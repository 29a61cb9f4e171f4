// Colours the expressions from which objects generate code.
#pragma once

#include <juce_gui_extra/juce_gui_extra.h>

class ExprCodeTokeniser : public juce::CodeTokeniser {
public:
    int readNextToken(juce::CodeDocument::Iterator& source) override;
    juce::CodeEditorComponent::ColourScheme getDefaultColourScheme() override;

    // Kind 0: a function of the language, else one of the user.
    static void addFunctionName(const char* name, long kind);
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
