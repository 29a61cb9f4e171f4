/*
 * Converts between Mac Roman bytes and UTF-8 with one table of the upper half and a copy of it
 * sorted at compile time. Bytes below 0x80 pass unchanged both ways; the others are found by index
 * on the way to UTF-8 and by binary search on the way back. Neither function writes a final zero
 * or checks the room in the output, so the caller sizes the buffer and relies on the returned
 * count.
 */
#include "kernel/codecs/macroman.h"

#include <algorithm>
#include <array>
#include <utility>

// The letters 0x80 to 0xFF.
constexpr std::array<char16_t, 128> upper_half = {
    0x00C4, 0x00C5, 0x00C7, 0x00C9, 0x00D1, 0x00D6, 0x00DC, 0x00E1, 0x00E0, 0x00E2, 0x00E4, 0x00E3,
    0x00E5, 0x00E7, 0x00E9, 0x00E8, 0x00EA, 0x00EB, 0x00ED, 0x00EC, 0x00EE, 0x00EF, 0x00F1, 0x00F3,
    0x00F2, 0x00F4, 0x00F6, 0x00F5, 0x00FA, 0x00F9, 0x00FB, 0x00FC, 0x2020, 0x00B0, 0x00A2, 0x00A3,
    0x00A7, 0x2022, 0x00B6, 0x00DF, 0x00AE, 0x00A9, 0x2122, 0x00B4, 0x00A8, 0x2260, 0x00C6, 0x00D8,
    0x221E, 0x00B1, 0x2264, 0x2265, 0x00A5, 0x00B5, 0x2202, 0x2211, 0x220F, 0x03C0, 0x222B, 0x00AA,
    0x00BA, 0x03A9, 0x00E6, 0x00F8, 0x00BF, 0x00A1, 0x00AC, 0x221A, 0x0192, 0x2248, 0x2206, 0x00AB,
    0x00BB, 0x2026, 0x00A0, 0x00C0, 0x00C3, 0x00D5, 0x0152, 0x0153, 0x2013, 0x2014, 0x201C, 0x201D,
    0x2018, 0x2019, 0x00F7, 0x25CA, 0x00FF, 0x0178, 0x2044, 0x20AC, 0x2039, 0x203A, 0xFB01, 0xFB02,
    0x2021, 0x00B7, 0x201A, 0x201E, 0x2030, 0x00C2, 0x00CA, 0x00C1, 0x00CB, 0x00C8, 0x00CD, 0x00CE,
    0x00CF, 0x00CC, 0x00D3, 0x00D4, 0xF8FF, 0x00D2, 0x00DA, 0x00DB, 0x00D9, 0x0131, 0x02C6, 0x02DC,
    0x00AF, 0x02D8, 0x02D9, 0x02DA, 0x00B8, 0x02DD, 0x02DB, 0x02C7,
};

using letter = std::pair<char16_t, unsigned char>;

// Pairs compare by code first, which gives the order that the binary search in `utf8_to_macroman`
// needs.
constexpr auto by_code = [] {
    std::array<letter, 128> letters;
    for (int i = 0; i < 128; ++i)
        letters[i] = {upper_half[i], (unsigned char)(0x80 + i)};
    std::sort(letters.begin(), letters.end());
    return letters;
}();

size_t macroman_to_utf8(const char* text, size_t length, char* utf8) {
    char* out = utf8;
    for (size_t i = 0; i < length; ++i) {
        // Where char is signed, a letter such as 0x80 would be negative and pass for ASCII without
        // this conversion.
        const unsigned char byte = text[i];
        if (byte < 0x80) {
            *out++ = byte;
            continue;
        }
        const char16_t code = upper_half[byte - 0x80];
        // Two bytes reach up to 0x7FF: 0x00C4 becomes C3 84, while 0x2020 needs three, E2 80 A0.
        if (code < 0x800) {
            *out++ = 0xC0 | code >> 6;
        } else {
            *out++ = 0xE0 | code >> 12;
            *out++ = 0x80 | (code >> 6 & 0x3F);
        }
        *out++ = 0x80 | (code & 0x3F);
    }
    return out - utf8;
}

long utf8_to_macroman(const char* text, size_t length, char* macroman) {
    const auto* in = reinterpret_cast<const unsigned char*>(text);
    const unsigned char* const end = in + length;
    const auto continues = [](unsigned char byte) { return (byte & 0xC0) == 0x80; };
    char* out = macroman;
    while (in < end) {
        if (*in < 0x80) {
            *out++ = *in++;
            continue;
        }
        char16_t code;
        // The length is tested before in[1] is read, so a sequence cut off at the end fails. C0
        // and C1 could only start an overlong form.
        if (*in >= 0xC2 && *in < 0xE0 && end - in >= 2 && continues(in[1])) {
            code = (in[0] & 0x1F) << 6 | (in[1] & 0x3F);
            in += 2;
        } else if ((*in & 0xF0) == 0xE0 && end - in >= 3 && continues(in[1]) && continues(in[2])) {
            code = (in[0] & 0x0F) << 12 | (in[1] & 0x3F) << 6 | (in[2] & 0x3F);
            in += 3;
        } else {
            return -1;
        }
        // 0 is below each stored byte, so the search stops at the entry with this code if there is
        // one.
        const auto found = std::lower_bound(by_code.begin(), by_code.end(), letter{code, 0});
        if (found == by_code.end() || found->first != code)
            return -1;
        *out++ = found->second;
    }
    return out - macroman;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
