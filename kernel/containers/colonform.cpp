// Dictionaries as people type them into messages: "name : foo size : 3 4 sub : { a : 1 }".

#include "kernel/codecs/json.h"
#include "kernel/containers/dictionary.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/dictobj.h"
#include "kernel/object/header.h"
#include "kernel/text/wholechars.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/commonsyms.h"
#include "zub/compression.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <new>
#include <string>
#include <string_view>
#include <vector>

namespace {

constexpr size_t longest_token = 2047;
// Larger than any token index, so a test such as close < end fails for plain tokens and for braces
// without a partner.
constexpr size_t unmatched = SIZE_MAX;

// A word, a quoted text, or one of { } and : by itself. The quoted mark keeps a ":" in quotes from
// being taken for a separator.
struct Token {
    std::string text;
    bool quoted = false;
    size_t close = unmatched; // of an opening brace: where its group ends

    bool is(char c) const { return !quoted && text.size() == 1 && text[0] == c; }
};

using Tokens = std::vector<Token>;

void add_token(Tokens& tokens, std::string_view text, bool quoted) {
    if (text.size() > longest_token)
        text = text.substr(0, whole_characters(text.data(), longest_token));
    tokens.push_back({std::string(text), quoted});
}

// Only the blank separates words; a tab or line break stays in its word. Braces, colons and quotes
// end a word by themselves, so "a:1" gives the tokens a, : and 1.
Tokens split(std::string_view text) {
    Tokens tokens;
    size_t start = 0;
    auto end_word = [&](size_t at) {
        if (at > start)
            add_token(tokens, text.substr(start, at - start), false);
        start = at + 1;
    };
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (c == ' ') {
            end_word(i);
        } else if (c == '{' || c == '}' || c == ':') {
            end_word(i);
            add_token(tokens, text.substr(i, 1), false);
        } else if (c == '"') {
            end_word(i);
            // There is no escape inside quotes. Without a closing quote the text runs to the end,
            // and start then lies beyond it, which keeps the last step from adding it again. Empty
            // quotes do give a token.
            const size_t close = std::min(text.find('"', i + 1), text.size());
            add_token(tokens, text.substr(i + 1, close - i - 1), true);
            i = close;
            start = close + 1;
        }
    }
    if (start < text.size())
        end_word(text.size());

    std::vector<size_t> open;
    for (size_t i = 0; i < tokens.size(); ++i) {
        if (tokens[i].is('{')) {
            open.push_back(i);
        } else if (tokens[i].is('}') && !open.empty()) {
            tokens[open.back()].close = i;
            open.pop_back();
        }
    }
    return tokens;
}

// True for an empty text, which is_number needs for ".5" and has_exponent rules out itself.
// isdigit needs the unsigned char, as most negative values are undefined for it.
bool only_digits(std::string_view text) {
    return std::all_of(text.begin(), text.end(), [](unsigned char c) { return isdigit(c); });
}

// Digits and at most one point, behind an optional sign. Quotes don't make a number a text.
bool is_number(const Token& token) {
    std::string_view text = token.text;
    if (text.empty())
        return false;
    if (text.size() > 1 && text[0] == '-')
        text.remove_prefix(1);
    const size_t point = std::min(text.find('.'), text.size());
    return text != "." && only_digits(text.substr(0, point)) &&
           (point == text.size() || only_digits(text.substr(point + 1)));
}

// Such as 1.5e-3, which is a number in a list, but a text when it stands alone.
bool has_exponent(const Token& token) {
    const std::string_view text = token.text;
    const size_t e = text.find_first_of("eE");
    if (e == text.npos || text.substr(0, e).find('.') == text.npos)
        return false;
    std::string_view exponent = text.substr(e + 1);
    if (exponent.starts_with('-') || exponent.starts_with('+'))
        exponent.remove_prefix(1);
    return !exponent.empty() && only_digits(exponent) &&
           is_number({std::string(text.substr(0, e))});
}

void write_text(std::string& json, std::string_view text) {
    json += '"';
    for (const char c : text) {
        // The string holds pairs: each control character is followed by the letter of its escape.
        // strchr finds the letters and the terminator too, hence the tests of c below. Quotes need
        // no escape, because split leaves none in a token.
        const char* const blank = strchr("\nn\rr\tt", c);
        if (c == '\\')
            json += "\\\\";
        else if (c && c < ' ' && blank)
            (json += '\\') += blank[1];
        else
            json += c;
    }
    json += '"';
}

// JSON wants a digit before the point, and no zeros before other digits.
void write_number(std::string& json, std::string_view text) {
    // 007 becomes 7, 000 becomes 0 and -.5 becomes -0.5. The text must not be empty, which both
    // callers have checked.
    if (text[0] == '-') {
        json += '-';
        text.remove_prefix(1);
    }
    text.remove_prefix(std::min(text.find_first_not_of('0'), text.size()));
    if (text.empty() || text[0] == '.')
        json += '0';
    json += text;
}

void write_token(std::string& json, const Token& token) {
    if (is_number(token))
        write_number(json, token.text);
    else
        write_text(json, token.text);
}

// The token behind a group, or behind a single token.
size_t after(const Tokens& tokens, size_t i, size_t end) {
    return tokens[i].close < end ? tokens[i].close + 1 : i + 1;
}

// Whether the tokens are one group in braces, and nothing else.
bool is_group(const Tokens& tokens, size_t begin, size_t end) {
    if (end - begin < 2 || !tokens[begin].is('{') || !tokens[end - 1].is('}'))
        return false;
    // Begins behind the first group, so "{ a : 1 } { b : 2 }" isn't one group although it begins
    // and ends with braces.
    for (size_t i = after(tokens, begin, end); i < end; ++i)
        if (!tokens[i].is('}')) // what closes more than was open does no harm
            return false;
    return true;
}

void write_entries(std::string& json, const Tokens& tokens, size_t begin, size_t end, int depth);

void write_value(std::string& json, const Tokens& tokens, size_t begin, size_t end, int depth) {
    // Each branch ends in a separator of two characters, which write_entries counts on when it
    // takes off the last one. In "a : b : 1" nothing stands between the first colon and the key b,
    // so a gets "*".
    if (begin == end) {
        json += "\"*\",\n";
    } else if (end - begin == 1) {
        write_token(json, tokens[begin]);
        json += ",\n";
    } else if (is_group(tokens, begin, end)) {
        write_entries(json, tokens, begin, end, depth + 1);
        json += ", ";
    } else {
        // The range of a group includes its braces, so its last value drags the closing one along:
        // in "{ a : 1 }" the value is "1 }". The brace goes before the tokens are counted, or the
        // value would become a list.
        while (end > begin && tokens[end - 1].is('}'))
            --end;
        const bool list = end - begin > 1;
        json += list ? "[ " : "";
        for (size_t i = begin; i < end; ++i) {
            json += i > begin ? ", \t" : "\t";
            if (list && has_exponent(tokens[i]))
                write_number(json, tokens[i].text);
            else
                write_token(json, tokens[i]);
        }
        json += list ? " ],\n" : " ,\n";
    }
}

// An entry begins at each key: the token before a colon that stands in no group. The first token is
// never a colon's, so a text may stand in braces as a whole.
void write_entries(std::string& json, const Tokens& tokens, size_t begin, size_t end, int depth) {
    json += "{\n";
    if (depth > json_max_nesting) { // the reader would refuse it, and this stack isn't endless
        json += "\n}\n";
        return;
    }
    std::vector<size_t> colons;
    long level = 0;
    // Starts at the second token: the one at begin is the group's own brace or the first key, and
    // a colon needs a token before it as its key.
    for (size_t i = begin + 1; i < end; ++i) {
        if (tokens[i].is('{')) {
            // A closed group is skipped whole, so its colons are left to the call that writes the
            // group. One that doesn't close in the range raises the level instead. Colons count
            // only at level 0, so not below it either.
            if (!level && tokens[i].close < end)
                i = tokens[i].close;
            else
                ++level;
        } else if (tokens[i].is('}')) {
            --level;
        } else if (!level && tokens[i].is(':')) {
            colons.push_back(i);
        }
    }
    for (size_t n = 0; n < colons.size(); ++n) {
        const size_t value = colons[n] + 1;
        // The value ends before the next key. In "size : 3 4 sub : 5" the colons are tokens 1 and
        // 5, so size gets tokens 2 and 3. In "a : : 1" next is 1 but value is 2, and std::max
        // below makes that range empty.
        const size_t next = n + 1 < colons.size() ? colons[n + 1] - 1 : end;
        json += '\t';
        write_text(json, tokens[colons[n] - 1].text);
        json += " : ";
        write_value(json, tokens, value, std::max(value, next), depth);
    }
    if (!colons.empty())
        json.resize(json.size() - 2); // the last separator
    json += "\n}\n";
}

// A text without any colon gives an empty object, not an error.
std::string to_json(const char* text) {
    const Tokens tokens = split(text);
    std::string json;
    write_entries(json, tokens, 0, tokens.size(), 0);
    return json;
}

// Atoms of dictionaries in each other.
using Atoms = std::vector<atom>;

void add_symbol(Atoms& atoms, const char* text) {
    atoms.push_back({ATYPE_SYM, {.as_sym = gensym(text)}});
}

// These three mean something in the text, so as values they stand in quotes.
void add_value(Atoms& atoms, const atom& value) {
    const char* const text = value.type == ATYPE_SYM ? value.value.as_sym->name : "";
    if (*text && !text[1] && strchr("{}:", *text))
        add_symbol(atoms, (std::string("\"") + text + '"').c_str());
    else
        atoms.push_back(value);
}

void add_dictionary(Atoms& atoms, _dictionary* d, const dictionary_walk* outer, int depth) {
    // The walks link the dictionaries that are open, from the inside out. An inner dictionary
    // found among them, or one nested too deep, is written as empty braces, so a cycle ends.
    const dictionary_walk walk = {d, outer};
    dictionary_transaction_lock(d);
    long count = 0;
    symbol** keys = nullptr;
    dictionary_getkeys_ordered(d, &count, &keys);
    for (long i = 0; i < count; ++i) {
        long argc = 0;
        atom* argv = nullptr;
        dictionary_getatoms(d, keys[i], &argc, &argv);
        if (argc < 1)
            continue;
        atoms.push_back({ATYPE_SYM, {.as_sym = keys[i]}});
        add_symbol(atoms, ":");
        if (atomisdictionary(argv)) {
            auto* const inner = (_dictionary*)argv[0].value.as_obj;
            add_symbol(atoms, "{");
            if (!walk.is_inside(inner) && depth < json_max_nesting)
                add_dictionary(atoms, inner, &walk, depth + 1);
            add_symbol(atoms, "}");
        } else {
            std::for_each(argv, argv + argc, [&](const atom& a) { add_value(atoms, a); });
        }
    }
    if (keys)
        dictionary_freekeys(d, count, keys);
    dictionary_transaction_unlock(d);
}

} // namespace

long dictobj_jsonfromstring(long* length, char** json, const char* text) try {
    const std::string made = to_json(text);
    *length = 0;
    *json = (char*)sysmem_newptr(made.size() + 1);
    if (!*json)
        return KERR_GENERIC;
    memcpy(*json, made.c_str(), made.size() + 1);
    *length = (long)made.size();
    return KERR_NONE;
} catch (const std::bad_alloc&) {
    return KERR_GENERIC;
}

static long parse(_dictionary** d, const char* json, char* message) {
    jsonreader* const reader = jsonreader_new();
    if (!reader)
        return KERR_GENERIC;
    atom result = {};
    const long code = jsonreader_parse(reader, json, &result);
    // A text that parses to something other than an object is reported too, though code is 0 then.
    // The reader is freed only afterwards, as the error text comes from it.
    if (code || result.type != ATYPE_OBJ) {
        if (message)
            jsonreader_errorstring(reader, json, message);
        else
            cpost("dict_dictionaryfromstring(): json parsing failed to produce dictionary \n");
    }
    freeobject(reader);
    if (code)
        return code;
    if (atomisdictionary(&result)) {
        *d = (_dictionary*)result.value.as_obj;
        return KERR_NONE;
    }
    if (result.type == ATYPE_OBJ)
        object_free(result.value.as_obj);
    return KERR_GENERIC;
}

long dictobj_dictionaryfromstring(_dictionary** d, const char* text, int isjson,
                                  char* message) try {
    if (!d)
        return KERR_INVALID_PTR;
    // The old dictionary goes first, whatever becomes of the parsing, so text must not belong to
    // it. The pointer must be null or valid on entry, and is null after a failure.
    object_free(*d);
    *d = nullptr;
    return isjson ? parse(d, text, message) : parse(d, to_json(text).c_str(), message);
} catch (const std::bad_alloc&) {
    return KERR_OUT_OF_MEMORY;
}

long dictobj_dictionaryfromatoms(_dictionary** d, long argc, const atom* argv) {
    long size = 0;
    char* text = nullptr;
    if (const long code =
            atom_gettext(argc, argv, &size, &text, ATOM_GETTEXT_NO_ESCAPE | ATOM_GETTEXT_EXACT))
        return code;
    const long code = dictobj_dictionaryfromstring(d, text, 0, nullptr);
    sysmem_freeptr(text);
    return code;
}

// Takes a dictionary as JSON, as compressed JSON that begins with a digit, as one colon text, or
// as separate atoms. Once the first atom is a text the result is KERR_NONE, whether or not parsing
// worked, so callers have to look at d.
long dictobj_dictionaryfromatoms_extended(_dictionary** d, void*, long argc, const atom* argv) {
    if (argc < 1 || !d)
        return KERR_GENERIC;
    const bool string = atomisstring(argv);
    if (argv[0].type != ATYPE_SYM && !string)
        return KERR_GENERIC;
    const char* first =
        string ? string_getptr((_string*)argv[0].value.as_obj) : argv[0].value.as_sym->name;
    if (!first)
        first = "";

    const char* text = first;
    sysmem_handle unpacked = nullptr;
    // A typed text can begin with a digit too, as in "1 : foo". If it doesn't unpack to more than
    // one byte, it is read as it stands.
    if (isdigit((unsigned char)*first) && (unpacked = sysmem_newhandle(0)) &&
        !compression_decompressjson_headless(first, (long)strlen(first), unpacked) &&
        sysmem_handlesize(unpacked) > 1)
        text = *unpacked;
    // Its contents aren't used, but passing it keeps parse from posting the failure to the
    // console.
    char message[256];
    const bool braced = argc > 1 && !strcmp(text, "{"); // a : 1 in braces, atom by atom
    if (*text == '{' && !braced) {
        dictobj_dictionaryfromstring(d, text, 1, message);
    } else if (argc == 1) {
        dictobj_dictionaryfromstring(d, text, 0, message);
    } else {
        // A copy, so the caller's atoms stay as they are when a string object in front is replaced
        // by a symbol with its text.
        std::vector<atom> atoms(argv, argv + argc);
        atom_setsym(atoms.data(), gensym(first));
        dictobj_dictionaryfromatoms(d, argc, atoms.data());
    }
    if (unpacked)
        sysmem_freehandle(unpacked);
    return KERR_NONE;
}

long dictobj_dictionarytoatoms(_dictionary* d, long* argc, atom** argv) try {
    if (!d || !argc || !argv)
        return KERR_GENERIC;
    Atoms atoms;
    add_dictionary(atoms, d, nullptr, 0);
    const uint64_t size = atoms.size() * sizeof(atom);
    const bool given = *argc && *argv;
    // A block passed in is reused if its own size is enough, whatever argc says. It must therefore
    // come from sysmem_newptr and not from the stack.
    if (!given || sysmem_ptrsize(*argv) < size) {
        atom* const made = (atom*)sysmem_newptr(size);
        if (given && (made || !size))
            sysmem_freeptr(*argv);
        *argv = made;
    }
    *argc = *argv ? (long)atoms.size() : 0;
    if (*argc)
        memcpy(*argv, atoms.data(), size);
    // An empty dictionary has no atoms and so returns KERR_GENERIC, just as when memory runs out.
    return *argc ? KERR_NONE : KERR_GENERIC;
} catch (const std::bad_alloc&) {
    return KERR_GENERIC;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
