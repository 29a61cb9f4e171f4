/*
 * Paints a slider while mapping is enabled and checks that a null colour gives the same pixel as
 * red.
 */
#include "kernel/object/symbol_literal.h"
#include "tests/externals/support/externals.h"
#include "tests/support/objects.h"
#include "tests/view/support/view.h"
#include "zub/object.h"
#include "zub/typedmess.h"

using MappingOverlay = ViewTest;

TEST_F(MappingOverlay, IsRedWhenItIsGivenNoColour) {
    start_objects();
    load_external("slider");
    _jpatcher* const p = new_patcher();
    new_box(p, "slider", R"({"patching_rect": [40, 40, 20, 100], "parameter_enable": 1,
                             "varname": "level"})");
    _patcherview* const view = show(p);
    const auto seen = [view](const _jrgba* color) {
        object_method(view, "mappingenabled"_sym, 1L, "key"_sym, color);
        // A point within the slider, which spans 40 to 60 across and 40 to 140 down.
        return paint(view).getPixelAt(50, 60);
    };
    const _jrgba red{1, 0, 0, 1}, blue{0, 0, 1, 1};
    // Without this difference the next line would also pass if no overlay were painted.
    EXPECT_NE(seen(&red), seen(&blue));
    EXPECT_EQ(seen(nullptr), seen(&red));
    object_method(view, "mappingenabled"_sym, 0L, nullptr, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
