/*
 * Gives the framework's Lua and C++ lexers a scheme of the interface's named colours, and files
 * function names by kind.
 */
#include "ui/editors/LuaCodeTokeniser.h"

#include "ui/editors/jsyntax.h"

// In the order of the framework's tokens.
juce::CodeEditorComponent::ColourScheme ZubLuaCodeTokeniser::getDefaultColourScheme() {
    return make_colourscheme({
        {"Error", "jed_expr_error"},
        {"Comment", "jed_expr_comment"},
        {"Keyword", "jed_expr_keyword"},
        {"Operator", "jed_expr_operator"},
        {"Identifier", "jed_expr_identifier"},
        {"Integer", "jed_expr_integer"},
        {"Float", "jed_expr_float"},
        {"String", "jed_expr_string"},
        {"Bracket", "jed_expr_bracket"},
        {"Punctuation", "jed_expr_punctuation"},
    });
}

juce::CodeEditorComponent::ColourScheme ZubCPlusPlusCodeTokeniser::getDefaultColourScheme() {
    // The C++ lexer has the same tokens as Lua's and one more behind them, so its colour must come
    // last.
    auto scheme = ZubLuaCodeTokeniser().getDefaultColourScheme();
    scheme.types.addArray(make_colourscheme({{"Preprocessor", "jed_cpp_preprocessor"}}).types);
    return scheme;
}

void LuaCodeTokeniser::addFunctionName(const char* name, long kind) {
    // Made at the first call and never freed, so it is still there while other statics are
    // destroyed.
    static auto& names = *new KnownNames;
    names.addFunction(name, kind ? token_otherfunction : token_corefunction);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
