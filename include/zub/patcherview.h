// What shows a patcher: a patcher has one view for each window or box in which it is seen. Views
// are objects of the class "patcherview", made with the patcher as first argument.
#pragma once

#include "zub/jgraphics.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct _jpatcher _jpatcher;

#define VIEW_GET(type, kind, function, attribute) type function(void* view);
#define VIEW_SET(type, kind, function, attribute) long function(void* view, type value);
#define VIEW_READ(type, kind, function, attribute) long function(void* view, type* value);
#define VIEW_WRITE(type, kind, function, attribute) long function(void* view, const type* value);
#include "zub/accessors_list.h"

// Where a box draws while it gets "paint", from its corner; null at any other time.
t_jgraphics* patcherview_get_jgraphics(void* view);

// Layers: pictures that a box keeps of parts of itself, one for each view and name. The start
// answers null while the layer is still good, else where to draw it from the box's corner. Only in
// "paint".
t_jgraphics* jbox_start_layer(void* box, void* view, symbol* name);
void jbox_end_layer(void* box, void* view, symbol* name);
void jbox_paint_layer(void* box, void* view, symbol* name);
void jbox_invalidate_layer(void* box, void* view, symbol* name); // to be drawn again
void jbox_remove_layer(void* box, void* view, symbol* name);

// 0 when it brought the view's tab to the front. Otherwise the view is sent "vis".
long patcherview_showtab(void* view);
void patcherview_hideslideouts(void* view);
void patcherview_unlockunpinnedtoolbar(void* view, long on); // a toolbar that slid out may go again
void patcherview_setsearchbartext(void* view, const char* text);

// The find bar.
void patcherview_setfindtext(void* view, const char* text);
void patcherview_setfindresult1text(void* view, const char* text);
void patcherview_setfindresult2text(void* view, const char* text);
void patcherview_setfindenablement(void* view, long on);
void patcherview_setfindflags(void* view, long flags);

// Pictures of what is shown, without ports and selection. 72 dots an inch make one pixel of each
// canvas unit; 0 takes the user's preference. Without an area the picture holds everything.
//
// A PNG file; the user is asked for one when none is given. 0 when it was written.
long patcherview_doexportimage(void* view, symbol* file, long dpi, const _rect* area);
// Some boxes, on nothing. Null when none of them is shown. The last two numbers are ignored.
t_jsurface* patcherview_getexportimagesurface_ex(void* view, long dpi, long count, void** boxes,
                                                 long, long, const _rect* area);

void* patcherview_findpatcherview(_pt screen); // the view under a point, or null
void patcherview_canvas_to_screen(void* view, double x, double y, long* screen_x, long* screen_y);
void patcherview_screen_to_canvas(void* view, long x, long y, double* canvas_x, double* canvas_y);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
