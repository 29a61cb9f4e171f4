// The colour palettes that the colour popup offers, one at a time: those of the user, those in
// "palettes" folders, and the program's own.
//
// A palette is a dictionary. "colors" holds four numbers for each colour, "count" says how many
// there are. Palettes that can be edited have "usercolors" instead: a dictionary for each swatch,
// which is empty or holds "colorinfo". "label" (or "filename") is the palette's name, "readonly" 1
// protects it.
//
// Main thread.
#pragma once

#include "zub/geometry.h"

struct _dictionary;

extern "C" {
void colorpopup_initpalettes(); // when the first popup opens; later calls do nothing
void colorpopup_registerpalettefiles();

long colorpopup_palettecount();
_dictionary* colorpopup_palette(long index); // null past the end
symbol* colorpopup_palettename(long index);
// The caller frees the array; there is none when the count is 0.
void colorpopup_getpalettenames(long* count, symbol*** names);

// All popups show the same palette.
long colorpopup_currentpaletteindex();
_dictionary* colorpopup_currentpalette();
void colorpopup_setcurrentpalette(long index);
long colorpopup_currentpaletteisreadonly();

void colorpopup_readpalettesfromfolder(short path);
void colorpopup_readpalette(const char* filename, short path); // from the boxes of a patcher
_dictionary* colorpopup_readuserpalette(const char* filename, short path); // null without one

void colorpopup_store(_dictionary* palette, long index, const _jrgba* color);
void colorpopup_setstylecolors(void* style, _dictionary* palette);
// What the swatch of an editable palette shows from now on; no atoms: nothing. True when the
// palette has that swatch.
bool colorpopup_storecolorinfo(_dictionary* palette, long index, long count, atom* colorinfo);
void colorpopup_saveuserpalettes();

// Ask for a file.
void colorpopup_importpalette();
void colorpopup_exportpalette();
}

// Colour information, as the colour controls exchange it: the base colour and the colour shown, the
// transform that leads from one to the other, the number of the variation and its amount.
enum { COLORINFO_SIZE = 11 };
void put_colorinfo(const _jrgba& color, symbol* transform, atom* atoms);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
