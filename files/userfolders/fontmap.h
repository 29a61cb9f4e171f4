// Fonts that stand in for those that old patchers name.
//
// Main thread. The first argument of the messages, the object "zub", is not used.
#pragma once

#include "zub/base.h"
#include "zub/fontinfo.h"

extern "C" {
void fontmap_init();
void fontmap_add(void* x, symbol* font, symbol* substitute);
void fontmap_addgeneric(void* x, symbol* font, symbol* substitute);
// Old files have these messages; nothing uses what they say.
void fontmap_addsave(void* x, symbol* font, symbol* substitute);
void fontmap_addsavegeneric(void* x, symbol* font, symbol* substitute);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
