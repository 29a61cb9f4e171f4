// Texts of other encodings, and the composed form in which names are stored and compared. Inside
// the system all text is UTF-8.
//
// Any thread. New texts are blocks for sysmem_freeptr.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// The encodings: "utf-8", "utf-16" (big-endian), "utf-16be", "utf-16le", "iso-8859-1", "us-ascii",
// "macroman", "ms-ansi", "shift_jis".

// 0 with a new text that ends with a zero byte, which its length counts; -1 or KERR_OUT_OF_MEMORY,
// with a line in the console, and no text.
long charset_convert(symbol* from, const char* text, long length, symbol* to, char** converted,
                     long* convertedlength);

// A negative length means up to the final zero. `ascii` (or null) tells whether all is 7-bit.
long charset_isvalidutf8(const char* text, long length, long* ascii);

// Characters, not bytes. Positions never pass the final zero.
long charset_utf8_count(const char* text, long* bytes);
// Backwards with a negative number; then the bytes on the way are negative, too.
char* charset_utf8_offset(const char* position, long characters, long* byteoffset);

// UTF-16 in the machine's byte order. Results end with a zero, lengths are without it. Bytes that
// aren't UTF-8 become "*", with a line in the console.
uint16_t* charset_utf8tounicode(const char* text, long* length);
char* charset_unicodetoutf8(const uint16_t* units, long count, long* length);

// `encoded` holds three times the text's length and one byte. -1 when an argument is null.
long charset_urlencode(const char* text, char* encoded);

// 1 with a new text in composed form when there is anything but ASCII among the first `length`
// bytes of the (zero-terminated) text; else 0, and nothing is written.
long zubstring_conform(const char* text, long length, char** conformed, long* size);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
