// Where a UTF-8 text may be cut.
#pragma once

// The longest beginning of `text`, at most `length` bytes, that does not end inside a character.
// The text must go on after `length`. Bytes that are no UTF-8 are cut anywhere.
inline long whole_characters(const char* text, long length) {
    long start = length;
    while (start > 0 && length - start < 3 && (text[start] & 0xC0) == 0x80)
        --start;
    return (text[start] & 0xC0) == 0xC0 ? start : length;
}
