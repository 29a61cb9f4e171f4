/*
 * Builds pieces of SQL conditions and cleans up typed text. A word first goes through
 * escape_forlike, and the result is passed to append_like or append_likes, which put it between
 * single quotes and add the ESCAPE part through like_escape. Passing an unescaped word there would
 * let its quotes end the SQL string. The functions share no state.
 */
#include "browser/search/sqltext.h"

#include "zub/stringutil.h"

static std::string doubled(std::string_view text, char quote) {
    std::string result;
    for (const char c : text) {
        if (c == quote)
            result += c;
        result += c;
    }
    return result;
}

// "a_b" becomes "a\_b", so the underscore stands for itself, and "it's" becomes "it''s", which
// keeps the SQL string open.
std::string escape_forlike(std::string_view text) {
    std::string result;
    for (const char c : text) {
        if (c == '_' || c == '%')
            result += '\\';
        else if (c == '\\' || c == '\'')
            result += c;
        result += c;
    }
    return result;
}

const char* like_escape(std::string_view escaped) {
    return escaped.find_first_of("_%") == escaped.npos ? " " : " ESCAPE '\\' ";
}

// The start goes in unescaped, so its own % works as a wildcard.
void append_like(std::string& sql, const char* column, const char* start, const std::string& word) {
    sql.append(column).append(" LIKE '").append(start).append(word).append("%'");
    sql += like_escape(word);
}

void append_likes(std::string& sql, const char* column, std::initializer_list<const char*> starts,
                  const std::string& word) {
    for (const char* const start : starts) {
        append_like(sql, column, start, word);
        sql += "OR ";
    }
    // This last pattern has a backslash of its own before the underscore, so it names ESCAPE
    // whatever the word is.
    sql.append(column).append(" LIKE '%\\_").append(word).append("%' ESCAPE '\\'");
}

std::string like_folder(const std::string& folder) {
    const bool escaped = folder.find_first_of("_%") != folder.npos;
    std::string pattern;
    for (const char c : folder) {
        if (escaped && (c == '_' || c == '%' || c == '\\'))
            pattern += '\\';
        pattern += c;
    }
    return "\"" + escape_doublequotes(pattern) + "%%\"" + (escaped ? " ESCAPE '\\'" : "");
}

std::string escape_singlequotes(std::string_view text) {
    return doubled(text, '\'');
}

std::string escape_doublequotes(std::string_view text) {
    return doubled(text, '"');
}

std::vector<std::string> split(std::string_view text, std::string_view separator) {
    std::vector<std::string> pieces;
    while (!text.empty()) {
        // A separator at the very front gives no piece: "a  b" split at blanks gives "a" and "b".
        // An empty separator gives the whole text as one piece.
        const size_t end = separator.empty() ? text.npos : text.find(separator);
        if (end)
            pieces.emplace_back(text.substr(0, end));
        if (end == text.npos)
            break;
        text.remove_prefix(end + separator.size());
    }
    return pieces;
}

std::string unquote(std::string text) {
    const auto is_quote = [](char c) { return c == '"' || c == '\''; };
    if (!text.empty() && is_quote(text.front()))
        text.erase(0, 1);
    // The text is tested again because a lone quote is already gone by now. The two ends needn't
    // match.
    if (!text.empty() && is_quote(text.back()))
        text.pop_back();
    return text;
}

void trim(std::string& text) {
    constexpr const char* white = " \t\n\v\f\r";
    // For text of blanks only, npos + 1 wraps to 0 and everything is erased.
    text.erase(text.find_last_not_of(white) + 1);
    text.erase(0, text.find_first_not_of(white));
}

std::string lowercase(std::string text) {
    lower_string(text.data());
    return text;
}

bool has_word(const std::string& text, const std::string& start) {
    const std::string lower = lowercase(text);
    return lower.starts_with(start) || lower.find(" " + start) != lower.npos;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
