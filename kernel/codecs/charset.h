// Conversions that only the system itself uses: the converter class, Mac Roman, guessed encodings.
//
// Any thread; one converter belongs to one thread at a time.
#pragma once

#include "zub/charset.h"

extern symbol* ps_utf_8;
extern symbol* ps_utf_16;
extern symbol* ps_utf_16be;
extern symbol* ps_utf_16le;
extern symbol* ps_iso_8859_1;
extern symbol* ps_us_ascii;
extern symbol* ps_macroman;
extern symbol* ps_ms_ansi;
extern symbol* ps_shift_jis;
extern symbol* ps_binary; // a guess only: nothing converts it

struct charset_converter;

extern "C" {
void charset_init(); // once, after the object system

// Null, with a line in the console, when there is no such conversion.
charset_converter* charset_converter_new(symbol* from, symbol* to);
void charset_converter_free(charset_converter* x);
// 0 with a new block that holds exactly the converted bytes.
long charset_converter_convert(charset_converter* x, const char* bytes, long count,
                               char** converted, long* convertedcount);

// New texts, or null when a letter has no counterpart. A negative length takes the text up to its
// final zero, and converts that too.
char* charset_macromantoutf8(const char* text, long length, long* convertedlength);
char* charset_utf8tomacroman(const char* text, long length, long* convertedlength);
symbol* charset_macromantoutf8_sym(symbol* name);

// What a text file is written in: one of utf-8, utf-16be, utf-16le, binary, macroman.
symbol* charset_whichencoding(const char* text, long length, long* ascii);

char* UnicodeToUTF8(const uint16_t* units, long count, long* length);
uint16_t* UTF8ToUnicode(const char* text, long* length);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
