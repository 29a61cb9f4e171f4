// Windows without a border that their owner draws: it gets "paint" with the window, and draws from
// the corner of the window. What it doesn't cover lets the desktop through, and so do clicks.
//
// Main thread. Destroy the window before its owner goes.
#pragma once

#include "zub/jgraphics.h"

#ifdef __cplusplus
extern "C" {
#endif

void* jdesktopui_new(void* owner, _rect screen); // hidden
void jdesktopui_destroy(void* window);
void jdesktopui_setvisible(void* window, long visible);
void jdesktopui_setalwaysontop(void* window, long on);
void jdesktopui_setrect(void* window, _rect screen);
void jdesktopui_getrect(void* window, _rect* screen);
void jdesktopui_setposition(void* window, _pt screen);
void jdesktopui_setfadetimes(void* window, long in, long out); // milliseconds
t_jgraphics* jdesktopui_get_jgraphics(void* window);           // null but in "paint"
void jdesktopui_redraw(void* window);
void jdesktopui_redrawrect(void* window, _rect rect); // in the window

// Boxes that are painted for that view draw there until it gets what it had before.
void patcherview_set_jgraphics(void* view, t_jgraphics* g);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
