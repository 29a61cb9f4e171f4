// Numbers as text, with a "." in every language.
#pragma once

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <limits>

extern "C" {
extern int8_t g_zub_floatcorrect; // 0: eatzeros (zub/stringutil.h) only removes zeros
}

// The longest texts: all digits of the largest double, a sign, a point and up to 256 decimals.
constexpr long longest_float_text = 310 + 1 + 1 + 256 + 1;
constexpr long longest_integer_text = 21;

// Write like "%ld" and "%.*f", with a final zero, and return the length.
inline long write_integer(char* at, int64_t value) {
    char* end = std::to_chars(at, at + longest_integer_text - 1, value).ptr;
    *end = 0;
    return end - at;
}

inline long write_float(char* at, double value, int decimals) {
    char* end =
        std::to_chars(at, at + longest_float_text - 1, value, std::chars_format::fixed, decimals)
            .ptr;
    *end = 0;
    return end - at;
}

// Six, or as many as show six digits of a small number.
inline int decimals_for_sixdigits(double value) {
    const double size = value < 0 ? -value : value;
    return size > 0 && size < 0.1 ? std::min(5 - (int)std::floor(std::log10(size)), 256) : 6;
}

// The fewest digits that read back as the same number, with a point. What is no number is 0.
inline long write_whole_float(char* at, double value) {
    if (value != value)
        value = 0;
    const bool infinite =
        value < -std::numeric_limits<double>::max() || value > std::numeric_limits<double>::max();
    char* end = at;
    if (infinite) { // a number that is too large
        if (value < 0)
            *end++ = '-';
        *end++ = '1';
        for (int i = 0; i <= std::numeric_limits<double>::max_exponent10; ++i)
            *end++ = '0';
    } else {
        end = std::to_chars(at, at + longest_float_text - 2, value, std::chars_format::fixed).ptr;
    }
    bool point = false;
    for (const char* c = at; c < end && !point; ++c)
        point = *c == '.';
    if (!point)
        *end++ = '.';
    *end = 0;
    return end - at;
}

// Reads [-]digits[.digits], where either digits may be missing. What is too large becomes infinite.
inline double read_float(const char* text, const char* end) {
    double value = 0;
    if (std::from_chars(text, end, value).ec == std::errc::result_out_of_range) {
        const bool negative = *text == '-';
        text += negative;
        while (text < end && *text == '0')
            ++text;
        value = text < end && *text != '.' ? std::numeric_limits<double>::infinity() : 0;
        if (negative)
            value = -value;
    }
    return value;
}

// Reads [-]digits. What is too large becomes the largest number.
inline int64_t read_integer(const char* text, const char* end) {
    int64_t value = 0;
    if (std::from_chars(text, end, value).ec == std::errc::result_out_of_range)
        value = *text == '-' ? std::numeric_limits<int64_t>::min()
                             : std::numeric_limits<int64_t>::max();
    return value;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
