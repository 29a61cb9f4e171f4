/*
 * Splits source text into tokens for colouring, one for each call. read_codetoken skips blanks,
 * looks at the next character without taking it and passes on to a reader for names, numbers,
 * strings or slashes. Names are looked up in a KnownNames table, which has to be filled
 * beforehand. The number readers work on a copy of the iterator and assign it back only on
 * success, so one can fail and the next start at the same place. The rest builds colour schemes
 * and passes function names from plug-ins to the tokeniser of their syntax.
 */
#include "ui/editors/jsyntax.h"

#include "kernel/object/symbol_literal.h"
#include "ui/editors/ExprCodeTokeniser.h"
#include "ui/editors/JSCodeTokeniser.h"
#include "ui/editors/LuaCodeTokeniser.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/charset.h"

#include <unicode/uchar.h>

using Iterator = juce::CodeDocument::Iterator;

// --- Names

constexpr int longest_name = 16; // in characters, of those that are looked up

void KnownNames::add(std::initializer_list<const char*> names, CodeToken kind) {
    // A name that is already known keeps its first kind, because emplace doesn't overwrite.
    for (const char* const name : names)
        kinds.emplace(name, kind);
}

void KnownNames::addFunction(const char* name, CodeToken kind) {
    // Counted in characters, not bytes, as read_name does. It never looks up a name of more than
    // 16, so storing one would be useless.
    const long characters = charset_utf8_count(name, nullptr);
    if (characters < 2 || characters > longest_name)
        return;
    // The entry is either the new one or the one already there. Only the general
    // token_otherfunction gives way to a more specific kind; a keyword stays what it is.
    CodeToken& known = kinds.emplace(name, kind).first->second;
    if (known == token_otherfunction)
        known = kind;
}

CodeToken KnownNames::find(std::string_view name) const {
    const auto found = kinds.find(name);
    return found == kinds.end() ? token_identifier : found->second;
}

// --- Characters

static bool is_digit(juce::juce_wchar c) {
    return c >= '0' && c <= '9';
}

static bool is_hexdigit(juce::juce_wchar c) {
    return is_digit(c) || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F');
}

static bool is_letter(juce::juce_wchar c) {
    // ASCII is decided here without a lookup, and ICU is asked only for letters beyond it.
    return c < 128 ? (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') : u_isalpha((UChar32)c) != 0;
}

static bool begins_name(juce::juce_wchar c) {
    return is_letter(c) || c == '_' || c == '@';
}

static bool continues_name(juce::juce_wchar c) {
    return begins_name(c) || is_digit(c) || (c >= 128 && u_isdigit((UChar32)c));
}

// --- Numbers. What isn't one leaves the source where it was.

template <bool (*fits)(juce::juce_wchar)> static int skip_all(Iterator& source) {
    // Behind the last character the iterator gives 0, which must not fit, or the loop would not
    // end.
    int count = 0;
    for (; fits(source.peekNextChar()); ++count)
        source.skip();
    return count;
}

static bool skip_either(Iterator& source, juce::juce_wchar a, juce::juce_wchar b) {
    const juce::juce_wchar c = source.peekNextChar();
    if (c != a && c != b)
        return false;
    source.skip();
    return true;
}

static bool ends_integer(Iterator& source) {
    // At most one suffix letter is taken: "10L" is an integer, but "10LU" is not, because the U is
    // left over. The iterator moves even when the answer is false, so callers pass a copy.
    if (!skip_either(source, 'L', 'l'))
        skip_either(source, 'U', 'u');
    const juce::juce_wchar next = source.peekNextChar();
    return !is_letter(next) && !is_digit(next);
}

static bool skip_float(Iterator& source) {
    Iterator at(source);
    // Digits on both sides of the point are counted together, so "1." and ".5" are floats but a
    // lone "." is not. "1e5" and "2f" are floats without a point, while "1e" fails for want of an
    // exponent. Plain "12" is left to skip_integer.
    int digits = skip_all<is_digit>(at);
    bool isfloat = at.peekNextChar() == '.';
    if (isfloat) {
        at.skip();
        digits += skip_all<is_digit>(at);
    }
    if (digits == 0)
        return false;
    if (skip_either(at, 'e', 'E')) {
        skip_either(at, '+', '-');
        if (skip_all<is_digit>(at) == 0)
            return false;
        isfloat = true;
    }
    if (skip_either(at, 'f', 'F'))
        isfloat = true;
    if (isfloat)
        source = at;
    return isfloat;
}

static bool skip_integer(Iterator& source) {
    Iterator hex(source);
    // "0x1F" is taken as a whole. With no digits after the x, the second try starts over at the 0
    // and fails at the letter x, so "0x" is no number at all.
    if (hex.nextChar() == '0' && skip_either(hex, 'x', 'X') && skip_all<is_hexdigit>(hex) > 0 &&
        ends_integer(hex)) {
        source = hex;
        return true;
    }
    Iterator at(source); // octal ones are written with digits, too
    if (skip_all<is_digit>(at) == 0 || !ends_integer(at))
        return false;
    source = at;
    return true;
}

// token_error: none begins here.
static CodeToken read_number(Iterator& source) {
    // The float is tried first: skip_integer would be content with the 1 of "1.5" and leave ".5"
    // as a second number.
    return skip_float(source) ? token_float : skip_integer(source) ? token_integer : token_error;
}

// --- Longer tokens

static void skip_string(Iterator& source) {
    // Only the quote that opened the string closes it. A backslash takes the next character along,
    // so an escaped quote doesn't end it. Without a closing quote the string goes on to the end of
    // the document.
    const juce::juce_wchar quote = source.nextChar();
    while (const juce::juce_wchar c = source.nextChar()) {
        if (c == quote)
            return;
        if (c == '\\')
            source.skip();
    }
}

static CodeToken read_slash(Iterator& source) {
    source.skip();
    const juce::juce_wchar second = source.peekNextChar();
    if (second == '/') {
        source.skipToEndOfLine();
        return token_comment;
    }
    if (second != '*')
        return token_operator;
    source.skip();
    for (juce::juce_wchar before = 0, c; (c = source.nextChar()) != 0; before = c)
        if (c == '/' && before == '*')
            break;
    return token_comment;
}

static CodeToken read_name(Iterator& source, const KnownNames& names) {
    // Room for 16 characters of up to four bytes in UTF-8. Longer names are still skipped to their
    // end, but nothing beyond the 16th is stored. The lookup is given the length in bytes, so it
    // needs no zero at the end.
    char name[longest_name * 4 + 1];
    juce::CharPointer_UTF8 end(name);
    int characters = 0;
    for (juce::juce_wchar c; continues_name(c = source.peekNextChar()); source.skip())
        if (++characters <= longest_name)
            end.write(c);
    return characters > longest_name ? token_identifier
                                     : names.find({name, (size_t)(end.getAddress() - name)});
}

CodeToken read_codetoken(Iterator& source, const KnownNames& names) {
    source.skipWhitespace();
    const juce::juce_wchar c = source.peekNextChar();
    if (begins_name(c))
        return read_name(source, names);
    if (is_digit(c) || c == '.') {
        // Used as a condition, so token_error has to be the zero value of CodeToken. After a
        // failure one character is skipped, which keeps the tokeniser moving: "1ab" becomes an
        // error and then a name.
        if (const CodeToken number = read_number(source))
            return number;
        source.skip();
        return c == '.' ? token_punctuation : token_error;
    }
    switch (c) {
    case '"':
    case '\'':
        skip_string(source);
        return token_string;
    case '/':
        return read_slash(source);
    case '-': {
        source.skip();
        // A minus directly before a number becomes part of it, even between operands: "a-1" gives
        // a name and the number -1. In "a - 1" the blank makes it an operator.
        const CodeToken number = read_number(source);
        return number ? number : token_operator;
    }
    case '(':
    case ')':
    case '[':
    case ']':
    case '{':
    case '}':
        source.skip();
        return token_bracket;
    case ',':
    case ':':
    case ';':
        source.skip();
        return token_punctuation;
    case '!':
    case '%':
    case '&':
    case '*':
    case '+':
    case '<':
    case '=':
    case '>':
    case '?':
    case '^':
    case '|':
    case '~':
        source.skip();
        return token_operator;
    default: // also behind the last character, where the source is at its end only after a skip
        source.skip();
        return token_error;
    }
}

// --- Colours

juce::CodeEditorComponent::ColourScheme
make_colourscheme(std::initializer_list<TokenColour> tokens) {
    juce::CodeEditorComponent::ColourScheme scheme;
    // JUCE finds the colour of a token by its position in this array, so the list has to be in the
    // order of the token numbers.
    for (const TokenColour& each : tokens)
        scheme.types.add({each.name, interface_color(gensym(each.colour))});
    return scheme;
}

// --- For plug-ins

void syntax_addtoken(symbol* syntax, const char* name, long kind) {
    // A missing syntax or name is ignored, and so is a syntax other than the three below.
    if (!syntax || !name)
        return;
    if (syntax == ".js"_sym)
        JSCodeTokeniser::addFunctionName(name, kind);
    else if (syntax == ".expr"_sym)
        ExprCodeTokeniser::addFunctionName(name, kind);
    else if (syntax == ".lua"_sym)
        LuaCodeTokeniser::addFunctionName(name, kind);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
