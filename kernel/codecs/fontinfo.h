// The numbers by which old files name fonts, and the encodings of their texts.
#pragma once

#include "zub/base.h"

extern "C" {
extern double g_zub_importfontscale; // of the sizes in old files
extern signed char g_zub_fontinfo_checkencoding;

void fontinfo_init();
void fontinfo_add(void* ignored, long number, symbol* name);
symbol* fontinfo_lowersym(symbol* name);
symbol* fontinfo_getname(long number); // never null
long fontinfo_getnumber(symbol* name); // -1: it has none
double fontinfo_getsize(long size);
long fontinfo_getencoding(); // these three do nothing
long fontinfo_makefile();
long fontinfo_makecode();
long fontinfo_prefcheckencoding();

// Encodings are numbers of the old system. 0 with a new text for sysmem_freeptr. Errors are posted
// by `x`.
long fontinfo_convert(void* x, const char* text, long length, uint32_t encoding, char** result);
// For UTF-8 text that was taken for Mac Roman when it was read.
long fontinfo_reconvert(void* x, const char* text, long length, uint32_t encoding, char** result);
void fontinfo_reconverthandle(void* x, char** text, uint32_t encoding); // in place
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
