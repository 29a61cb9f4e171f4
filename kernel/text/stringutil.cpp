/*
 * Copies, formats, escapes and quotes zero-ended texts, and compares version numbers. The bounded
 * copies and the formatter cut what is too long with whole_characters, so that no UTF-8 character
 * is split. Results come back in the caller's buffer, in new memory that the caller frees, or in a
 * buffer of the thread that the next call overwrites. Functions without a size rely on the caller
 * for enough room.
 */
#include "zub/stringutil.h"

#include "kernel/messaging/systemlog.h"
#include "kernel/numbers.h"
#include "kernel/text/wholechars.h"
#include "zub/semver.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

constexpr size_t symbol_capacity = 32768; // longest text of a symbol, with its final zero

// Copies as much of the text as fits and ends it.
static void copy_cut(char* destination, const char* source, size_t size) {
    // A length equal to size means that no final zero was found within it, so the text must be cut
    // to leave a byte for one. Size must be at least 1.
    size_t length = strnlen(source, size);
    if (length == size)
        length = whole_characters(source, size - 1);
    memmove(destination, source, length);
    destination[length] = 0;
}

char* strncpy_zero(char* destination, const char* source, size_t size) {
    if (!destination || !source || !size)
        return nullptr;
    copy_cut(destination, source, size);
    return destination;
}

// Size is that of the whole buffer, not of the room left: with 8 bytes holding "hello", two more
// bytes and the zero fit. A full buffer is left alone and answers null.
char* strncat_zero(char* destination, const char* source, long size) {
    if (!destination || !source || size <= 0)
        return nullptr;
    const size_t length = strnlen(destination, size);
    if ((long)length >= size - 1)
        return nullptr;
    copy_cut(destination + length, source, size - length);
    return destination;
}

// Returns the length the whole text would have had, so a result of size or more tells the caller
// that it was cut.
int vsnprintf_zero(char* buffer, size_t size, const char* format, va_list arguments) {
    if (!buffer || !size)
        return 0;
    // Has to live until the formatting is done.
    NumberLocale hold;
    const int length = vsnprintf(buffer, size, format, arguments);
    if (length < 0)
        buffer[size - 1] = 0;
    else if ((size_t)length >= size)
        buffer[whole_characters(buffer, size - 1)] = 0;
    return length;
}

int snprintf_zero(char* buffer, size_t size, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = vsnprintf_zero(buffer, size, format, arguments);
    va_end(arguments);
    return length;
}

// The caller owns the copy and gives it back with freestring.
char* newstr(const char* text) {
    const size_t size = text ? strlen(text) + 1 : 0;
    char* copy = static_cast<char*>(sysmem_newptr(size));
    if (copy)
        memcpy(copy, text, size);
    return copy;
}

void freestring(char* copy) {
    sysmem_freeptr(copy);
}

// The first byte of the source is its length, so the destination needs that many bytes and one for
// the zero.
void ptoccpy(char* destination, const unsigned char* source) {
    memcpy(destination, source + 1, source[0]);
    destination[source[0]] = 0;
}

// The length has to fit into one byte, hence the cut at 255.
void ctopcpy(unsigned char* destination, const char* source) {
    destination[0] = strnlen(source, 255);
    memcpy(destination + 1, source, destination[0]);
}

// Takes the source first, unlike the other copies here.
void pstrcpy(const unsigned char* source, unsigned char* destination) {
    memmove(destination, source, source[0] + 1);
}

// Changes only ASCII letters, so the bytes of longer UTF-8 characters survive. Others come back as
// signed char: 228 becomes -28.
int char_tolower(int character) {
    return character >= 'A' && character <= 'Z' ? character + ('a' - 'A') : (signed char)character;
}

int char_toupper(int character) {
    return character >= 'a' && character <= 'z' ? character - ('a' - 'A') : (signed char)character;
}

void lower_string(char* text) {
    for (; *text; ++text)
        *text = char_tolower(*text);
}

void upper_string(char* text) {
    for (; *text; ++text)
        *text = char_toupper(*text);
}

// Removes as many characters from the end as there are opening brackets, without comparing them:
// "[[a]]" becomes "a".
void debracket(char* text) {
    const size_t length = strlen(text);
    size_t brackets = 0;
    while (text[brackets] == '[' && 2 * brackets < length)
        ++brackets;
    if (!brackets)
        return;
    // In "[[[" two brackets are counted, more than the length allows for, so the subtraction would
    // wrap around without this check.
    const size_t kept = length > 2 * brackets ? length - 2 * brackets : 0;
    memmove(text, text + brackets, kept);
    text[kept] = 0;
}

void debug_printf(const char* format, ...) {
    char line[200];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf_zero(line, sizeof(line), format, arguments);
    va_end(arguments);
    g_system_log(line);
}

// Bit 1 of the flags spares the comma and bit 2 the semicolon; quotes and backslashes are in every
// set.
static const char* slashed_characters(long flags) {
    static const char* const sets[] = {";,\"\\", ";\"\\", ",\"\\", "\"\\"};
    return sets[flags & 3];
}

long slash(char* destination, const char* source) {
    return slash_flags(destination, source, 0);
}

// Returns 0 and an empty destination when nothing needs a backslash, so the caller must go on with
// the source. Otherwise a;b becomes a\;b, and a leading $1 becomes \$1. The destination must hold
// symbol_capacity bytes.
long slash_flags(char* destination, const char* source, long flags) {
    const char* special = slashed_characters(flags);
    const bool placeholder = source[0] == '$' && source[1] >= '1' && source[1] <= '9';
    size_t plain = strcspn(source, special);
    if (!placeholder && !source[plain]) {
        destination[0] = 0;
        return 0;
    }
    char* out = destination;
    char* const end = destination + symbol_capacity - 1;
    if (placeholder)
        *out++ = '\\';
    for (;;) {
        const size_t room = end - out;
        if (plain > room)
            plain = whole_characters(source, room);
        memcpy(out, source, plain);
        out += plain;
        source += plain;
        // The test for the end comes first because strchr would find the final zero too. A plain
        // character here means that the piece was cut, and an escape needs room for both its
        // bytes.
        if (!*source || !strchr(special, *source) || end - out < 2)
            break;
        *out++ = '\\';
        *out++ = *source++;
        plain = strcspn(source, special);
    }
    *out = 0;
    return 1;
}

// Puts another symbol in the caller's pointer instead of changing the shared one. An escaped
// backslash yields one, and a single backslash at the end is dropped.
void unslash(symbol** name) {
    const char* in = (*name)->name;
    if (!strchr(in, '\\'))
        return;
    char text[symbol_capacity];
    size_t length = 0;
    for (; *in && length < sizeof(text) - 1; ++in) {
        if (*in == '\\' && !*++in)
            break;
        text[length++] = *in;
    }
    text[length] = 0;
    *name = gensym(text);
}

// Accepts "-.5" and "5.", but not "-" or "1e5".
static bool reads_as_number(const char* text) {
    if (*text == '-')
        ++text;
    bool digits = false, point = false;
    for (; *text; ++text) {
        if (*text >= '0' && *text <= '9')
            digits = true;
        else if (*text == '.' && !point)
            point = true;
        else
            return false;
    }
    return digits;
}

// Inside quotes only backslashes and quotes stay escaped, so a\, b becomes "a, b". Quoting 12
// keeps it a text. The result is at most two bytes longer, for which the buffer needs room.
void requote(char* text) {
    if (!strchr(text, ' ') && !reads_as_number(text))
        return;
    char quoted[symbol_capacity];
    size_t length = 0;
    quoted[length++] = '"';
    const char* in = text;
    while (*in && length < sizeof(quoted) - 3) { // an escape, the last quote, the zero
        if (*in == '\\') {
            if (in[1] == '\\' || in[1] == '"')
                quoted[length++] = '\\';
            if (!*++in)
                break;
        }
        quoted[length++] = *in++;
    }
    // Only a text that was too long can end inside a character here.
    if (*in)
        length = whole_characters(quoted, length);
    quoted[length++] = '"';
    quoted[length] = 0;
    memcpy(text, quoted, length + 1);
}

static bool is_space(char character) {
    return character == ' ' || (character >= '\t' && character <= '\r');
}

static bool has_space(const char* text, size_t length) {
    for (size_t i = 0; i < length && text[i]; ++i)
        if (is_space(text[i]))
            return true;
    return false;
}

// May return the argument itself: when it is quoted already, or has no space in its first 2045
// bytes. Such a text isn't cut, however long.
const char* quotestring(const char* text) {
    static thread_local char quoted[2048];
    constexpr size_t longest = sizeof(quoted) - 3;
    const size_t length = strlen(text);
    if (text == quoted || (length > 1 && text[0] == '"' && text[length - 1] == '"') ||
        !has_space(text, longest))
        return text;
    const size_t kept = length > longest ? whole_characters(text, longest) : length;
    quoted[0] = '"';
    memmove(quoted + 1, text, kept);
    quoted[kept + 1] = '"';
    quoted[kept + 2] = 0;
    return quoted;
}

// With escaped set, a text without spaces gets plain quotes, and one with spaces gets an escaped
// pair inside them. The destination needs up to seven bytes more than the text's length.
void quotestring_copy(const char* source, char* destination, long escaped) {
    const size_t length = strlen(source);
    const bool space = has_space(source, length);
    const char* quotes = !space ? (escaped ? "\"" : "") : escaped ? "\"\\\"" : "\"";
    const char* closing = space && escaped ? "\\\"\"" : quotes;
    const size_t width = strlen(quotes);
    // Goes first, so that source and destination may be the same buffer: the quotes would
    // overwrite the text.
    memmove(destination + width, source, length);
    memcpy(destination, quotes, width);
    memcpy(destination + width + length, closing, width + 1);
}

// Takes the highest byte first: 0x54455854 gives "TEXT". The fifth byte is never written and stays
// the final zero.
const char* OSTypeString(uint32_t code) {
    static thread_local char text[5];
    for (int i = 0; i < 4; ++i)
        text[i] = code >> (24 - 8 * i);
    return text;
}

// Puts the wildcards of LIKE in brackets so that they stand for themselves: a_b becomes a[_]b,
// which takes 6 bytes with its zero.
char* sqlstring_escape(const char* text) {
    size_t size = 1;
    for (const char* in = text; *in; ++in)
        size += *in == '_' || *in == '%' ? 3 : 1;
    char* escaped = static_cast<char*>(sysmem_newptr(size));
    if (!escaped)
        return nullptr;
    char* out = escaped;
    for (; *text; ++text) {
        const bool wildcard = *text == '_' || *text == '%';
        if (wildcard)
            *out++ = '[';
        *out++ = *text;
        if (wildcard)
            *out++ = ']';
    }
    *out = 0;
    return escaped;
}

// Prereleases must agree up to the last point of the first one: alpha.2 and alpha.5 are compared,
// while alpha.2 and beta.1 give -1 in either order.
static long compare_versions(const semver& a, const semver& b) {
    if (a.prerelease && b.prerelease) {
        const char* point = strrchr(a.prerelease, '.');
        const size_t line = point ? point - a.prerelease : strlen(a.prerelease);
        if (strncmp(a.prerelease, b.prerelease, line) != 0)
            return -1;
    }
    return -semver_compare(a, b);
}

// Returns 0 for equal versions and also when one can't be read; versioncanparse tells these apart.
// Both start empty because the second isn't parsed when the first fails, yet both are freed.
long versioncmp(const char* a, const char* b) {
    semver first = {}, second = {};
    const bool valid = !semver_parse(a, &first) && !semver_parse(b, &second);
    const long result = valid ? compare_versions(first, second) : 0;
    semver_free(&first);
    semver_free(&second);
    return result;
}

long versioncanparse(const char* text) {
    semver version = {};
    const bool valid = !semver_parse(text, &version);
    semver_free(&version);
    return valid;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
