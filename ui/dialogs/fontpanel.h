// The font panel, which changes the fonts of what is selected.
#pragma once

#include "zub/base.h"

struct _dictionary;

extern "C" {
void fontpanel_refresh();
void fontpanel_shutdown();

// Answers "set" (count, atoms, view: the objects whose fonts it changes) and "show".
void* fontpanel_getinstance();
// Their keys are names of fonts. Null when there are none.
_dictionary* fontpanel_getrecent(long fixedwidthonly); // until the next call
_dictionary* fontpanel_getfavorites();
void fontpanel_addfavorite(symbol* name);
}
