/*
 * Turns colours into text and back without regard to the locale, as to_chars and from_chars always
 * use a point. Reading tries three or four decimal numbers first, then starts again and takes the
 * whole text as one hexadecimal number.
 */
#include "ui/colour/colortext.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <string_view>

constexpr char blanks[] = " \t\r\n";

// With a point, also where people write a comma.
std::string text_of_color(const _jrgba& color) {
    std::string text;
    for (const double part : {color.red, color.green, color.blue, color.alpha}) {
        // A double has at most 309 digits before the point; with sign, point and three decimals
        // that makes 314.
        char number[400]; // the longest one
        const auto end =
            std::to_chars(number, number + sizeof number, part, std::chars_format::fixed, 3);
        text += (text.empty() ? "" : " ") + std::string(number, end.ptr);
    }
    return text;
}

bool color_from_text(const char* text, _jrgba* color) {
    std::string_view rest(text);
    const auto skip_blanks = [&rest] {
        // With only blanks left the search gives npos, which min turns into the whole rest.
        rest.remove_prefix(std::min(rest.find_first_not_of(blanks), rest.size()));
    };
    double parts[4] = {0, 0, 0, 1};
    int count = 0;
    for (skip_blanks(); count < 4; ++count, skip_blanks()) {
        double part = 0;
        const auto read = std::from_chars(rest.data(), rest.data() + rest.size(), part);
        // from_chars also accepts "inf" and "nan", which aren't colours.
        if (read.ec != std::errc() || !std::isfinite(part))
            break;
        parts[count] = std::clamp(part, 0., 1.);
        rest.remove_prefix((size_t)(read.ptr - rest.data()));
    }
    if (count >= 3) {
        *color = {parts[0], parts[1], parts[2], parts[3]};
        return true;
    }

    rest = text;
    skip_blanks();
    rest = rest.substr(0, rest.find_last_not_of(blanks) + 1);
    if (rest.starts_with("0x") || rest.starts_with("0X"))
        rest.remove_prefix(2);
    unsigned long hex = 0;
    const auto read = std::from_chars(rest.data(), rest.data() + rest.size(), hex, 16);
    if (rest.empty() || read.ec != std::errc() || read.ptr != rest.data() + rest.size())
        return false;
    // "FF8000" gives 255, 128 and 0, so about 1, 0.502 and 0.
    const auto part = [hex](int shift) { return (double)(hex >> shift & 255) / 255; };
    *color = {part(16), part(8), part(0), 1};
    return true;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
