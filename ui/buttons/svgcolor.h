// The record of "svgcolor" boxes: buttons that show a vector drawing, recoloured for each state.
#pragma once

#include "zub/jbox.h"

class SvgButtonComponent;
template <class> class ShownInViews;
struct _dictionary;

enum svgstate { SVG_GLOBAL, SVG_MOUSEOVER, SVG_MOUSEDOWN, SVG_ON, SVG_OFF, SVG_STATES };

// Colours of the drawing, and what is drawn in their place.
struct svgremap {
    static constexpr int most = 8;
    _jrgba from[most], to[most];
    int64_t count;
};

struct svgcolor {
    _jbox box;
    ShownInViews<SvgButtonComponent>* components;
    symbol* filename;
    symbol* dataname;
    symbol* dragrole;
    int64_t dataindex;
    int64_t state; // 0: off
    int8_t togglemode;
    int8_t draggable;
    int8_t freesize;
    int8_t pulsating;
    int8_t visible;
    int8_t drawcontentarea;
    svgremap remaps[SVG_STATES];
    _dictionary* dictionary; // what is dragged, or null
    int64_t bordersize;
};

// Shows what is grey in the drawing of such a box, from 0 (black) to 1, in another colour, or in
// the one that the interface has by that name. The message tells for which state: "remap_on" and
// the like. The box may be null.
void svgcolor_recolor(_jbox* box, symbol* message, double grey, const _jrgba& color);
void svgcolor_recolor(_jbox* box, symbol* message, double grey, symbol* color);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
