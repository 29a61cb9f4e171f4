// A canvas of 1,000 boxes and 1,000 cords, against the same shapes drawn with JUCE directly.
#include "bench/support/yardstick.h"
#include "bench/view/benchcanvas.h"
#include "graphics/context.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/fields.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"
#include "zub/jbox.h"
#include "zub/linklist.h"

#include <vector>

// The glyphs are laid out before the loop, so that only drawing them is timed.
struct kept_box {
    juce::Rectangle<float> rect;
    juce::GlyphArrangement text;
};

struct kept_cord {
    juce::Path path;    // what is filled
    juce::Path outline; // its edge
};

// Paints the background, then the boxes, then the cords over them. Everything it needs has been
// worked out beforehand, which leaves the bare cost of drawing.
static void draw_directly(juce::Graphics& g, const std::vector<kept_box>& boxes,
                          const std::vector<kept_cord>& cords) {
    g.fillAll(juce::Colour(0xff4d4d4d));
    for (const kept_box& box : boxes) {
        g.setColour(juce::Colour(0xff333333));
        g.fillRect(box.rect);
        g.setColour(juce::Colour(0xff808080));
        g.fillRect(box.rect.withHeight(4));
        g.fillRect(box.rect.withTop(box.rect.getBottom() - 4));
        g.setColour(juce::Colours::white);
        box.text.draw(g);
        g.setColour(juce::Colour(0xff4d4d4d));
        // Three circles, 8 wide, start 5, 25 and 45 from the left edge and are centred on the top
        // edge.
        for (int port = 0; port < 3; ++port)
            g.fillEllipse(box.rect.getX() + 5 + (float)port * 20, box.rect.getY() - 4, 8, 8);
    }
    for (const kept_cord& cord : cords) {
        g.setColour(juce::Colour(0xe5cccccc));
        g.fillPath(cord.path);
        g.setColour(juce::Colour(0xff808080));
        g.fillPath(cord.outline);
    }
}

// Made at the first call and then kept: paint_directly() reads its shapes from the same patcher
// that paint_canvas() shows.
static _patcherview* crowded() {
    static _patcherview* const view = new_canvas(1000, 1000);
    return view;
}

// Both painters draw into this one image, so that they fill the same number of pixels and neither
// pays for making it.
static juce::Image& target() {
    static juce::Image image(juce::Image::ARGB, 1900, 1130, true);
    return image;
}

static void paint_canvas(benchmark::State& state) {
    PatcherComponent* const canvas = crowded()->canvas;
    for (auto _ : state) {
        juce::Graphics g(target());
        canvas->paintEntireComponent(g, true);
    }
}

static void paint_directly(benchmark::State& state) {
    std::vector<kept_box> boxes;
    std::vector<kept_cord> cords;
    const _jpatcher* const patcher = crowded()->patcher;
    const juce::Font font("Liberation Sans", 16, 0);
    for (const linklistelem* e = jpatcher_boxlist(patcher)->head; e; e = e->next) {
        const _rect& r = ((_jbox*)e->thing)->patching_rect;
        kept_box box{{(float)r.x, (float)r.y, (float)r.width, (float)r.height}, {}};
        // The y is the baseline of the text: 16 below the top of a box that is 22 high.
        box.text.addLineOfText(font, "pack 100 0", (float)r.x + 4, (float)r.y + 16);
        boxes.push_back(box);
    }
    for (const linklistelem* e = jpatcher_linelist(patcher)->head; e; e = e->next) {
        kept_cord cord;
        // This path is the area that the cord covers, not its middle line, so draw_directly()
        // fills it.
        cord.path =
            jgraphics_juce_path_from_path(jpatchline_getstrokedpath((_jpatchline*)e->thing));
        // JUCE takes the target first. Stroking the outline of the covered area gives the thin
        // edge along both sides of the cord.
        juce::PathStrokeType(0.5f).createStrokedPath(cord.outline, cord.path);
        cords.push_back(cord);
    }
    for (auto _ : state) {
        juce::Graphics g(target());
        draw_directly(g, boxes, cords);
    }
}
YARDSTICK("paint 1,000 boxes and 1,000 cords", paint_canvas, "the same shapes with JUCE",
          paint_directly, 1.5);

// With 5,000 cords on 1,000 boxes, five start at each box.
static _patcherview* full_of_cords() {
    static _patcherview* const view = new_canvas(1000, 5000);
    return view;
}

static void find_cord(benchmark::State& state) {
    const _patcherview* const view = full_of_cords();
    // The boxes of the grid begin at x = 5, so at x = 3 there are none, only cords. The point is
    // converted once, outside the loop, as lineComponentAt() is given world coordinates.
    const juce::Point<int> position = view->canvas->getZoomController().canvasToWorld(3, 600);
    for (auto _ : state)
        benchmark::DoNotOptimize(view->canvas->lineComponentAt(position));
}

// The bounds are collected first, so that the loop runs over plain rectangles in one block of
// memory. It tests all 5,000 without stopping at a hit, and counts a cord even if only its bounds
// hold the point.
static void look_at_bounds(benchmark::State& state) {
    std::vector<_rect> bounds;
    for (const linklistelem* e = jpatcher_linelist(full_of_cords()->patcher)->head; e;
         e = e->next) {
        bounds.emplace_back();
        jpatchline_getbounds((_jpatchline*)e->thing, &bounds.back());
    }
    for (auto _ : state) {
        long hit = 0;
        for (const _rect& r : bounds)
            hit += jgraphics_ptinrect({3, 600}, r);
        benchmark::DoNotOptimize(hit);
    }
}
YARDSTICK("find the cord under the mouse among 5,000", find_cord, "one loop over their bounds",
          look_at_bounds, 1.5);

static _patcherview* full_of_boxes() {
    static _patcherview* const view = new_canvas(10000, 0);
    return view;
}

static void find_box(benchmark::State& state) {
    _patcherview* const view = full_of_boxes();
    for (auto _ : state) {
        // Set back to null in each pass, so that what is handed over below comes from this search.
        _jbox* box = nullptr;
        jpatcher_hittest(view->patcher, view, nullptr, &box, nullptr, 100, 100);
        benchmark::DoNotOptimize(box);
    }
}

// In the grid, (100, 100) is inside box 76: column 1 begins at x = 80 and row 3 at y = 89. As
// boxes don't overlap, at most one rectangle is hit, yet the loop looks at all 10,000.
static void look_at_rects(benchmark::State& state) {
    std::vector<_rect> rects;
    for (const linklistelem* e = jpatcher_boxlist(full_of_boxes()->patcher)->head; e; e = e->next)
        rects.push_back(((_jbox*)e->thing)->patching_rect);
    for (auto _ : state) {
        long hit = 0;
        for (const _rect& r : rects)
            hit += jgraphics_ptinrect({100, 100}, r);
        benchmark::DoNotOptimize(hit);
    }
}
YARDSTICK("find the box under the mouse among 10,000", find_box, "one loop over their places",
          look_at_rects, 2);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
