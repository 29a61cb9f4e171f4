// What the lexers of the code editor share: tokens that look alike in all our languages, and lists
// of words that the languages colour apart.
//
// Main thread.
#pragma once

#include "zub/syntax.h"

#include <juce_gui_extra/juce_gui_extra.h>

#include <array>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

// Each word once. Only words of 1 to 16 characters are looked up.
class WordList {
public:
    WordList() = default;
    WordList(std::initializer_list<std::string_view> words);

    void add(std::string_view word);
    bool contains(std::string_view word) const;

private:
    std::array<std::vector<std::string>, 65> byLength; // in bytes
};

enum CodeToken {
    token_error,
    token_comment,
    token_keyword,
    token_identifier,
    token_integer,
    token_float,
    token_string,
    token_operator,
    token_bracket,
    token_punctuation,
    token_corefunction,
    token_otherfunction, // of objects or of the user
    token_constant,
};

// Reads one token. What a name is, the language says, by its text and its number of characters; a
// name with more than 16 is an identifier.
using NameRule = CodeToken (*)(std::string_view name, int characters);
CodeToken read_codetoken(juce::CodeDocument::Iterator& source, NameRule rule);

// The names of the tokens, in their order, with the interface colours that they have now.
struct TokenColour {
    const char *name, *colour;
};
juce::CodeEditorComponent::ColourScheme
make_colourscheme(std::initializer_list<TokenColour> tokens);
