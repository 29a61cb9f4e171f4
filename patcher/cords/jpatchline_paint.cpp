// How cords are drawn.
#include "graphics/keptshapes.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/cords/cordanimation.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/patcher.h"
#include "patcher/windowcalls.h"
#include "zub/jgraphics.h"
#include "zub/outlet.h"
#include "zub/patcherview.h"

#include <vector>

// Painting starts in jpatchline_paint, which renews a stale path, hands the cord to the painter in
// its paintmethod or else to paint_plain, and lays the dot of a loose end and the tint of a
// selection on top. The painters for signals and pictures share one scheme: a solid stroke, dashes
// in a contrasting colour over it, then an outline if the patcher asks for one. Paths stay with
// the cord between paintings. The dash pattern belongs to the graphics context, so a painter that
// sets one takes it off again.
enum { JOIN_MITRE = 0, CAP_BUTT = 0 };

// JUCE lays black or white over the colour, whichever stands out, with amount as its opacity.
static _jrgba contrasted(const _jrgba& color, double amount) {
    return jrgba_from_juce_color(juce_color_from_jrgba(color).contrasting((float)amount));
}

static void stroke(t_jgraphics* g, jgraphics_path* path, double width, const _jrgba& color) {
    jgraphics_new_path(g);
    jgraphics_set_line_width(g, width);
    jgraphics_set_source_jrgba(g, &color);
    jgraphics_stroke_kept(g, path);
}

// A cordwidth of 3 gives 2 and one of 2 gives 1, but 1 stays 1, as taking one off would leave no
// width.
static double typed_width(const _jpatcher* patcher) {
    return patcher->cordwidth > 1 ? patcher->cordwidth - 1 : patcher->cordwidth;
}

static _jrgba color_of(_jpatchline* line, symbol* standard) {
    _jrgba color{0, 0, 0, 1};
    if (line->customcolor)
        color = line->patchlinecolor;
    else
        jpatcher_getdefaultcolor(line->patcher, standard, &color);
    return color;
}

constexpr _jrgba outline_grey{180 / 255.0, 180 / 255.0, 180 / 255.0, 1};

// --- Cords that carry signals: their dashes travel while a probe shows something.

static void set_signal_dash(t_jgraphics* g, const _jpatchline* line) {
    // Phase 0 stands for a probe that shows nothing: the dashes lie still.
    if (!line->probephase) {
        constexpr double still[] = {4, 4};
        jgraphics_set_dash(g, still, 2, 0);
        return;
    }
    double part = line->probephase % 16 / 16.0;
    // Phase 16 gives 0, and the first dash would have no length, so it becomes a sliver of 0.08.
    if (part == 0)
        part = 0.01;
    // Only the first dash and the last gap change. Together they measure 8, so the pattern stays
    // 30 * 4 + 8 = 128 long. Phase 4 gives a part of 0.25, hence a first dash of 2 and a last gap
    // of 6. Each phase lengthens the first dash by 0.5 and so pushes the others along the cord;
    // after 8 units they lie as before and the cycle can restart.
    std::vector<double> dash(32, 4);
    dash.front() = 8 * part;
    dash.back() = 8 * (1 - part);
    jgraphics_set_dash(g, dash.data(), (long)dash.size(), 0);
}

static void paint_signal(_jpatchline* line, t_jgraphics* g, double width, const _jrgba& color,
                         jgraphics_path* outline) {
    stroke(g, jpatchline_getpath(line), width, color);
    set_signal_dash(g, line);
    stroke(g, jpatchline_getpath(line), width, contrasted(color, 0.75));
    // Without this the outline would be dashed too.
    jgraphics_set_dash(g, nullptr, 0, 0);
    if (line->patcher->drawoutlines)
        stroke(g, outline, line->patcher->outlinewidth, outline_grey);
}

void jpatchline_paint_signal(_jpatchline* line, object* view, long, void*) {
    main_thread_only();
    paint_signal(line, g_windows.patcherview_get_jgraphics(view), typed_width(line->patcher),
                 color_of(line, "default_sigplcolor"_sym), jpatchline_getstrokedpath(line));
}

void jpatchline_paint_multichannelsignal(_jpatchline* line, object* view, long, void*) {
    main_thread_only();
    const double width = typed_width(line->patcher);
    if (!line->widepath)
        line->widepath = jgraphics_path_createstroked(jpatchline_getpath(line), JOIN_MITRE,
                                                      CAP_BUTT, 1.5 * width);
    paint_signal(line, g_windows.patcherview_get_jgraphics(view), width + 1.5,
                 color_of(line, "default_multichannelplcolor"_sym), line->widepath);
}

// --- Cords that carry pictures

static void paint_picture(_jpatchline* line, object* view, const _jrgba& color) {
    t_jgraphics* g = g_windows.patcherview_get_jgraphics(view);
    const double width = typed_width(line->patcher);
    const _jrgba contrast = contrasted(color, 0.75);
    stroke(g, jpatchline_getpath(line), width, contrast);
    constexpr double dash[] = {4, 2};
    jgraphics_set_dash(g, dash, 2, 0);
    stroke(g, jpatchline_getpath(line), width, color);
    jgraphics_set_dash(g, nullptr, 0, 0);
    if (line->patcher->drawoutlines)
        stroke(g, jpatchline_getstrokedpath(line), line->patcher->outlinewidth, contrast);
}

void jpatchline_paint_vbl_matrix(_jpatchline* line, object* view, long, void*) {
    main_thread_only();
    paint_picture(line, view, color_of(line, "default_matrixplcolor"_sym));
}

void jpatchline_paint_vbl_gl_texture(_jpatchline* line, object* view, long, void*) {
    main_thread_only();
    constexpr _jrgba blue{0.5568627450980392, 0.7764705882352941, 0.9529411764705882, 1};
    paint_picture(line, view, line->customcolor ? line->patchlinecolor : blue);
}

// --- Any cord

static void paint_plain(_jpatchline* line, t_jgraphics* g) {
    _jrgba color{0, 0, 0, 1};
    jpatchline_getpatchlinecolor(line, &color);
    const _jpatcher* patcher = line->patcher;
    // Without outlines the cord is 1 wide, whatever the patcher's cordwidth. With them its stroked
    // shape is filled and then edged.
    if (!patcher->drawoutlines) {
        stroke(g, jpatchline_getpath(line), 1, color);
        return;
    }
    jgraphics_path* outline = jpatchline_getstrokedpath(line);
    jgraphics_new_path(g);
    jgraphics_set_source_jrgba(g, &color);
    jgraphics_fill_kept(g, outline);
    stroke(g, outline, patcher->outlinewidth, contrasted(color, patcher->outlinecontrast));
}

void jpatchline_paint(_jpatchline* line, object* view, long selected, void* extra) {
    main_thread_only();
    t_jgraphics* g = g_windows.patcherview_get_jgraphics(view);
    if (!g)
        return;
    const double progress = jpatchlineanimator_progress();
    // The path was laid out for one curve height and one curve setting, so a change of either
    // makes it stale, as does an animation, which runs while progress is from 0 up to but not
    // including 1. It is freed here so that jpatchline_getpath has to supply a fresh one.
    if (line->pathcurveheight != line->patcher->curveheight ||
        line->pathcurved != jpatchline_curved() || (progress >= 0 && progress < 1) ||
        line->animation)
        jpatchline_freepath(line);
    if (!jpatchline_getpath(line))
        return;
    // What a subpatcher's port passes on may have been connected since.
    if (line->outlet && line->outlet->chained)
        jpatchline_initpaintmethod(line);
    if (line->paintmethod)
        line->paintmethod->paint(line, view, selected, extra);
    else
        paint_plain(line, g);

    // True when exactly one end has a box. The dot marks the other end: at 100, 50 it spans 97 to
    // 103 across and 47 to 53 down.
    if (!line->box1 != !line->box2) {
        double x, y;
        (line->box1 ? jpatchline_getendpoint : jpatchline_getstartpoint)(line, &x, &y);
        jgraphics_set_source_rgba(g, 0.7, 0.7, 0.7, 1);
        jgraphics_ellipse(g, x - 3, y - 3, 6, 6);
        jgraphics_fill(g);
    }
    // Drawn last and translucent, so the cord's own colours show through.
    if (selected && !line->editactive) {
        jgraphics_set_line_cap(g, CAP_BUTT);
        stroke(g, line->path, 5, {0, 0.2, 0.8, 0.35});
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
