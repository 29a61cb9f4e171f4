// Fonts as old files name them, by number, and the encodings of their texts.
#pragma once

#include "zub/base.h"

struct _jpatcher;

#ifdef __cplusplus
extern "C" {
#endif

symbol* fontinfo_getname(long number); // never null
long fontinfo_getnumber(symbol* name); // -1: it has none
double fontinfo_getsize(long size);
long fontinfo_getencoding(void); // these two do nothing
long fontinfo_prefcheckencoding(void);

// Encodings are numbers of the old system. 0 with a new text for sysmem_freeptr. Errors are posted
// by `x`.
long fontinfo_convert(void* x, const char* text, long length, uint32_t encoding, char** result);
// For UTF-8 text that was taken for Mac Roman when it was read.
long fontinfo_reconvert(void* x, const char* text, long length, uint32_t encoding,
                        char** result);                                 // framework only
void fontinfo_reconverthandle(void* x, char** text, uint32_t encoding); // in place

// --- Main thread

symbol* fontmap_getmapping(symbol* font, long* mapped); // the font itself when nothing replaces it
// What the font number of an old text file means.
long jpatcher_getboxfont(struct _jpatcher* x, long number, double* size, symbol** name);
// For classes of windows that have a font.
void fontpanel_clientwindow_initclass(zubclass* c); // framework only

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
