// The record of colour wells, boxes that show a colour or a fill and open the colour popup.
#pragma once

#include "ui/colour/ColorWellComponent.h"
#include "view/boxcontents/showninviews.h"
#include "zub/jbox.h"

struct colorwell {
    _jbox box;
    ShownInViews<ColorWellComponent>* shown;
    void* view;            // the last that showed it, or in which the mouse came to it
    symbol* colorattrname; // of the object for which the well stands
    void* proxy;           // the link to the colour panel, or null
    int64_t popupoffset;   // pixels between the well and its popup
    symbol* preview;       // the drawing is "cp_NAME.svg"; empty: a disc
    _jrgba bgcolor;        // behind the drawing
    _jrgba pickercolor;    // what the colour panel said last
    _fillspec fill;
    symbol* dragrole;
    symbol* captiontext;
    symbol* stylemapname;
    object* caption;     // the bubble, or null
    object* captionview; // where it appears
    object* popup;
    double popupclosetime; // milliseconds
    _rect popuprect;       // of the well on the screen, when the popup was placed
    int8_t draggable;
    int8_t isfillattr; // the popup offers gradients
    int8_t enable;
};

// Its popup and its caption appear there.
void colorwell_isusedin(colorwell* x, void* view);

// Milliseconds in which a click that has closed the popup may not open it again.
constexpr double popup_rest = 500;

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
