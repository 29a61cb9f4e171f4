// The boxes of the colour popup: where they lie, and the hidden cords between them.
#include "kernel/object/symbol_literal.h"
#include "patcher/saving/patcherfile.h"
#include "ui/colour/colorpopup.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jcolor.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstring>
#include <string>

// Boxes that this popup lacks are null and skipped, so callers may set a text without asking for
// the flags first.
void colorpopup_settext(colorpopup* x, popupbox box, const char* text) {
    if (x->boxes[box])
        object_method(x->boxes[box], "settext"_sym, text);
}

// Makes one box from a class name, a rectangle and attributes written as text, and keeps it under
// its id. When the record or the box can't be made, the entry stays null, which connect and
// colorpopup_settext check for.
static void make(colorpopup* x, popupbox id, const char* classname, const _rect& rect,
                 const char* attributes) {
    // The two strings are joined into one line: "sw2" with "@brightness 0.9" is read as "@zubclass
    // sw2 @brightness 0.9". The rectangle and the font are added as values of their own.
    _dictionary* const record = dictionary_sprintf("@zubclass %s %s", classname, attributes);
    if (!record)
        return;
    dictionary_appendtrect(record, "patching_rect"_sym, &rect);
    if (!strcmp(classname, "comment"))
        dictionary_appendsym(record, "fontname"_sym, systemfontsym());
    // Kept before the test for null below, so that the record is freed whether or not there is a
    // box.
    _jbox* const box = x->boxes[id] = newobject_fromdictionary(x->patcher, record);
    object_free(record);
    if (!box)
        return;
    // How the popup hears of a box depends on its class. A clickscreen gets it as its listener,
    // controls are attached to so that their notifications arrive, and a comment only shows text,
    // in a colour linked to the toolbar's.
    if (!strcmp(classname, "comment"))
        jcolor_linkcolor(box, "toolbar_enabled_off"_sym, "textcolor"_sym);
    else if (!strcmp(classname, "clickscreen"))
        object_attr_setobj(box, "listener"_sym, x);
    else
        object_attach_byptr_register(x, box, "nobox"_sym);
}

// A colour control picks a colour up from the one before it and hands it on to the next; the
// chooser, at the end, tells the popup, and shows a chosen swatch in all the others.
static void connect(colorpopup* x) {
    // The cords make a ring: hue to field to variations to chooser, and from the chooser's outlet
    // 0 back to those three. Opacity has its own pair of cords, and hears the chooser's outlet 1.
    const struct {
        popupbox from;
        long outlet;
        popupbox to;
    } cords[] = {
        {BOX_CHOOSER, 0, BOX_HUE},        {BOX_CHOOSER, 0, BOX_FIELD},
        {BOX_CHOOSER, 0, BOX_VARIATIONS}, {BOX_CHOOSER, 1, BOX_OPACITY},
        {BOX_HUE, 0, BOX_FIELD},          {BOX_FIELD, 0, BOX_VARIATIONS},
        {BOX_VARIATIONS, 1, BOX_CHOOSER}, {BOX_OPACITY, 0, BOX_CHOOSER},
    };
    // A cord needs both ends, so one whose box couldn't be made is left out.
    for (const auto& cord : cords)
        if (x->boxes[cord.from] && x->boxes[cord.to])
            jpatcher_connectobj(x->patcher, x->boxes[cord.from], cord.outlet, x->boxes[cord.to], 0,
                                nullptr, 0, 1);
}

static void make_palettesection(colorpopup* x, bool caption, bool fill) {
    // The rectangles below are for a popup with both caption and gradient. With neither,
    // everything moves up by 39 + 26 = 65, so the chooser lies at 229 - 65 = 164; with a caption
    // alone it lies at 229 - 26 = 203.
    const double up = (caption ? 0 : 39) + (fill ? 0 : 26); // that much less lies above it
    // The attributes default to an empty text because make always formats them; the clickscreen
    // rows leave them out.
    const struct {
        popupbox id;
        const char* classname;
        _rect rect;
        const char* attributes = "";
    } rows[] = {
        {BOX_HUE, "sw2", {caption ? 3. : 30, 69, caption ? 198. : 171, 32}, "@brightness 0.9"},
        {BOX_FIELD, "sw3", {3, 103, 198, 54}, "@linewidth 1"},
        {BOX_VARIATIONNAME, "comment", {3, 159, 122, 14}, "@fontsize 12"},
        {BOX_VARIATIONCLICK, "clickscreen", {3, 159, 122, 14}},
        {BOX_VARIATIONS, "sw4", {3, 179, 198, 30}, "@count 5 @max 0.6 @min 0."},
        {BOX_OPACITYNAME, "comment", {3, 208, 38, 14}, "@fontsize 12"},
        {BOX_OPACITY,
         "slider",
         {50, 213, 105, 12},
         "@thickness 25 @size 101 @knobshape 3 @bgcolor 0 0 0 0 @knobcolor 0.6 0.6 0.6 1."},
        {BOX_OPACITYVALUE, "comment", {159, 208, 41, 14}, "@fontsize 12"},
        {BOX_HEX, "comment", {172, 157, 26, 14}, "@fontsize 12"},
        {BOX_HEXCLICK, "clickscreen", {172, 157, 26, 14}},
        {BOX_CHOOSER, "sw5", {3, 229, 198, 58}, "@rows 3 @columns 10"},
        {BOX_NEXT, "comment", {20, 289, 16, 14}, "@fontsize 12"},
        {BOX_NEXTCLICK, "clickscreen", {20, 289, 16, 14}},
        {BOX_PREVIOUS, "comment", {3, 289, 16, 14}, "@fontsize 12.5"},
        {BOX_PREVIOUSCLICK, "clickscreen", {3, 289, 16, 14}},
        {BOX_PALETTENAME, "comment", {45, 289, 118, 14}, "@fontsize 12"},
        {BOX_PALETTECLICK, "clickscreen", {45, 289, 118, 14}},
    };
    // Only the vertical place is shifted. The hue row chooses its left edge and width itself:
    // without a caption it starts at 30, to leave room for the legend beside it.
    for (const auto& row : rows)
        make(x, row.id, row.classname,
             {row.rect.x, row.rect.y - up, row.rect.width, row.rect.height}, row.attributes);
    // Must follow the loop, since connect passes over boxes that don't exist yet.
    connect(x);
    colorpopup_updatevariationname(x);
    colorpopup_settext(x, BOX_OPACITYNAME, str_tr("opacity"));
    colorpopup_settext(x, BOX_HEX, (std::string("#") + popup_arrow).c_str());
    colorpopup_settext(x, BOX_NEXT, "\u25bc");
    colorpopup_settext(x, BOX_PREVIOUS, "\u25b2");
}

// A missing attribute value becomes an empty text, so it can be put into a std::string.
static const char* text_of(symbol* name) {
    return name ? name->name : "";
}

// Without a caption the legend lies left of the hue row and moves with it: 40 - 14 = 26, the
// height of the toolbar that is missing without POPUP_FILL.
static void make_legend(colorpopup* x, bool caption, bool fill) {
    make(x, BOX_LEGEND, "svgcolor",
         {7,
          caption ? 16.
          : fill  ? 40.
                  : 14.,
          16, 16},
         "@filename rainbow.svg @draggable 0 @togglemode 1");
    // The rest asks the owner for its texts, which is wanted only with POPUP_CAPTION. Otherwise
    // both caption boxes stay null.
    if (!caption)
        return;
    constexpr char heading[] = "@fontface 1 @fontsize 11 @textjustification 1";
    make(x, BOX_CAPTION1, "comment", {35, 2, 165, 18}, heading);
    colorpopup_settext(x, BOX_CAPTION1, text_of(object_attr_getsym(x->owner, "captiontext"_sym)));
    symbol* const style = object_attr_getsym(x->owner, "stylemapname"_sym);
    symbol* const name = object_attr_getsym(x->owner, "colorattrname"_sym);
    // No style, no second line: BOX_CAPTION2 then isn't made at all.
    if (!style || style == ps_)
        return;
    make(x, BOX_CAPTION2, "comment", {35, 20, 165, 18}, heading);
    const std::string both = std::string(text_of(name)) + " (" + style->name + ")";
    // Compares the symbols themselves, not their text. If both are the same the name is shown
    // once; otherwise "bgcolor" and "accent" give "bgcolor (accent)".
    colorpopup_settext(x, BOX_CAPTION2, name == style ? style->name : both.c_str());
}

// The clickscreen has the same rectangle as the text it belongs to, so that a click anywhere on
// the name counts. Keep the two equal when moving either.
static void make_toolbar(colorpopup* x, double top) {
    make(x, BOX_FILLMODE, "comment", {3, top, 93, 20}, "@fontface 1 @fontsize 11");
    make(x, BOX_FILLMODECLICK, "clickscreen", {3, top, 93, 20}, "");
    constexpr char frame[] = "@filename cp_rect_fill_frame.svg @draggable 0";
    make(x, BOX_COLOR1, "svgcolor", {120, top, 16, 16}, frame);
    make(x, BOX_COLOR2, "svgcolor", {154, top, 16, 16}, frame);
    make(x, BOX_SETTINGS, "svgcolor", {180, top, 17, 17}, "@filename pencil.svg @draggable 0");
}

// These boxes start hidden, because they take the place of the palette section: with a caption the
// gradient begins at 42 + 26 = 68, where the hue row lies at 69.
static void make_settings(colorpopup* x, double top) {
    make(x, BOX_GRADIENT, "filldemo", {3, top + 26, 198, 198}, "@hidden 1 @editmode 1");
    make(x, BOX_ANGLE, "comment", {3, top + 226, 80, 14}, "@fontsize 11 @hidden 1");
    make(x, BOX_BLENDPOINT, "comment", {83, top + 226, 118, 14}, "@fontsize 11 @hidden 1");
}

// The tops differ by 39 with and without a caption (46 and 7, 42 and 3), the same distance by
// which make_palettesection moves its rows. Change them together.
void colorpopup_makeboxes(colorpopup* x) {
    const bool caption = x->flags & POPUP_CAPTION, fill = x->flags & POPUP_FILL;
    make_palettesection(x, caption, fill);
    make_legend(x, caption, fill);
    if (fill) {
        make_toolbar(x, caption ? 46 : 7);
        make_settings(x, caption ? 42 : 3);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
