/*
 * Compiles a PCRE pattern into a kernel object, finds its matches in a text and can build a copy
 * of the text with them replaced. The "set" messages store the pattern and the replacement;
 * "execute" hands both to find_all, which walks along the text and turns each match and its groups
 * into atoms, while append_replacement writes the new text in the same pass. Pattern, study data
 * and character tables belong together and are exchanged as one. Searches read them without a
 * lock, so they must not change during one.
 */
#include "objects/zubpcre.h"

#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/atomtext.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <pcre.h>
#include <string>

namespace {

struct zubpcre {
    object header;
    pcre* pattern; // null until one compiles
    pcre_extra* study;
    const unsigned char* tables; // of characters; the pattern refers to them
    _string* replacement;        // or null
};

// pcre_exec wants three ints for each of these, start, end and one as work space: 256 gives 768
// ints and room for the groups 1 to 255.
constexpr int most_texts = 256;                 // of a match and its groups
constexpr unsigned long deepest_search = 10000; // some 500 bytes of the stack a level

zubclass* s_class;

// Also clears up the half-made local object of zubpcre_set_regex, so each part may be null here.
void free_pattern(zubpcre* x) {
    if (x->study)
        pcre_free_study(x->study);
    if (x->pattern)
        pcre_free(x->pattern);
    if (x->tables)
        pcre_free((void*)x->tables);
    x->study = nullptr;
    x->pattern = nullptr;
    x->tables = nullptr;
}

// Builds everything in a local object and swaps it in at the end, so a pattern that fails to
// compile leaves the earlier one in use.
long zubpcre_set_regex(zubpcre* x, const char* text) {
    if (!text)
        return KERR_GENERIC;
    const char* problem = nullptr;
    int where = 0;
    zubpcre made{};
    made.tables = pcre_maketables();
    made.pattern = pcre_compile(text, PCRE_UTF8, &problem, &where, made.tables);
    if (!made.pattern) {
        object_error(x, "PCRE compile error %s", problem);
        free_pattern(&made);
        return KERR_GENERIC;
    }
    // EXTRA_NEEDED asks for a block even when the study finds nothing to speed up, because the
    // recursion limit has to be stored in one. Null is therefore a failure.
    made.study = pcre_study(made.pattern, PCRE_STUDY_EXTRA_NEEDED, &problem);
    if (!made.study) {
        object_error(x, "PCRE study error %s", problem ? problem : "");
        free_pattern(&made);
        return KERR_GENERIC;
    }
    made.study->match_limit_recursion = deepest_search;
    made.study->flags |= PCRE_EXTRA_MATCH_LIMIT_RECURSION;
    free_pattern(x);
    x->pattern = made.pattern;
    x->study = made.study;
    x->tables = made.tables;
    return KERR_NONE;
}

long zubpcre_set_substitution_string(zubpcre* x, const char* text) {
    object_free(x->replacement);
    x->replacement = text ? string_new(text) : nullptr;
    return KERR_NONE;
}

void* zubpcre_new(const char* pattern, const char* replacement) {
    auto* const x = (zubpcre*)object_alloc(s_class);
    if (x && pattern) {
        zubpcre_set_regex(x, pattern);
        zubpcre_set_substitution_string(x, replacement);
    }
    return x;
}

void zubpcre_free(zubpcre* x) {
    free_pattern(x);
    object_free(x->replacement);
}

// --- Searching

// A number or a name when the whole text reads as one.
atom atom_of(const char* begin, const char* end) {
    std::string text(begin, end);
    atom whole;
    const bool blank = !text.empty() && (unsigned char)text[0] <= ' '; // the reader would skip it
    if (!blank && text.size() < READATOM_TOKEN_SIZE) {
        char token[READATOM_TOKEN_SIZE];
        char* from = text.data();
        long position = 0;
        const long length = (long)text.size();
        // The reader has to use up the whole text: "12 Hz" leaves a rest behind 12, so it becomes
        // one symbol and not a number.
        if (readatom_flags(token, &from, &position, length, &whole,
                           ATOMTEXT_PLAIN_COMMA | ATOMTEXT_PLAIN_SEMI) &&
            position == length &&
            (whole.type == ATYPE_LONG || whole.type == ATYPE_FLOAT || whole.type == ATYPE_SYM))
            return whole;
    }
    atom_setsym(&whole, gensym(text.c_str()));
    return whole;
}

bool crlf_is_one_newline(const pcre* pattern) {
    unsigned long options = 0;
    pcre_fullinfo(pattern, nullptr, PCRE_INFO_OPTIONS, &options);
    // In this field CRLF is 3, ANY 4 and ANYCRLF 5, so a test of single bits would mix them up. 3
    // | 4 gives the mask 7.
    switch (options & (PCRE_NEWLINE_CRLF | PCRE_NEWLINE_ANY)) { // a number of three bits
    case PCRE_NEWLINE_CRLF:
    case PCRE_NEWLINE_ANY:
    case PCRE_NEWLINE_ANYCRLF:
        return true;
    case 0:
        break;
    default:
        return false;
    }
    int standard = 0;
    pcre_config(PCRE_CONFIG_NEWLINE, &standard);
    return standard == ('\r' << 8 | '\n') || standard < 0;
}

// Where the character behind the one at `at` begins.
int next_character(const char* text, int length, int at, bool crlf) {
    if (crlf && at + 1 < length && text[at] == '\r' && text[at + 1] == '\n')
        return at + 2;
    ++at;
    // Bytes of the form 10xxxxxx continue a UTF-8 character: for "é", C3 A9, the step is two
    // bytes.
    while (at < length && (text[at] & 0xC0) == 0x80)
        ++at;
    return at;
}

void append_group(std::string& text, const atom& group) {
    // Holds the longest double in "%f": a sign, 309 digits, the point and six decimals are 317
    // characters.
    char number[400];
    if (group.type == ATYPE_SYM) {
        text += group.value.as_sym->name;
    } else if (group.type == ATYPE_LONG) {
        text += std::to_string(group.value.as_long);
    } else {
        snprintf(number, sizeof number, "%f", group.value.as_float);
        text += number;
    }
}

// `places` tells where the groups stand in the subject.
void append_replacement(std::string& text, const char* from, const _atomarray* groups,
                        const char* subject, const int* places) {
    const long count = groups ? groups->ac : 0;
    // Copies up to each "%" and decides by what follows. With the groups "a" and "b", "%2-%1"
    // gives "b-a", while "%x" stays as it is.
    while (const char* const mark = strchr(from, '%')) {
        if (!mark[1])
            break;
        text.append(from, mark);
        char* behind = nullptr;
        const long number = strtol(mark + 1, &behind, 0);
        if (mark[1] == '%') {
            text += '%';
            from = mark + 2;
        } else if (number > count) {
            // Drops this "%" and copies the rest unread: with one group, "%3 and %1" gives "3 and
            // %1".
            error("only %d backreferences in result\n", (int)count);
            from = mark + 1;
            break;
        } else if (number > 0) {
            // A group that took no part has -1 for both places. Its length is then 0, so the atom
            // is used and the subject isn't indexed with -1.
            const int start = places[2 * number], length = places[2 * number + 1] - start;
            if (length >= READATOM_TOKEN_SIZE) // a symbol may hold only its beginning
                text.append(subject + start, length);
            else
                append_group(text, groups->av[number - 1]);
            from = behind;
        } else if (mark[1] == '0') {
            from = behind;
        } else {
            text.append(mark, 2);
            from = mark + 2;
        }
    }
    text += from;
}

// Finds every match. `replaced` may be null. A negative result is the error of the search.
long find_all(const zubpcre* x, const char* text, _atomarray* matches, std::string* replaced) {
    std::array<int, 3 * most_texts> places; // start and end of the match and of its groups
    const int length = (int)strlen(text);
    const bool crlf = crlf_is_one_newline(x->pattern);
    int at = 0;    // where the next search begins
    int done = 0;  // how much of the text is in `replaced`, or was matched
    int again = 0; // after an empty match: the options that find a longer one at the same place
    for (bool checked = false;; checked = true) {
        // The text was checked as a whole by the first search.
        const bool sound = checked && (text[at] & 0xC0) != 0x80;
        // When the search would begin inside a character, as "\C" can cause, the check stays on
        // and PCRE answers with an error instead of starting in the middle.
        int count =
            pcre_exec(x->pattern, x->study, text, length, at,
                      again | (sound ? PCRE_NO_UTF8_CHECK : 0), places.data(), (int)places.size());
        if (count < 0 && count != PCRE_ERROR_NOMATCH)
            return count;
        if (count == PCRE_ERROR_NOMATCH && !again)
            break;
        // A match that doesn't get past `at` would repeat for ever, so the search steps on by a
        // character. `done` stays behind, which gets that character copied later: "a*" on "ba"
        // with "X" matches nothing at 0, steps over "b", matches "a" and gives "XbX".
        if (count == PCRE_ERROR_NOMATCH || (again && places[1] <= at)) {
            at = next_character(text, length, at, crlf);
            again = 0;
            continue;
        }
        if (count == 0) {
            error("too many substrings, max: %d\n", most_texts - 1);
            count = most_texts;
        }
        // "\K" can set the start before the last match, or behind the end.
        const int end = places[1], start = std::min(std::max(places[0], done), end);
        // An empty match at the very end isn't counted, and the loop has to stop there since `at`
        // can't go further.
        if (start == end && end == length)
            break;

        atom found = atom_of(text + start, text + end);
        atomarray_appendatom(matches, &found);
        _atomarray* groups = nullptr;
        if (count > 1) {
            groups = atomarray_new(0, nullptr);
            // PCRE's count leaves out groups at the end that took no part. Those in between start
            // at -1 and become ps_, which keeps group i at index i - 1.
            for (int i = 1; i < count; ++i) {
                const int from = places[2 * i], to = places[2 * i + 1];
                atom group = from < 0 ? atom{ATYPE_SYM, {.as_sym = ps_}}
                                      : atom_of(text + from, text + std::max(from, to));
                atomarray_appendatom(groups, &group);
            }
            atom holder;
            atom_setobj(&holder, groups);
            atomarray_appendatom(matches, &holder);
        }
        if (replaced) {
            replaced->append(text + done, text + start);
            append_replacement(*replaced, string_getptr(x->replacement), groups, text,
                               places.data());
        }
        at = done = end;
        again = start == end ? PCRE_NOTEMPTY_ATSTART | PCRE_ANCHORED : 0;
    }
    if (replaced)
        *replaced += text + done;
    return matches->ac ? KERR_NONE : KERR_GENERIC;
}

// Both results are cleared first, so they are null after a failure. What comes back on success
// belongs to the caller. No match counts as a failure, so there is no replaced text then, not even
// an unchanged one.
long zubpcre_execute(zubpcre* x, const char* text, _atomarray** matches, _string** replaced) {
    if (matches)
        *matches = nullptr;
    if (replaced)
        *replaced = nullptr;
    if (!x->pattern || !text)
        return KERR_GENERIC;
    _atomarray* const all = atomarray_new(0, nullptr);
    if (!all)
        return KERR_GENERIC;
    atomarray_flags(all, ATOMARRAY_FLAG_FREECHILDREN);
    const bool replaces = replaced && x->replacement;
    std::string result;
    const long failed = find_all(x, text, all, replaces ? &result : nullptr);
    if (!failed && replaces)
        *replaced = string_new(result.c_str());
    if (failed || !matches)
        object_free(all);
    else
        *matches = all;
    return failed;
}

} // namespace

void zubpcre_init() {
    if (s_class)
        return;
    zubclass* const c = class_new("zubpcre", (method)zubpcre_new, (method)zubpcre_free,
                                  sizeof(zubpcre), nullptr, ATYPE_CANT, 0);
    class_addmethod(c, (method)zubpcre_set_regex, "set", ATYPE_CANT, 0);
    class_addmethod(c, (method)zubpcre_set_substitution_string, "set_substitution_string",
                    ATYPE_CANT, 0);
    class_addmethod(c, (method)zubpcre_execute, "execute", ATYPE_CANT, 0);
    s_class = c;
    class_register("nobox"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
