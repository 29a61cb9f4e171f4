// The popup in which the user picks a colour, or edits a gradient, for another object: its owner.
//
// Made as "colorpopup" in "nobox" with the owner, the distance in pixels at which it opens below
// it, and flags; then sent "show" with a view, the owner's view and the owner's rectangle on the
// screen. It frees itself when it closes. There is one at a time.
//
// The owner has a colour attribute "color" and hears "updatecolor", "picker", "colornotify" and,
// with POPUP_FILL, "set" and "get", as far as it answers them. Its clients hear "popuphiding".
#pragma once

#include "ui/colour/palettes.h"
#include "view/patcherview.h"
#include "zub/fill.h"

enum {
    POPUP_CAPTION = 1, // shows the owner's "captiontext"
    POPUP_FILL = 8,    // offers gradients
};

// The boxes of the popup's patcher.
enum popupbox {
    BOX_LEGEND,
    BOX_HUE,
    BOX_FIELD, // saturation and brightness
    BOX_VARIATIONNAME,
    BOX_VARIATIONCLICK,
    BOX_VARIATIONS,
    BOX_OPACITYNAME,
    BOX_OPACITY,
    BOX_OPACITYVALUE,
    BOX_CHOOSER,
    BOX_NEXT,
    BOX_PREVIOUS,
    BOX_NEXTCLICK,
    BOX_PREVIOUSCLICK,
    BOX_PALETTENAME,
    BOX_PALETTECLICK,
    BOX_HEX,
    BOX_HEXCLICK,
    BOX_FILLMODE,
    BOX_FILLMODECLICK,
    BOX_COLOR1,
    BOX_COLOR2,
    BOX_SETTINGS,
    BOX_GRADIENT,
    BOX_ANGLE,
    BOX_BLENDPOINT,
    BOX_CAPTION1,
    BOX_CAPTION2,
    BOX_COUNT
};

struct colorpopup {
    object header;
    void* obex;
    _jpatcher* patcher;
    _patcherview* view;
    object* owner;
    object* ownerview;
    object* clickedview;     // whose window tells of clicks beside the popup
    _jbox* boxes[BOX_COUNT]; // null: this popup has none
    _jrgba color, color1, color2;
    int8_t filltype; // 0 a colour, 1 a gradient
    int8_t target;   // what is edited of a gradient: 0 and 1 its colours, 2 its direction
    int8_t flags;
    int8_t updating;       // the popup sets a colour: what comes of it is no news
    int8_t fillupdating;   // the same for the gradient
    int8_t palettechanged; // a swatch of the user was stored or cleared
    int64_t offset;
};

extern "C" {
// Building: colorpopup_boxes.cpp.
void colorpopup_makeboxes(colorpopup* x);
void colorpopup_settext(colorpopup* x, popupbox box, const char* text);

// Its menus: colorpopup_menus.cpp. Each may free the popup before it returns.
void colorpopup_variationmenu(colorpopup* x);
void colorpopup_palettemenu(colorpopup* x);
void colorpopup_hexmenu(colorpopup* x);
void colorpopup_fillmodemenu(colorpopup* x);

// What is edited. False while the direction of a gradient is.
bool colorpopup_getedited(colorpopup* x, _jrgba* color);
void colorpopup_showcolor(colorpopup* x, const _jrgba* color);
bool colorpopup_choosecolor(colorpopup* x, const _jrgba* color); // false: the popup is gone
void colorpopup_updatevariationname(colorpopup* x);
void colorpopup_showpalette(colorpopup* x, long index); // makes it the current one
void colorpopup_setfilltype(colorpopup* x, long filltype);
}

// Behind the names of what opens a menu.
constexpr char popup_arrow[] = "  \u25be";

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
