/*
 * Splits expressions into coloured tokens. The tokeniser keeps no state: the shared reader takes
 * one token at a time from the source and looks words up in a table that all tokenisers of this
 * kind use, and that addFunctionName() extends.
 */
#include "ui/editors/ExprCodeTokeniser.h"

#include "ui/editors/jsyntax.h"

static KnownNames& names() {
    // Built at the first use and never destroyed, so it can still be read while the program's
    // other statics go.
    static auto& all = *[] {
        auto* const known = new KnownNames;
        known->add({"if", "do", "or", "in", "for", "xor", "and", "not", "out", "else", "while",
                    "break", "return", "continue"},
                   token_keyword);
        // Adds in1 and out1 up to in19 and out19; in20 isn't among them.
        for (int i = 1; i <= 19; ++i) // the inlets and outlets that an expression may name
            for (const char* port : {"in", "out"})
                known->add({(port + std::to_string(i)).c_str()}, token_keyword);
        known->add({"pi",    "twopi",  "halfpi", "invpi",    "degtorad", "radtodeg", "e",
                    "ln2",   "ln10",   "log10e", "log2e",    "sqrt2",    "sqrt1_2",  "PI",
                    "TWOPI", "HALFPI", "INVPI",  "DEGTORAD", "RADTODEG", "E",        "LN2",
                    "LN10",  "LOG10E", "LOG2E",  "SQRT2",    "SQRT1_2"},
                   token_constant);
        return known;
    }();
    return all;
}

int ExprCodeTokeniser::readNextToken(juce::CodeDocument::Iterator& source) {
    return read_codetoken(source, names());
}

juce::CodeEditorComponent::ColourScheme ExprCodeTokeniser::getDefaultColourScheme() {
    // The editor uses a token's number as an index into the scheme, so the order here must match
    // the token numbers.
    return make_colourscheme({
        {"Error", "jed_expr_error"},
        {"Comment", "jed_expr_comment"},
        {"Keyword", "jed_expr_keyword"},
        {"Identifier", "jed_expr_identifier"},
        {"Integer", "jed_expr_integer"},
        {"Float", "jed_expr_float"},
        {"String", "jed_expr_string"},
        {"Operator", "jed_expr_operator"},
        {"Bracket", "jed_expr_bracket"},
        {"Punctuation", "jed_expr_punctuation"},
        {"Expr Core Function", "jed_expr_corefunction"},
        {"Expr User Function", "jed_expr_userfunction"},
        {"Expr Named Constant", "jed_expr_namedconstant"},
    });
}

// Any kind but 0 counts as the user's. The name holds for all expression editors, also those
// already open.
void ExprCodeTokeniser::addFunctionName(const char* name, long kind) {
    names().addFunction(name, kind ? token_otherfunction : token_corefunction);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
