/*
 * Splits scripts into coloured tokens with the same reader as the expressions, but with words and
 * colours of its own. The word table is shared by all script tokenisers and grows through
 * addFunctionName(), so the tokeniser objects themselves hold nothing.
 */
#include "ui/editors/JSCodeTokeniser.h"

#include "ui/editors/jsyntax.h"

// Local to this file: a function added here isn't known to the expression tokeniser, which has a
// table of the same kind.
static KnownNames& names() {
    // Made once, when first asked for, and left alive until the process ends.
    static auto& all = *[] {
        auto* const known = new KnownNames;
        // There is no group of constants here, so true, false and null get the keyword colour.
        known->add({"if",      "do",         "or",      "in",        "for",      "int",
                    "new",     "try",        "xor",     "and",       "var",      "not",
                    "void",    "this",       "true",    "with",      "else",     "null",
                    "enum",    "case",       "goto",    "while",     "bitor",    "break",
                    "catch",   "class",      "compl",   "const",     "false",    "throw",
                    "final",   "or_eq",      "return",  "typeof",    "and_eq",   "bitand",
                    "delete",  "double",     "extern",  "friend",    "inline",   "not_eq",
                    "public",  "sizeof",     "static",  "switch",    "xor_eq",   "continue",
                    "default", "instanceof", "private", "protected", "function", "volatile"},
                   token_keyword);
        return known;
    }();
    return all;
}

int JSCodeTokeniser::readNextToken(juce::CodeDocument::Iterator& source) {
    return read_codetoken(source, names());
}

juce::CodeEditorComponent::ColourScheme JSCodeTokeniser::getDefaultColourScheme() {
    // Entries are found by position, the token's number, and not by name. A new one in the middle
    // would shift the colours of those after it.
    return make_colourscheme({
        {"Error", "jed_js_error"},
        {"Comment", "jed_js_comment"},
        {"Keyword", "jed_js_keyword"},
        {"Identifier", "jed_js_identifier"},
        {"Integer", "jed_js_integer"},
        {"Float", "jed_js_float"},
        {"String", "jed_js_string"},
        {"Operator", "jed_js_operator"},
        {"Bracket", "jed_js_bracket"},
        {"Punctuation", "jed_js_punctuation"},
        {"JS Core Function", "jed_js_corefunction"},
        {"Zub JS Object Function", "jed_js_zubfunction"},
    });
}

void JSCodeTokeniser::addFunctionName(const char* name, long kind) {
    names().addFunction(name, kind ? token_otherfunction : token_corefunction);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
