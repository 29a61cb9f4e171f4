// What a table looks like in both themes: colours at places where nothing else is drawn.
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/ui/tables/support/table.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/patcherview.h"

#include <cmath>

namespace {

class TableLook : public TableTest {
protected:
    // The image is as large as the view, so positions in it are those used for clicks. Filling it
    // first gives places that the view leaves unpainted the colour of the background.
    static juce::Image picture(DataViewComponent& shown) {
        const juce::Image image(juce::Image::RGB, shown.getWidth(), shown.getHeight(), true);
        juce::Graphics g(image);
        g.fillAll(interface_color("inspector_background"_sym));
        shown.paintEntireComponent(g, true);
        return image;
    }

    // Within what mixing and rounding change.
    static testing::AssertionResult same(juce::Colour a, juce::Colour b) {
        // The largest difference of red, green and blue counts, and alpha is ignored: 0x7f against
        // 0x80 is the same, a difference of 3 is not.
        const int worst =
            std::max({std::abs(a.getRed() - b.getRed()), std::abs(a.getGreen() - b.getGreen()),
                      std::abs(a.getBlue() - b.getBlue())});
        return worst <= 2
                   ? testing::AssertionSuccess()
                   : testing::AssertionFailure() << a.toString() << " is not " << b.toString();
    }

    // The top left pixel of the area is taken as the ground, so it must lie beside the letters.
    // Text is there if more than 10 pixels differ clearly from it in brightness, whether lighter
    // or darker.
    static bool has_text(const juce::Image& image, juce::Rectangle<int> area) {
        const juce::Colour ground = image.getPixelAt(area.getX(), area.getY());
        int marks = 0;
        for (int y = area.getY(); y < area.getBottom(); ++y)
            for (int x = area.getX(); x < area.getRight(); ++x)
                marks += std::abs(image.getPixelAt(x, y).getPerceivedBrightness() -
                                  ground.getPerceivedBrightness()) > 0.4f;
        return marks > 10;
    }
};

TEST_F(TableLook, FollowsTheTheme) {
    // Shown under both themes, which proves that colours are not fixed when a table is made.
    Table old({"a", "b"}, 3); // made before the theme changes
    for (const char* theme : {"default", "light"}) {
        SCOPED_TRACE(theme);
        load_theme(theme);
        Table fresh({"a", "b"}, 3);
        for (Table* table : {&old, &fresh}) {
            // The old table comes by twice and has its second section from the first time, so it
            // is made only where it is missing.
            _jdvsection* section = jdataview_getnthsection(table->data, 1);
            if (!section) {
                section = jdataview_newsection(table->data, "More", nullptr, nullptr, 1, 1);
                jdataview_addrowtosection(table->data, section, table->row(9));
                table->texts["a"][9] = "nine";
            }
            jdataview_setheadersolidcolor(table->data, 1);
            DataViewComponent& shown = table->show(view, 250, 200);
            // The header is 22 pixels high and a row 18, so this is y 49, the middle of the second
            // row.
            click(shown, 10, 22 + 18 + 9);
            const juce::Image image = picture(shown);
            save(image, (std::string(theme) + (table == &old ? "-old.png" : ".png")).c_str());

            const juce::Colour stripe = interface_color("refbar_stripe2"_sym),
                               plain = interface_color("inspector_background"_sym),
                               selected = interface_color("inspector_selectedrow"_sym);
            // Both columns end at 200, so at 230 there is only the colour of the row. Row 0 is
            // read at y 31, row 1 at 49.
            const auto at = [&](int row) { return image.getPixelAt(230, 22 + 18 * row + 9); };
            EXPECT_TRUE(same(at(0), stripe));
            // Full colour with the keyboard's focus, half mixed with the background without it:
            // either will do here.
            EXPECT_TRUE(same(at(1), selected) ||
                        same(at(1), plain.interpolatedWith(selected, 0.5f)));
            EXPECT_TRUE(same(at(2), stripe));
            // Place 3 is the header of the second section, and 4 its only row. Below that the
            // stripes go on without rows.
            EXPECT_TRUE(same(at(3), interface_color("inspector_header_background"_sym)));
            EXPECT_TRUE(same(at(4), stripe));
            EXPECT_TRUE(same(at(5), plain)); // below the last row
            EXPECT_TRUE(same(at(6), stripe));
            // The header of the columns, the first row, the selected row and the header of the
            // section, at y 2, 23, 41 and 78.
            for (const int y : {2, 22 + 1, 22 + 18 + 1, 22 + 3 * 18 + 2})
                EXPECT_TRUE(has_text(image, {3, y, 90, 16})) << y;
            // The same patcher view is used for the next table, so this one has to leave it first.
            table->hide(view);
            table->close_windows();
        }
    }
}

TEST_F(TableLook, DimsTheSelectionWithoutTheKeyboard) {
    Table table({"a"}, 3);
    const _jrgba white{1, 1, 1, 1}, black{0, 0, 0, 1};
    // White for the selection and black for the row under it can't be mistaken for each other or
    // for a colour of the theme in between.
    jdataview_setselectcolor(table.data, &white);
    jdataview_setrowcolor1(table.data, &black);
    DataViewComponent& shown = table.show(view);
    jdataview_selectcell(table.data, "a"_sym, table.row(2));
    shown.giveAwayKeyboardFocus();
    // The pixel lies right of the column, in the middle of row 2: 22 + 18 + 9 = 49.
    EXPECT_TRUE(same(
        picture(shown).getPixelAt(280, 49),
        interface_color("inspector_background"_sym).interpolatedWith(juce::Colours::white, 0.5f)));
    shown.getListBox()->grabKeyboardFocus();
    EXPECT_TRUE(same(picture(shown).getPixelAt(280, 49), juce::Colours::white));
    // Now the table no longer paints the selection itself, so the black of the row shows although
    // the row is still selected.
    jdataview_setcustomselectcolor(table.data, 1);
    EXPECT_TRUE(same(picture(shown).getPixelAt(280, 49), juce::Colours::black));
}

TEST_F(TableLook, ShowsColoursOverBlackAndWhite) {
    for (const char* theme : {"default", "light"}) {
        load_theme(theme);
        Table table({"color"}, 2);
        table.components["color"] = JCOLUMN_COMPONENT_COLOR;
        table.values["color"][1] = {float_atom(0), float_atom(1), float_atom(0)};
        // The fourth number is the alpha: this green is half transparent, the one above has none
        // and is opaque.
        table.values["color"][2] = {float_atom(0), float_atom(1), float_atom(0), float_atom(0.5)};
        DataViewComponent& shown = table.show(view);
        const juce::Image image = picture(shown);
        EXPECT_TRUE(same(image.getPixelAt(50, 31), juce::Colour(0xff00ff00)));
        // Row 2 reaches from y 40 to 58. Its upper left lies over black, where half of green 255
        // leaves about 0x80; its lower right lies over white, where red and blue rise to 0x80 and
        // green stays full.
        EXPECT_TRUE(same(image.getPixelAt(20, 45), juce::Colour(0xff008000)));
        EXPECT_TRUE(same(image.getPixelAt(80, 53), juce::Colour(0xff80ff80)));

        // The minimum is lowered before the width, so that 45 is allowed. The places to look at
        // move with the narrower cell, to 12 and 33.
        jcolumn_setminwidth(table.column("color"), 40);
        jcolumn_setwidth(table.column("color"), 45);
        const juce::Image narrow = picture(shown);
        EXPECT_TRUE(same(narrow.getPixelAt(12, 45), juce::Colour(0xff008000)));
        EXPECT_TRUE(same(narrow.getPixelAt(33, 53), juce::Colour(0xff80ff80)));
    }
}

// The client paints with the context that the patcher view has meanwhile.
struct painter {
    object header;
};

TEST_F(TableLook, LetsClientsPaintCells) {
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("cellpainter", nullptr, nullptr, sizeof(painter), nullptr, 0);
        // The plus turns the lambda into a plain function pointer, which can be cast to `method`.
        // It fills only the right half of the cell, so the left half still shows the background
        // from `getcellcolor`.
        const auto paint = +[](painter*, void* shownIn, symbol*, void* row, long selected,
                               long index, double width, double height) {
            t_jgraphics* const g = patcherview_get_jgraphics(shownIn);
            jgraphics_set_source_rgba(g, selected, index, 1, 1);
            jgraphics_rectangle_fill_fast(g, width / 2, 0, width / 2, height);
        };
        const auto background = +[](painter*, symbol*, void*, long odd, _jrgba* color) {
            *color = {(double)odd, 1, 0, 1};
        };
        class_addmethod(made, (method)paint, "paintcell", ATYPE_CANT, 0);
        class_addmethod(made, (method)background, "getcellcolor", ATYPE_CANT, 0);
        return made;
    }();
    Table table({"a"}, 2);
    void* const client = object_alloc(c);
    jdataview_setclient(table.data, client);
    jcolumn_setcustompaint(table.column("a"), "paintcell"_sym);
    // The constructor of `Table` named a message for components, which this client doesn't have.
    jcolumn_setrowcomponentmsg(table.column("a"), nullptr);
    jdataview_setdrawgrid(table.data, 0);
    DataViewComponent& shown = table.show(view);
    const juce::Image image = picture(shown);
    // The left half is green in row 0 and yellow in row 1, where `odd` adds red. The right half is
    // blue, then cyan, as the index adds green. Neither row is selected, so red stays 0 there.
    EXPECT_TRUE(same(image.getPixelAt(20, 31), juce::Colour(0xff00ff00)));
    EXPECT_TRUE(same(image.getPixelAt(70, 31), juce::Colour(0xff0000ff)));
    EXPECT_TRUE(same(image.getPixelAt(20, 49), juce::Colour(0xffffff00)));
    EXPECT_TRUE(same(image.getPixelAt(70, 49), juce::Colour(0xff00ffff)));
    EXPECT_TRUE(same(image.getPixelAt(150, 49), interface_color("inspector_background"_sym)));
    // The context exists only while cells are painted.
    EXPECT_EQ(patcherview_get_jgraphics(view), nullptr);
    // The table must not keep a client that is about to be freed, and gets back the one that
    // `~Table` expects.
    jdataview_setclient(table.data, table.client);
    object_free(client);
}

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
