// How a menu opens beside a box, and what an object does that draws items of one: see
// "popupmenu.h".
#pragma once

#include "zub/popupmenu.h"

#ifdef __cplusplus
extern "C" {
#endif

// All 0, as jpopupmenu_default_options sets them, is as without options.
typedef struct jpopupmenu_options {
    long above;      // 1: above the box, if there is room
    long minwidth;   // 0: as wide as the box
    long itemheight; // 0: as the menu has it
    long maxcolumns; // 0: as many as it takes
} jpopupmenu_options;

ZUB_STATIC_ASSERT(sizeof(jpopupmenu_options) == 32);

// What answers "menuitemsize" and "paintmenuitem". jpopupmenu_addownerdrawitem asks at once, so the
// object isn't needed any more afterwards. Without an answer to both there is no such item. The
// menu paints what lies behind it.
typedef void (*menuitemsize_method)(void* x, long id, double* width, double* height);
typedef void (*paintmenuitem_method)(void* x, t_jgraphics* g, long id, _rect area,
                                     long highlighted);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
