#include "app/settings/translationfiles.h"

#include "zub/hashtab.h"
#include "zub/symbol.h"

#include <cstring>
#include <string>

namespace {

// The next conversion from `at` on, without its flags, width and precision: "ld", "s", "*f". Moves
// behind it. Empty at the end.
std::string next_conversion(const char*& at) {
    while ((at = strchr(at, '%'))) {
        std::string kind;
        for (++at; *at && strchr("0123456789 +-#'.*$", *at); ++at)
            if (strchr("*$", *at)) // takes an argument, or picks one
                kind += *at;
        while (*at && strchr("hlLqjzt", *at))
            kind += *at++;
        if (!*at)
            return kind + "?"; // a percent sign at the end is no conversion at all
        kind += *at++;
        if (kind != "%")
            return kind;
    }
    at = "";
    return {};
}

// Reads a text behind its opening quote, and moves behind the closing one. Blanks after a percent
// sign are dropped, and one is put before it where there is none.
bool read_quoted(const char*& at, std::string& text) {
    bool escape = false, after_percent = false, after_blank = false;
    text.clear();
    for (; *at; ++at) {
        const char c = *at;
        if (c == '\\') {
            escape = true;
            after_percent = false;
        } else if (c == '"') {
            if (!escape) {
                ++at;
                return true;
            }
            text += c;
            escape = after_percent = after_blank = false;
        } else if (c == '%') {
            if (!after_blank && at[1] != '"')
                text += ' ';
            text += c;
            after_percent = true;
            after_blank = false;
        } else if (c != ' ' || !after_percent) {
            text += c;
            after_blank = c == ' ';
            after_percent = after_percent && after_blank;
            escape = false;
        }
    }
    return false;
}

bool next_quoted(const char*& at, std::string& text) {
    at = strchr(at, '"');
    return at && read_quoted(++at, text);
}

void store(_hashtab* texts, const std::string& source, const std::string& translated) {
    hashtab_store(texts, gensym(source.c_str()), gensym(translated.c_str()));
}

void translation_parsecsvline(_hashtab* texts, const std::string& line) {
    std::string field, source, translated;
    bool quoted = false, started = false, has_source = false;
    const auto end_field = [&] {
        (has_source ? translated : source) = field;
        has_source = true;
        field.clear();
        started = false;
    };
    for (size_t i = 0; i < line.size(); ++i) {
        const char c = line[i];
        const char next = i + 1 < line.size() ? line[i + 1] : 0;
        if (c == '"' && (quoted || started) && next == '"') {
            field += next;
            ++i;
            started = !started;
        } else if (c == '"') {
            quoted = !quoted;
            started = !started;
            if (i >= 3 && line[i - 1] != ',' && next && next != ',')
                field += c;
        } else if (c == ',' && !quoted) {
            end_field();
        } else if (c == '\\') {
            if ((quoted || started) && (next == '"' || next == '\\')) {
                field += next;
                ++i;
            }
        } else {
            field += c;
            started = true;
        }
    }
    if (!quoted && !field.empty())
        end_field();
    store(texts, source, translated);
}

} // namespace

bool same_conversions(const char* a, const char* b) {
    if (a == b)
        return true;
    for (;;) {
        const std::string one = next_conversion(a);
        if (one != next_conversion(b))
            return false;
        if (one.empty())
            return true;
    }
}

void translation_processfile(_hashtab* texts, const char* text) {
    std::string source, translated;
    while (next_quoted(text, source) && next_quoted(text, translated))
        store(texts, source, translated);
}

void translation_processcsvfile(_hashtab* texts, const char* text) {
    while (*text) {
        const size_t length = strcspn(text, "\n");
        translation_parsecsvline(texts, std::string(text, length));
        text += length + (text[length] == '\n');
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
