// Where a UTF-8 text may be cut: half a character makes a saved text invalid.
#pragma once

// The longest beginning of `text`, at most `length` bytes, that does not end inside a character.
// Reads nothing behind it, so the text may have been cut there already.
inline long whole_characters(const char* text, long length) {
    long lead = length;
    while (lead > 0 && length - lead < 3 && (text[lead - 1] & 0xC0) == 0x80)
        --lead;
    if (lead == 0)
        return length;
    const unsigned char first = text[lead - 1];
    const long needed = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : first >= 0xC0 ? 2 : 1;
    return needed > length - lead + 1 ? lead - 1 : length;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
