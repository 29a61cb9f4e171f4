// Replaces a text within another, whatever the case of its letters. What stands for "$1" in
// messages is in evaluate.cpp.
#include "zub/stringutil.h"
#include "zub/sysmem.h"

#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <cstring>
#include <string>

// The bytes of `text` that match `find` from its start on, character by character; 0 for none.
static int32_t matching(const char* text, int32_t left, const std::string& find, bool ignorecase) {
    const auto length = (int32_t)find.size();
    if (!ignorecase)
        return length <= left && !memcmp(text, find.data(), length) ? length : 0;
    int32_t at = 0, wanted = 0;
    while (wanted < length) {
        if (at >= left)
            return 0;
        UChar32 a, b;
        U8_NEXT(text, at, left, a);
        U8_NEXT(find.data(), wanted, length, b);
        if (a != b && (a < 0 || b < 0 ||
                       u_foldCase(a, U_FOLD_CASE_DEFAULT) != u_foldCase(b, U_FOLD_CASE_DEFAULT)))
            return 0;
    }
    return at;
}

char* stringutils_substitute(const char* text, const char* find, const char* replacement,
                             long ignorecase) {
    const std::string wanted = find;
    const auto length = (int32_t)strlen(text);
    std::string result;
    for (int32_t at = 0; at < length;) {
        const int32_t match =
            wanted.empty() ? 0 : matching(text + at, length - at, wanted, ignorecase);
        if (match) {
            result += replacement;
            at += match;
        } else {
            const int32_t start = at;
            U8_FWD_1(text, at, length);
            result.append(text + start, at - start);
        }
    }
    auto* block = (char*)sysmem_newptrclear(result.size() + 1);
    if (block)
        memcpy(block, result.data(), result.size());
    return block;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
