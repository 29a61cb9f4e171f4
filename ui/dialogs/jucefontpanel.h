// The window with the families, typefaces and sizes. There is one, made when it is first shown, and
// closing only hides it.
//
// Main thread.
#pragma once

#include "zub/jgraphics.h"

extern "C" {
void jucefontpanel_initclass();
void* jucefontpanel_getinstance();
void jucefontpanel_show(long on);
long jucefontpanel_isvisible(); // doesn't make it
void jucefontpanel_enable(long on); // 0: a choice would change nothing
// Shows a font, with nothing where the bits of `mixed` say so: 1 name, 2 typeface, 4 size.
void jucefontpanel_setselection(const char* fontname, const _jrgba* color, long fixedwidthonly,
                                long mixed, double size);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
