/*
 * Checks when the grid can be seen, by painting one view with gridvisible off and then on and
 * looking for a pixel that differs.
 */
#include "kernel/object/symbol_literal.h"
#include "tests/view/support/view.h"
#include "zub/attr.h"
#include "zub/object.h"

namespace {

struct CanvasGrid : ViewTest {
    // Leaves gridvisible at 1. It stops at the first difference, so even a single dot counts as a
    // grid.
    static bool changes(_patcherview* view) {
        object_attr_setchar(view, "gridvisible"_sym, 0);
        const juce::Image without = paint(view);
        object_attr_setchar(view, "gridvisible"_sym, 1);
        const juce::Image with = paint(view);
        for (int y = 0; y < with.getHeight(); ++y)
            for (int x = 0; x < with.getWidth(); ++x)
                if (with.getPixelAt(x, y) != without.getPixelAt(x, y))
                    return true;
        return false;
    }
};

// While one edits, and unless so many dots would be a grey surface.
TEST_F(CanvasGrid, IsSeenWhereItHelps) {
    _patcherview* const view = show(new_patcher(), 200, 200);
    const struct {
        char locked;
        double zoom;
        bool seen;
    } cases[] = {{0, 1, true}, {1, 1, false}, {0, 0.25, false}};
    // The view is used again for the next case, so both attributes are set each time and nothing
    // is left over from the case before.
    for (const auto& [locked, zoom, seen] : cases) {
        object_attr_setchar(view, "locked"_sym, locked);
        object_attr_setfloat(view, "zoomfactor"_sym, zoom);
        EXPECT_EQ(changes(view), seen) << "locked: " << (int)locked << ", zoom: " << zoom;
    }
    object_free(view);
}

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
