// A window in which the user mixes a colour for somebody else. There is one.
//
// Main thread. The receiver hears "colorchanged" with the new colour, a pointer to a _jrgba, and
// "panelclosing". What it sets itself it doesn't hear.
#pragma once

#include "zub/jgraphics.h"

extern "C" {
void cocoa_utils_colorpanel_init(void* receiver); // from now on; null for nobody
void cocoa_utils_colorpanel_show(const _jrgba* color, long showsalpha);
void cocoa_utils_colorpanel_setcolor(const _jrgba* color);
}
