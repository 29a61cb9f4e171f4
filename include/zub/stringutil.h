// C strings: bounded copies that always end with a zero, length-prefixed strings, the escapes and
// quotes of message text, printed numbers, version texts.
//
// Any thread. Results in shared buffers (quotestring, OSTypeString) last until the thread's next
// call.
#pragma once

#include "zub/base.h"

#include <stdarg.h>

#ifdef __cplusplus
extern "C" {
#endif

// Sizes count the final zero. The copies return `destination`, or null when they wrote nothing.
char* strncpy_zero(char* destination, const char* source, size_t size);
char* strncat_zero(char* destination, const char* source, long size);
// Return the length that the whole text would have.
int snprintf_zero(char* buffer, size_t size, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
int vsnprintf_zero(char* buffer, size_t size, const char* format, va_list arguments);

char* newstr(const char* text); // a copy for freestring; null when memory runs out
void freestring(char* copy);

// Length-prefixed strings: a byte for the length, then the characters.
void ptoccpy(char* destination, const unsigned char* source);
void ctopcpy(unsigned char* destination, const char* source);
void pstrcpy(const unsigned char* source, unsigned char* destination); // the source first

// ASCII letters only.
int char_tolower(int character);
int char_toupper(int character);
void lower_string(char* text);
void upper_string(char* text);

void debracket(char* text); // removes the brackets around a text
void debug_printf(const char* format, ...) __attribute__((format(printf, 1, 2)));

// How symbols are written in message text. `slash` puts a backslash before each character that
// means something there and returns 1, or returns 0 and an empty text when there is none.
// `destination` holds 32,768 bytes.
enum { SLASH_KEEP_COMMAS = 1, SLASH_KEEP_SEMICOLONS = 2 };
long slash(char* destination, const char* source);
long slash_flags(char* destination, const char* source, long flags);
void unslash(symbol** name);
// Puts an escaped text that would read as several words or a number in quotes, in place: `text`
// holds 32,768 bytes.
void requote(char* text);

const char* quotestring(const char* text); // in quotes when it holds white space
// `destination` holds the text and seven bytes more.
void quotestring_copy(const char* source, char* destination, long escaped);

// Clean up a number printed with "%f". `integerpart` is its value without the fraction.
void truncate_zeros(char* text);
void eatzeros(char* text, int64_t integerpart);
long correctfloat(char* digits);                   // 1 when the integer part has to go one up
void incrementintegerpart(char* text, long delta); // the text may get a digit longer; no fraction

// A new text with all occurrences replaced; free it with sysmem_freeptr.
char* stringutils_substitute(const char* text, const char* find, const char* replacement,
                             long ignorecase);

const char* OSTypeString(uint32_t code);  // four characters
char* sqlstring_escape(const char* text); // brackets around _ and %; free with sysmem_freeptr

// 1 when `a` is the OLDER version, -1 when it is newer or of another pre-release line, 0 when they
// are equal or one is no version. Not an order to sort by.
long versioncmp(const char* a, const char* b);
long versioncanparse(const char* text);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
