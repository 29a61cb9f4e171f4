/*
 * Checks when the cached drawing of a box, its layer, has to be made anew: the first time, at
 * another zoom, and after it was invalidated or removed. Starting a layer gives a context only if
 * drawing is needed; painting then puts the layer on the view's current surface. Since each pass
 * offers a colour of its own, the colour found on the surface tells whether old or new content was
 * shown.
 */
#include "tests/view/support/view.h"

using Layers = ViewTest;

TEST_F(Layers, AreDrawnAgainOnlyWhenTheyMust) {
    _jpatcher* const patcher = new_patcher();
    _jbox* const box =
        new_box(patcher, "viewbox", R"({"id": "obj-1", "patching_rect": [10, 10, 20, 10]})");
    _patcherview* const view = show(patcher);
    t_jsurface* const s = jgraphics_image_surface_create(SURFACE_ARGB, 80, 40);
    symbol* const name = gensym("back");
    // "drawn" or "kept", and the colour that is painted.
    const auto paint = [&](double zoom, const _jrgba& color) {
        t_jgraphics* const g = jgraphics_create_zoomed(s, zoom);
        patcherview_set_jgraphics(view, g);
        t_jgraphics* const layer = jbox_start_layer(box, view, name);
        // A null context means that the layer is still good, and then it must not be ended either.
        if (layer) {
            jgraphics_set_source_jrgba(layer, &color);
            jgraphics_rectangle_fill_fast(layer, 0, 0, 20, 10);
            jbox_end_layer(box, view, name);
        }
        jbox_paint_layer(box, view, name);
        // The view lets go of the context before it is destroyed.
        patcherview_set_jgraphics(view, nullptr);
        jgraphics_destroy(g);
        _jrgba corner;
        // Reads the last pixel of the 20 by 10 box, 19, 9 at zoom 1 and 39, 19 at zoom 2, so a
        // layer that is too small is noticed.
        jgraphics_image_surface_get_pixel(s, (long)(20 * zoom) - 1, (long)(10 * zoom) - 1, &corner);
        return std::string(layer ? "drawn" : "kept") + (corner.red == 1 ? " red" : " blue");
    };
    const _jrgba red{1, 0, 0, 1}, blue{0, 0, 1, 1};
    EXPECT_EQ(paint(1, red), "drawn red");
    EXPECT_EQ(paint(1, blue), "kept red");
    EXPECT_EQ(paint(2, blue), "drawn blue"); // in more pixels
    EXPECT_EQ(paint(2, red), "kept blue");
    jbox_invalidate_layer(box, view, name);
    EXPECT_EQ(paint(2, red), "drawn red");
    jbox_remove_layer(box, view, name);
    // Painting a removed layer, here also without a context in the view, has to be harmless.
    jbox_paint_layer(box, view, name);
    EXPECT_EQ(paint(2, blue), "drawn blue");
    EXPECT_FALSE(jbox_start_layer(nullptr, nullptr, name));
    jgraphics_surface_destroy(s);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
