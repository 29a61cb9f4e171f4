// How a table looks and behaves. Setters store first, then tell the views.
#include "graphics/themecolor.h"
#include "kernel/object/symbol_literal.h"
#include "ui/tables/jdataview.h"
#include "zub/jpatcher.h"

#include <algorithm>

// Views hear of some of them; of the others they ask when they draw.
#define SETTER(name, ...)                                                                          \
    void jdataview_set##name(_jdataview* x, long on) {                                             \
        x->name = on != 0;                                                                         \
        __VA_ARGS__                                                                                \
    }
// Makes the setter and a getter for the field of the same name: FLAG(cancopy, ...) gives
// jdataview_setcancopy and jdataview_getcancopy. The setter turns each number but 0 into 1, so
// setting 4 reads back as 1.
#define FLAG(name, ...)                                                                            \
    SETTER(name, __VA_ARGS__)                                                                      \
    long jdataview_get##name(_jdataview* x) {                                                      \
        return x->name;                                                                            \
    }
// Brings its own semicolon, so it stands without one, also as an argument of the macros above. It
// needs a table named x around it and a string literal, to which it joins _sym.
#define TELL(notification) jdataview_notifycomponents(x, notification##_sym, nullptr);

// Those without TELL only store. SETTER stands where no getter is made here.
FLAG(canselectmultiple, TELL("canselectchanged"))
FLAG(cancopy, TELL("cancopychanged"))
FLAG(canpaste, TELL("canpastechanged"))
FLAG(keyfocusable, TELL("keyfocuschanged"))
FLAG(dragenabled)
SETTER(autosizeright)
SETTER(autosizebottom)
FLAG(autosizerightcolumn)
FLAG(drawgrid)
FLAG(paintcellseparator)
FLAG(usegradient)
FLAG(customselectcolor)
FLAG(headersolidcolor)
FLAG(drawheadertopline)
FLAG(drawheaderbottomline)
FLAG(usesystemfont)
SETTER(usecharheightfont)
FLAG(showcolumnheadercaptions)

void jdataview_setclient(_jdataview* x, void* client) {
    // The sorting code checks for a null client before it sends anything, so null means that there
    // is nobody to ask.
    x->client = client;
}

void* jdataview_getclient(_jdataview* x) {
    return x->client;
}

void jdataview_setcontext(_jdataview* x, void* context) {
    x->context = context;
}

void* jdataview_getcontext(_jdataview* x) {
    return x->context;
}

// --- Sizes and fonts

void jdataview_setheight(_jdataview* x, long pixels) {
    // 0 and -5 both become 1, so no height below one pixel gets in here.
    x->height = (double)std::max(pixels, 1L); // rows are counted by it
    TELL("rowheightchanged")
}

long jdataview_getheight(_jdataview* x) {
    return (long)x->height;
}

void jdataview_setcolumnheaderheight(_jdataview* x, double pixels) {
    // Unlike a row, the header may have no height at all: -4 becomes 0.
    x->columnheaderheight = std::max(pixels, 0.0);
    TELL("columnheaderheightchanged")
}

double jdataview_getcolumnheaderheight(_jdataview* x) {
    return x->columnheaderheight;
}

void jdataview_setrowinset(_jdataview* x, long top, long bottom) {
    // Stored as given, without a limit and without telling the views.
    x->rowinset_top = top;
    x->rowinset_bottom = bottom;
}

void jdataview_getrowinset(_jdataview* x, long* top, long* bottom) {
    *top = x->rowinset_top;
    *bottom = x->rowinset_bottom;
}

void jdataview_setfontname(_jdataview* x, symbol* name) {
    // Null asks for the system's font, so the field holds a usable name after each call.
    x->fontname = name ? name : systemfontsym();
    TELL("fontnamechanged")
}

symbol* jdataview_getfontname(_jdataview* x) {
    return x->fontname;
}

void jdataview_setfontsize(_jdataview* x, double size) {
    x->fontsize = size;
    TELL("fontsizechanged")
}

double jdataview_getfontsize(_jdataview* x) {
    return x->fontsize;
}

void jdataview_setborderthickness(_jdataview* x, long pixels) {
    x->borderthickness = pixels;
    TELL("borderchanged")
}

long jdataview_getborderthickness(_jdataview* x) {
    return x->borderthickness;
}

long jdataview_getinset(_jdataview*) {
    return 0;
}

long jdataview_getenabledeletekey(_jdataview*) {
    return 0;
}

// --- Colours

void jdataview_followtheme(_jdataview* x) {
    // The colours, their names and x->themecolors go together by index. themecolors holds what the
    // theme gave last time, which shows whether a colour is still the theme's or was set by
    // someone. Unlike the setters below, this tells the views nothing.
    _jrgba* const colors[] = {&x->rowcolor1, &x->rowcolor2, &x->selectcolor};
    symbol* const names[] = {"inspector_background"_sym, "refbar_stripe2"_sym,
                             "inspector_selectedrow"_sym};
    for (int i = 0; i < 3; ++i) {
        const _jrgba color = theme_color(names[i]);
        // Only a colour that still equals the theme's last one follows. If the theme gave grey
        // before and selectcolor was set to red, red stays; if it is still grey, it takes the new
        // colour.
        if (jrgba_compare(colors[i], &x->themecolors[i]))
            *colors[i] = color;
        // Must come after the comparison, which needs the old value. It is kept for colours that
        // didn't follow too, so that the next change compares with the theme of now.
        x->themecolors[i] = color;
    }
}

void jdataview_setrowcolor1(_jdataview* x, const _jrgba* color) {
    // The colour is copied, so the caller's may go afterwards. It must not be null.
    x->rowcolor1 = *color;
    TELL("rowcolorchanged")
}

void jdataview_setrowcolor2(_jdataview* x, const _jrgba* color) {
    x->rowcolor2 = *color;
    TELL("rowcolorchanged")
}

void jdataview_setselectcolor(_jdataview* x, const _jrgba* color) {
    x->selectcolor = *color;
    // The row colours and the selection share one notification, so a view can't tell from it which
    // of them changed.
    TELL("rowcolorchanged")
}

void jdataview_getselectcolor(_jdataview* x, _jrgba* color) {
    *color = x->selectcolor;
}

void jdataview_setbordercolor(_jdataview* x, const _jrgba* color) {
    x->bordercolor = *color;
    // Tells a colour that was set from one that never was, whatever its value.
    // jdataview_getbordercolor depends on it.
    x->hasbordercolor = 1;
    TELL("borderchanged")
}

// Answers 0 and leaves *color alone while no border colour is set. Callers have to look at the
// answer or put a default there first.
long jdataview_getbordercolor(_jdataview* x, _jrgba* color) {
    if (x->hasbordercolor)
        *color = x->bordercolor;
    return x->hasbordercolor;
}

void jdataview_setheadertextcolor(_jdataview* x, const _jrgba* color) {
    // No notification goes out, so a view that is already drawn isn't told of the change.
    x->headertextcolor = *color;
}

void jdataview_getheadertextcolor(_jdataview* x, _jrgba* color) {
    *color = x->headertextcolor;
}

void jdataview_getheaderbgcolor(_jdataview* x, _jrgba* color) {
    *color = x->headerbgcolor;
}

// --- Columns and messages with a part of their own

void jdataview_setcolumnheadercluemsg(_jdataview* x, symbol* message) {
    x->columnheadercluemsg = message;
}

void jdataview_setsearchcolumn(_jdataview* x, _jcolumn* column) {
    // The column itself is kept, not its name, so the pointer must not outlive the column. Null
    // switches off jdataview_keynavigate.
    x->searchcolumn = column;
}

void jdataview_setreturnkeycolumn(_jdataview* x, _jcolumn* column) {
    x->returnkeycolumn = column;
}

_jcolumn* jdataview_getreturnkeycolumn(_jdataview* x) {
    return x->returnkeycolumn;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
