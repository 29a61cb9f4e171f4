// The framework's lexers for Lua and C++, in the colours of our interface.
#pragma once

#include <juce_gui_extra/juce_gui_extra.h>

class ZubLuaCodeTokeniser : public juce::LuaTokeniser {
public:
    juce::CodeEditorComponent::ColourScheme getDefaultColourScheme() override;
};

class ZubCPlusPlusCodeTokeniser : public juce::CPlusPlusCodeTokeniser {
public:
    juce::CodeEditorComponent::ColourScheme getDefaultColourScheme() override;
};

// The function names that script objects offer. The framework's lexer doesn't know them, so they
// look like other names.
struct LuaCodeTokeniser {
    static void addFunctionName(const char* name, long kind);
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
