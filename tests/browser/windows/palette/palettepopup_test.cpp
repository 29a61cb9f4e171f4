#include "browser/windows/palette/palettepopup.h"
#include "kernel/object/symbol_literal.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/typedmess.h"

namespace {

class Palette : public ViewTest {
protected:
    // A picture tells the palette what the mouse does with it.
    static void point(void* palette, const char* what, const char* classname) {
        _jbox* const picture =
            new_box(palette_patcher(palette), "svgcolor",
                    (std::string(R"({"dataname": ")") + classname + "\"}").c_str());
        object_method(palette, "notify"_sym, nullptr, gensym(what), picture, nullptr);
        object_free(picture);
    }
    static _jpatcher* palette_patcher(void* palette) {
        return (_jpatcher*)((object**)((object*)palette + 1))[0];
    }
};

} // namespace

TEST(PaletteLayout, FillsRowsEvenly) {
    const struct {
        int categories, icons, most;
        int rows, columns;
        double width, height;
    } cases[] = {
        {0, 0, 0, 0, 17, 560, 49},    {1, 5, 5, 1, 5, 240, 81},     {1, 12, 12, 1, 12, 400, 81},
        {1, 17, 17, 1, 17, 560, 81},  {1, 18, 18, 2, 17, 560, 113}, {1, 30, 30, 2, 15, 496, 113},
        {1, 46, 46, 3, 16, 528, 145}, {4, 3, 12, 1, 12, 400, 114},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.icons);
        const palettelayout made = palette_layout(c.categories, c.icons, c.most);
        EXPECT_EQ(made.rows, c.rows);
        EXPECT_EQ(made.columns, c.columns);
        EXPECT_EQ(made.width, c.width);
        EXPECT_EQ(made.height, c.height);
        EXPECT_GE(made.rows * made.columns, c.icons);
    }
}

TEST_F(Palette, InsertsWhatIsClickedAsOneStep) {
    if (!runs_on_display())
        return;
    _jpatcher* const p = new_patcher();
    _patcherview* const view = show(p);
    patcherview_set_locked(view, 0);
    void* const palette = object_new("box"_sym, "palettepopup"_sym);
    ASSERT_NE(palette, nullptr);
    object_method(palette, "open"_sym, view, "objectpalette"_sym);
    ASSERT_NE(palette_patcher(palette), nullptr);
    point(palette, "mouseenter", "viewbox");
    EXPECT_EQ(jpatcher_get_count(p), 0);
    point(palette, "mouseup", "viewbox");
    EXPECT_EQ(jpatcher_get_count(p), 1);
    point(palette, "mouseup", "pack"); // no face of its own: it stands in an object box
    ASSERT_EQ(jpatcher_get_count(p), 2);
    std::string classes;
    for (void* box = jpatcher_get_firstobject(p); box; box = jbox_get_nextobject(box))
        classes += std::string(object_classname(jbox_get_object(box))->name) + " ";
    EXPECT_NE(classes.find("pack"), std::string::npos) << classes;
    object_free(palette);
}

// While it is open, nobody else gets the keys.
TEST_F(Palette, LeavesTheKeysToBoxesThatAwaitText) {
    if (!runs_on_display())
        return;
    _patcherview* const view = show(new_patcher());
    patcherview_set_locked(view, 0);
    void* const palette = object_new("box"_sym, "palettepopup"_sym);
    object_method(palette, "open"_sym, view, "objectpalette"_sym);
    point(palette, "mouseup", "toggle");
    EXPECT_EQ(juce::Component::getNumCurrentlyModalComponents(), 1);
    point(palette, "mouseup", "comment");
    EXPECT_EQ(juce::Component::getNumCurrentlyModalComponents(), 0);
    object_free(palette);
}

// Typed into a patcher by somebody.
TEST_F(Palette, LivesWithoutAnOwner) {
    void* const palette = object_new("box"_sym, "palettepopup"_sym);
    object_method(palette, "clickscreen_mousedown"_sym, nullptr);
    object_free(palette);
    object_free(object_new("box"_sym, "webtest"_sym));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
