// What the lexers of the code editor share: tokens that look alike in all our languages, and the
// names that each colours apart.
//
// Main thread.
#pragma once

#include "zub/syntax.h"

#include <juce_gui_extra/juce_gui_extra.h>

#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>
#include <unordered_map>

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

// What the names of a language mean. Others are identifiers.
class KnownNames {
public:
    void add(std::initializer_list<const char*> names, CodeToken kind);
    // A name that stands for something already keeps that, but the language's own functions come
    // before others. Names of other than 2 to 16 characters aren't taken.
    void addFunction(const char* name, CodeToken kind);
    CodeToken find(std::string_view name) const;

private:
    struct Hash : std::hash<std::string_view> {
        using is_transparent = void;
    };
    std::unordered_map<std::string, CodeToken, Hash, std::equal_to<>> kinds;
};

CodeToken read_codetoken(juce::CodeDocument::Iterator& source, const KnownNames& names);

// The names of the tokens, in their order, with the interface colours that they have now.
struct TokenColour {
    const char *name, *colour;
};
juce::CodeEditorComponent::ColourScheme
make_colourscheme(std::initializer_list<TokenColour> tokens);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
