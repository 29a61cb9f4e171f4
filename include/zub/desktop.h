// The mouse, the keys that are held, and the displays. Positions are those of the screen.
#pragma once

#include "zub/jgraphics.h"

#ifdef __cplusplus
extern "C" {
#endif

long jkeyboard_getcurrentmodifiers(void); // bits of keys.h

void jmouse_getposition_global(int* x, int* y);
void jmouse_setposition_global(int x, int y);
void jmouse_setposition_view(void* view, double x, double y);           // on its canvas
void jmouse_setposition_box(void* view, void* box, double x, double y); // from its corner

// 0 none, 1 arrow, 2 waiting, 3 text, 4 crosshair, 5 copying, 6 pointing hand, 7 grabbing hand, 8
// left and right, 9 up and down, 10 both. In a box it holds until the mouse leaves it.
void jmouse_setcursor(long kind);
void jmouse_setcursor_surface(t_jsurface* s, long hotx, long hoty);

// Display 0 is the main one. The work area is what panels leave of it. All zero when there is no
// such display.
long jmonitor_getnumdisplays(void);
void jmonitor_getdisplayrect(long workarea, long index, _rect* rect);
void jmonitor_getdisplayrect_forpoint(long workarea, _rect* rect, double x, double y);
void jmonitor_getdisplayrect_foralldisplays(_rect* rect); // the smallest around all of them
// Pixels to a unit.
double jmonitor_getdisplayscalefactor(long index);
double jmonitor_getdisplayscalefactor_forpoint(_pt point);
void jmonitor_scale_pt(_pt* point); // units to pixels
void jmonitor_unscale_pt(_pt* point);

long jmenu_jucecommandid(const char* name); // of "cut", "copy", "paste" ...; else 0

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
