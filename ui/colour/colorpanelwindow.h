// The window of the colour panel. Its receiver gets "colorchanged" with a colour when the user
// picks one, but not when the program does, and "panelclosing" when the user closes it.
#pragma once

#include "zub/geometry.h"

extern "C" {
void cocoa_utils_colorpanel_init(void* receiver); // null: nobody hears any more
// Nothing happens before the first receiver.
void cocoa_utils_colorpanel_show(const _jrgba* color, long showsalpha);
void cocoa_utils_colorpanel_setcolor(const _jrgba* color);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
