// Versions such as 8.1.0-beta.2, and which of two is newer.
#include "zub/semver.h"

#include <cstdlib>
#include <cstring>
#include <string_view>

static long has_valid_chars(const char* text, const char* set) {
    return !text[strspn(text, set)];
}

// An empty text passes. The limit of 255 bytes is what lets `semver_parse` copy the text into its
// array of 256.
long semver_is_valid(const char* text) {
    return text && strnlen(text, 256) < 256 &&
           has_valid_chars(text,
                           "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ.-+");
}

// Cuts the text at the first separator and returns a copy of the rest, or null without a separator.
static char* parse_slice(char* text, char separator) {
    char* place = strchr(text, separator);
    if (!place)
        return nullptr;
    *place = 0;
    return strdup(place + 1);
}

static long semver_parse_version(const char* core, semver* version) {
    // The null at the end lets a fourth number through: it is checked like the others, then
    // dropped.
    int32_t* const numbers[] = {&version->major, &version->minor, &version->patch, nullptr};
    for (int32_t* number : numbers) {
        const size_t length = strcspn(core, ".");
        char* end;
        const long value = strtol(core, &end, 10);
        // The number must reach up to the point or the end, so "8x" fails, while an empty part
        // counts as 0.
        if (length > 50 || end != core + length)
            return -1;
        if (number)
            *number = (int32_t)value;
        if (!core[length])
            break;
        core += length + 1;
    }
    return 0;
}

// A text refused at once leaves `version` untouched. If only the numbers fail, the two copies are
// already stored, and `semver_free` releases them.
long semver_parse(const char* text, semver* version) {
    if (!semver_is_valid(text))
        return -1;
    char core[256];
    strcpy(core, text);
    // The metadata goes first, since it may hold hyphens itself: "8.1.0-beta.2+a-b" gives "a-b",
    // then "beta.2", and leaves "8.1.0".
    version->metadata = parse_slice(core, '+');
    version->prerelease = parse_slice(core, '-');
    return semver_parse_version(core, version);
}

// The pointers are cleared, so a second call does nothing.
void semver_free(semver* version) {
    free(version->metadata);
    free(version->prerelease);
    version->metadata = version->prerelease = nullptr;
}

// Gives -1, 0 or 1 without a subtraction of the two values, which could overflow.
static long order(long a, long b) {
    return (a > b) - (a < b);
}

// `end` lies behind the identifier, at its point or at the end of the text.
static bool is_numeric(const char* identifier, const char* end, long* value) {
    char* stop;
    *value = strtol(identifier, &stop, 10);
    return stop == end;
}

static long compare_identifiers(const char* a, const char* a_end, const char* b,
                                const char* b_end) {
    long a_number, b_number;
    const bool a_numeric = is_numeric(a, a_end, &a_number);
    const bool b_numeric = is_numeric(b, b_end, &b_number);
    if (a_numeric && b_numeric)
        return order(a_number, b_number);
    // A number ranks below a word, so "2" is older than "beta".
    if (a_numeric || b_numeric)
        return a_numeric ? -1 : 1;
    return order(std::string_view(a, a_end - a).compare(std::string_view(b, b_end - b)), 0);
}

static long semver_compare_prerelease(const char* a, const char* b) {
    // A version without a prerelease is the newer one: null against "beta" gives 1, and two nulls
    // give 0.
    if (!a || !b)
        return order(!a, !b);
    for (;;) {
        const char* a_end = a + strcspn(a, ".");
        const char* b_end = b + strcspn(b, ".");
        if (const long difference = compare_identifiers(a, a_end, b, b_end))
            return difference;
        // When all before was equal, the one with identifiers left is newer: "beta" against
        // "beta.2" gives -1.
        if (!*a_end || !*b_end)
            return order(*a_end != 0, *b_end != 0);
        a = a_end + 1;
        b = b_end + 1;
    }
}

// Compares from the weightiest number down. The metadata has no say, so versions that differ only
// there are equal.
long semver_compare(semver a, semver b) {
    if (a.major != b.major)
        return order(a.major, b.major);
    if (a.minor != b.minor)
        return order(a.minor, b.minor);
    if (a.patch != b.patch)
        return order(a.patch, b.patch);
    return semver_compare_prerelease(a.prerelease, b.prerelease);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
