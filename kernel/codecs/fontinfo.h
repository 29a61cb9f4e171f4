// The numbers by which old files name fonts, and the encodings of their texts.
#pragma once

#include "zub/base.h"
#include "zub/fontinfo.h"

extern "C" {
extern double g_zub_importfontscale; // of the sizes in old files
extern signed char g_zub_fontinfo_checkencoding;

void fontinfo_init();
void fontinfo_add(void* ignored, long number, symbol* name);
symbol* fontinfo_lowersym(symbol* name);
long fontinfo_makefile(); // these two do nothing
long fontinfo_makecode();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
