#include "ui/editors/ExprCodeTokeniser.h"

#include "ui/editors/jsyntax.h"

static WordList& core_functions() {
    static auto& list = *new WordList;
    return list;
}

static WordList& user_functions() {
    static auto& list = *new WordList;
    return list;
}

// With the inlets and outlets that an expression may name.
static const WordList& make_reserved() {
    auto& words = *new WordList{"if",  "do",  "or",   "in",    "for",   "xor",    "and",
                                "not", "out", "else", "while", "break", "return", "continue"};
    for (int i = 1; i <= 19; ++i)
        for (const char* port : {"in", "out"})
            words.add(port + std::to_string(i));
    return words;
}

static CodeToken kind_of_name(std::string_view name, int characters) {
    static const WordList& reserved = make_reserved();
    static const auto& constants = *new WordList{
        "pi",    "twopi",  "halfpi", "invpi",    "degtorad", "radtodeg", "e",
        "ln2",   "ln10",   "log10e", "log2e",    "sqrt2",    "sqrt1_2",  "PI",
        "TWOPI", "HALFPI", "INVPI",  "DEGTORAD", "RADTODEG", "E",        "LN2",
        "LN10",  "LOG10E", "LOG2E",  "SQRT2",    "SQRT1_2",
    };
    const bool looked_up = characters > 1;
    return looked_up && reserved.contains(name)           ? token_keyword
           : constants.contains(name)                     ? token_constant
           : looked_up && core_functions().contains(name) ? token_corefunction
           : looked_up && user_functions().contains(name) ? token_otherfunction
                                                          : token_identifier;
}

int ExprCodeTokeniser::readNextToken(juce::CodeDocument::Iterator& source) {
    return read_codetoken(source, kind_of_name);
}

juce::CodeEditorComponent::ColourScheme ExprCodeTokeniser::getDefaultColourScheme() {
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

void ExprCodeTokeniser::addFunctionName(const char* name, long kind) {
    (kind ? user_functions() : core_functions()).add(name);
}
