// Connects the Fonts window to what the user works on, the font targets: the selected boxes, the
// box that is being typed into, or a window that has a font itself. It shows their font, and
// applies a chosen one to all of them. It also keeps the fonts that were used last, and favourites.
//
// Main thread.
#pragma once

#include "zub/base.h"
#include "zub/fontinfo.h"

typedef struct _dictionary _dictionary;

extern "C" {
void fontpanel_initclass();
void* fontpanel_getinstance();      // made at the first call
void fontpanel_showfor(void* view); // opens the window for the view's targets
void fontpanel_refresh();
// That of the patcher with which the user works, if "undo" or "redo" there concerns what was chosen
// here. Else null: from here nobody sees what would go.
void* fontpanel_getcontroller(symbol* command);
void fontpanel_shutdown(); // writes the lists

// Font names are the keys, the oldest first. Both stay the panel's.
_dictionary* fontpanel_getrecent(long fixedwidthonly); // a filtered one lives until the next call
_dictionary* fontpanel_getfavorites();
void fontpanel_addfavorite(symbol* name);

symbol* fontpanel_enforce_fixedwidth(symbol* name); // the usual one when that font isn't

// For classes of windows that have a font.
void fontpanel_clientwindow_setfontinfo(void* window, symbol* name, long face, double size);
void fontpanel_clientwindow_getfontinfo(void* window, symbol** name, double* size, char* face);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
