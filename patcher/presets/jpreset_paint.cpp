// The grid of a preset box, and the number beside the slot under the mouse.

#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/presets/jpreset.h"
#include "patcher/windowcalls.h"
#include "zub/jgraphics.h"
#include "zub/keys.h"
#include "zub/patcherview.h"

#include <algorithm>
#include <cstdio>
#include <string>

namespace {

// The layout used both for drawing and for finding the slot under a point. Both build it from the
// box's rectangle and slot size, so a click meets the slot that was drawn there. Slots count from
// 1, row by row from the top left.
struct grid {
    // Has to stay declared before columns and rows: members are initialised in this order, and
    // fitting divides by it.
    int pitch;
    long columns, rows;

    grid(const jpreset* x, const _rect& rect)
        : pitch(x->bubblesize + preset_spacing), columns(fitting(rect.width)),
          rows(fitting(rect.height)) {}

    _pt place(long slot) const {
        // In a box of 100 by 40 with slots of 8, the pitch is 12, which gives 8 columns and 3
        // rows. Slot 10 is then in the second column of the second row, at 16, 16.
        return {(double)preset_margin + (slot - 1) % columns * pitch,
                (double)preset_margin + (slot - 1) / columns * pitch};
    }
    long count() const { return std::min(columns * rows, most_slots); }
    long at(_pt point) const {
        const auto cell = [this](double position, long count) {
            // Points in the margin or past the edge go to the nearest cell, and a gap belongs to
            // the slot before it. In the same box, 20, 17 falls in column 1 and row 1 and gives 1
            // + 1 + 8 = 10.
            return std::clamp((long)((position - preset_margin) / pitch), 0L, count - 1);
        };
        return cell(point.x, columns) + 1 + columns * cell(point.y, rows);
    }

private:
    long fitting(double length) const { // files may ask for any
        // Clamped before the cast, as a huge length would not fit a long. At least 1 keeps place
        // from dividing by zero.
        return (long)std::clamp((length - preset_margin) / pitch, 1.0, (double)most_slots);
    }
};

_jrgba with_alpha(_jrgba color, double factor) {
    color.alpha *= factor;
    return color;
}

_jrgba color_of(const jpreset* x, presetstate state) {
    if (state == PRESET_PRESSED) {
        // The pressed colour is the active one with its brightness set to 0.4, so it follows when
        // the user changes that.
        double hue, saturation, brightness;
        jgraphics_jrgba_gethsb(&x->active1, &hue, &saturation, &brightness);
        _jrgba dark;
        jgraphics_jrgba_fromhsb(&dark, hue, saturation, 0.4, x->active1.alpha);
        return dark;
    }
    return state == PRESET_CURRENT  ? x->active1
           : state == PRESET_STORED ? x->stored1
                                    : x->emptycolor;
}

void fill(t_jgraphics* g, const _jrgba& color, const _pt& place, double size) {
    jgraphics_set_source_jrgba(g, &color);
    jgraphics_rectangle_fill_fast(g, place.x, place.y, size, size);
}

// What a click would do shows through.
void paint_hovered(jpreset* x, t_jgraphics* g, const _pt& place) {
    const presetdata& d = *x->data;
    // The slot's real state. The edge is derived from it even while the fill previews clearing or
    // storing.
    const _jrgba color = color_of(x, jpreset_getstate(x, d.hovered));
    const bool shift = d.modifiers & MODIFIER_SHIFT, option = d.modifiers & MODIFIER_OPTION;
    fill(g,
         shift && option ? with_alpha(x->emptycolor, 0.4)
         : shift         ? with_alpha(x->active1, 0.4)
                         : color,
         place, x->bubblesize);
    _jrgba edge;
    jgraphics_jrgba_contrasting(&edge, &color, 0.4);
    jgraphics_set_source_jrgba(g, &edge);
    jgraphics_set_line_width(g, 1);
    // Half a unit inwards, a line of width 1 covers whole pixels: a slot of 8 at 16 gets an edge
    // from 16.5 to 23.5, which stays within it.
    jgraphics_rectangle(g, place.x + 0.5, place.y + 0.5, x->bubblesize - 1, x->bubblesize - 1);
    jgraphics_stroke(g);
}

void paint_label(jpreset* x, t_jgraphics* g, const _rect& rect, const _pt& place) {
    std::string text = std::to_string(x->data->hovered);
    if (const symbol* const name = jpreset_slotname(x, x->data->hovered))
        text += std::string(": ") + name->name;
    t_jfont* const font = jbox_createfont(x);
    const double side = x->bubblesize;
    double width, height;
    jfont_text_measure(font, text.c_str(), &width, &height);
    _rect area{place.x, place.y, side, side};
    long flags = 0;
    // With room to spare the label is drawn in the slot itself, without a background.
    const bool inside = side > width + 1 && side > height + 2;
    if (!inside) {
        const bool fits = width < side && height < side;
        area.width = fits ? side : width;
        area.height = fits ? side : std::max(height, side);
        flags = fits ? 0 : TEXTLAYOUT_ONELINE | TEXTLAYOUT_ELLIPSIS;
        // The right side is tried first. With a width of 100, slots of 8 and a text 14 wide, the
        // slot at 16 gets its label at 28; the one at 88 would need 115, so its label goes left,
        // to 70.
        if (place.x + side + width + 5 <= rect.width - 2) {
            area.x = place.x + side + preset_spacing;
        } else {
            area.x = place.x - area.width - preset_spacing;
            if (!fits && area.x < 5) {
                // Neither side has room for the whole text, so the wider one is taken and the
                // label cut to it, with an ellipsis.
                const bool left = place.x < rect.width - (place.x + side);
                area.x = left ? place.x + side + preset_spacing : 2;
                area.width = left ? rect.width - 2 - area.x : place.x - preset_spacing - area.x;
            }
        }
        // Near the bottom the label moves up until its text ends at the edge of the box.
        if (area.y + height > rect.height)
            area.y = rect.height - height;
        _jrgba behind;
        jgraphics_jrgba_contrasting(&behind, &x->textcolor, 1);
        behind.alpha = 0.4 * x->textcolor.alpha;
        jgraphics_set_source_jrgba(g, &behind);
        jgraphics_rectangle_rounded(g, area.x - 2, area.y - 2, area.width + 4, area.height + 4, 8,
                                    8);
        jgraphics_fill(g);
    }
    t_jtextlayout* const layout = jtextlayout_create();
    constexpr long centred = 36;
    jtextlayout_set(layout, text.c_str(), font, area.x, area.y, area.width, area.height, centred,
                    flags);
    jtextlayout_settextcolor(layout, &x->textcolor);
    jtextlayout_draw(layout, g);
    jtextlayout_destroy(layout);
    jfont_destroy(font);
}

} // namespace

long jpreset_slotat(const jpreset* x, const _rect& rect, _pt point) {
    return grid(x, rect).at(point);
}

void jpreset_paint(jpreset* x, void* view) {
    main_thread_only();
    t_jgraphics* const g = g_windows.patcherview_get_jgraphics(view);
    _rect rect;
    if (!g || jbox_get_rect_for_view(x, view, &rect))
        return;
    jgraphics_set_source_jrgba(g, &x->bgcolor);
    jgraphics_rectangle_fill_fast(g, 0, 0, rect.width, rect.height);
    const grid slots(x, rect);
    // In an unlocked patcher no slot counts as hovered, and all are drawn plainly.
    const long hovered = patcherview_get_locked(view) ? x->data->hovered : 0;
    // The hovered slot is left out and drawn last, so that its neighbours do not cover its label.
    for (long slot = 1; slot <= slots.count(); ++slot)
        if (slot != hovered)
            fill(g, color_of(x, jpreset_getstate(x, slot)), slots.place(slot), x->bubblesize);
    // The number may date from before the box or its slots changed size, so it can lie beyond the
    // present grid.
    if (hovered <= 0 || hovered > slots.count())
        return;
    paint_hovered(x, g, slots.place(hovered));
    // A fully transparent text colour turns the label off.
    if (x->textcolor.alpha > 0)
        paint_label(x, g, rect, slots.place(hovered));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
