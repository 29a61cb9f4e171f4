// What the pen draws, looked up in the pixels.
#include "tests/support/kernel.h"
#include "zub/quickdraw.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <string>

namespace {

// Gives each test a transparent square of 10 by 10 pixels and a pen on it. The qd_ calls name no
// context: they draw with the pen that qd_new() made current, and seen() turns the pixels into
// text to compare.
class QuickDraw : public KernelTest {
protected:
    static constexpr long size = 10;

    t_jsurface* surface = nullptr;
    t_jgraphics* g = nullptr;

    void SetUp() override {
        KernelTest::SetUp();
        surface = jgraphics_image_surface_create(SURFACE_ARGB, size, size);
        g = jgraphics_create(surface);
        qd_new(g);
    }
    void TearDown() override {
        // The context goes before the surface that it draws on.
        jgraphics_destroy(g);
        jgraphics_surface_destroy(surface);
        KernelTest::TearDown();
    }

    // A row for each line of pixels: # black, . nothing, + anything between.
    std::string seen() const {
        // Each row is followed by a blank, the last one too, so pixel x, y stands at y * 11 + x
        // and the whole has 110 characters.
        std::string rows;
        for (long y = 0; y < size; ++y, rows += ' ')
            for (long x = 0; x < size; ++x) {
                _jrgba c;
                jgraphics_image_surface_get_pixel(surface, x, y, &c);
                // Solid white counts as + too, since only solid pixels without red are taken for
                // black.
                rows += c.alpha == 0 ? '.' : c.alpha == 1 && c.red == 0 ? '#' : '+';
            }
        return rows;
    }
};

} // namespace

TEST_F(QuickDraw, DrawsWholePixels) {
    // The rows are what seen() should give, with ? where a curve makes the value depend on
    // smoothing.
    const struct {
        const char* name;
        std::function<void()> draw;
        const char* rows;
    } cases[] = {
        {"a line has both its ends", [] { qd_LineSegment(2, 1, 6, 1); },
         ".......... ..#####... .......... .......... .......... .......... .......... .......... "
         ".......... .......... "},
        {"the pen hangs to the right and below",
         [] {
             // The path runs from row 6 up to row 2, and the pen reaches two columns to the right
             // and three rows down: columns 4 and 5, rows 2 to 8.
             qd_PenSize(2, 3);
             qd_MoveTo(4, 6);
             qd_Line(0, -4);
         },
         ".......... .......... ....##.... ....##.... ....##.... ....##.... ....##.... ....##.... "
         "....##.... .......... "},
        {"frames lie inside",
         [] {
             // The order is top, left, bottom, right, so this covers rows 1 to 6 and columns 1 to
             // 7. The pen's width of 2 shows in the sides, its height of 1 above and below.
             const qd_rect r{1, 1, 7, 8};
             qd_PenSize(2, 1);
             qd_FrameRect(&r);
         },
         ".......... .#######.. .##...##.. .##...##.. .##...##.. .##...##.. .#######.. .......... "
         ".......... .......... "},
        {"erasing lays the background",
         [] {
             // The erased part comes out as +: the background covers the black and isn't
             // transparent.
             const qd_rect all{0, 0, 10, 10}, r{1, 1, 9, 9};
             qd_PaintRect(&all);
             qd_EraseRect(&r);
         },
         "########## #++++++++# #++++++++# #++++++++# #++++++++# #++++++++# #++++++++# #++++++++# "
         "#++++++++# ########## "},
        {"polygons appear when they are painted, with holes where they cross",
         [] {
             qd_poly* const poly = qd_OpenPoly();
             // Two squares, from 1 to 8 and from 3 to 6, drawn the same way round. The inner one
             // stays empty only if crossings are counted as even or odd.
             for (const short edge : {1, 3}) {
                 qd_MoveTo(edge, edge);
                 qd_LineTo((short)(9 - edge), edge);
                 qd_LineTo((short)(9 - edge), (short)(9 - edge));
                 qd_LineTo(edge, (short)(9 - edge));
                 qd_LineTo(edge, edge);
             }
             qd_ClosePoly();
             qd_PaintPoly(poly);
             qd_KillPoly(poly);
         },
         ".......... .#######.. .#######.. .##...##.. .##...##.. .##...##.. .#######.. .#######.. "
         ".......... .......... "},
        {"regions are framed within their outline",
         [] {
             const qd_rect r{2, 2, 8, 8};
             qd_region* const region = qd_OpenRgn();
             // Between opening and closing, the frame becomes the outline of the region and isn't
             // drawn. The pen is set afterwards and counts for qd_FrameRgn() alone.
             qd_FrameRect(&r);
             qd_CloseRgn(region);
             qd_PenSize(2, 1);
             qd_FrameRgn(region);
             qd_DisposeRgn(region);
         },
         ".......... .......... ..######.. ..##..##.. ..##..##.. ..##..##.. ..##..##.. ..######.. "
         ".......... .......... "},
        {"rectangles with halves of pixels",
         [] {
             // The right edge at 4.5 covers half of column 4, which gives the +. The second one
             // has the same top and bottom and leaves nothing.
             const qd_trect r{1, 2, 3, 4.5}, turned{5, 5, 5, 9};
             qd_PaintTRect(&r);
             qd_PaintTRect(&turned);
         },
         ".......... ..##+..... ..##+..... .......... .......... .......... .......... .......... "
         ".......... .......... "},
        {"rounded ones",
         [] {
             const qd_rect r{1, 1, 9, 9};
             qd_PaintRoundRect(&r, 4, 4);
         },
         ".......... .??####??. .?######?. .########. .########. .########. .########. .?######?. "
         ".??####??. .......... "},
        {"their frames are as thick at the corners",
         [] {
             // The curves are left open by ?, while the dots between them make sure that the
             // middle stays free and the # that the sides are two pixels thick.
             const qd_rect r{0, 0, 10, 10};
             qd_PenSize(2, 2);
             qd_FrameRoundRect(&r, 8, 8);
         },
         ".???##???. ??######?? ?#??..??#? ?#?....?#? ##......## ##......## ?#?....?#? ?#??..??#? "
         "??######?? .???##???. "},
        {"ovals",
         [] {
             const qd_rect r{1, 0, 9, 10};
             qd_PenSize(2, 2);
             qd_FrameOval(&r);
         },
         ".......... .????????. ??######?? ?#??????#? ?#?....?#? ?#?....?#? ?#??????#? ??######?? "
         ".????????. .......... "},
        {"the lines of polygons, as thick as the pen",
         [] {
             qd_poly* const poly = qd_OpenPoly();
             qd_MoveTo(1, 1);
             // Moves the start to 2, 1 without a line, so column 1 stays empty.
             qd_Move(1, 0);
             qd_LineTo(7, 1);
             qd_LineTo(7, 6);
             qd_ClosePoly();
             // Set after the polygon was closed, so the pen at the time of framing decides. It
             // reaches one row further down: the line ending in row 6 fills row 7 too. Nothing
             // joins the last point to the first.
             qd_PenSize(1, 2);
             qd_FramePoly(poly);
             qd_KillPoly(poly);
         },
         ".......... ..######.. ..######.. .......#.. .......#.. .......#.. .......#.. .......#.. "
         ".......... .......... "},
        {"regions hold several shapes",
         [] {
             const qd_rect a{1, 1, 4, 4}, b{5, 5, 9, 7};
             qd_region* const region = qd_OpenRgn();
             qd_FrameRect(&a);
             qd_FrameRect(&b);
             qd_CloseRgn(region);
             qd_PaintRgn(region);
             qd_DisposeRgn(region);
         },
         ".......... .###...... .###...... .###...... .......... .....##... .....##... .....##... "
         ".....##... .......... "},
        {"nothing",
         [] {
             // Bottom and right lie before top and left, which counts as empty and isn't turned
             // round. A null rectangle and a pen without size draw nothing either.
             const qd_rect turned{8, 8, 2, 2};
             qd_PaintRect(&turned);
             qd_PaintOval(&turned);
             qd_FrameArc(&turned, 0, 90);
             qd_PaintRect(nullptr);
             qd_PenSize(0, 0);
             qd_LineTo(9, 9);
         },
         ".......... .......... .......... .......... .......... .......... .......... .......... "
         ".......... .......... "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        jgraphics_image_surface_clear(surface, 0, 0, size, size);
        // Puts back the pen and colours that the case before has changed, so the cases don't
        // depend on their order.
        qd_initialize();
        c.draw();
        std::string found = seen();
        for (size_t i = 0; i < found.size(); ++i)
            if (c.rows[i] == '?') // an edge of something round
                found[i] = '?';
        EXPECT_EQ(found, c.rows);
    }
}

TEST_F(QuickDraw, CountsAnglesFromTheTop) {
    const qd_rect r{0, 0, 10, 10};
    const auto at = [this](long x, long y) { return seen()[y * (size + 1) + x]; };
    // A quarter from the top clockwise, thus the upper right one; the two other pixels lie to the
    // left of the middle and below it.
    qd_PaintArc(&r, 0, 90);
    EXPECT_EQ(at(6, 2), '#');
    EXPECT_EQ(at(3, 2), '.');
    EXPECT_EQ(at(6, 7), '.');
    qd_PaintArc(&r, 0, -90); // the other way round
    EXPECT_EQ(at(3, 2), '#');
    // From the right to the bottom. The frame follows the curve alone: 8, 7 lies at the rim, while
    // 6, 6 near the middle stays empty, so no lines run to the centre.
    qd_FrameArc(&r, 90, 90);
    EXPECT_EQ(at(6, 6), '.');
    EXPECT_NE(at(8, 7), '.');
}

TEST_F(QuickDraw, KeepsColoursInBothForms) {
    const qd_color color{65535, 0, 32768};
    _jrgba now;
    qd_color back;
    qd_RGBForeColor(&color);
    qd_GetForeJColor(&now);
    EXPECT_NEAR(now.blue, 0.5, 1e-4);
    qd_GetForeColor(&back);
    EXPECT_EQ(back.blue, color.blue);
    qd_SetCPixel(3, 4, &color);
    qd_GetCPixel(3, 4, &back);
    EXPECT_EQ(back.red, 65535);
    // The surface keeps a byte for each channel, and one step of it is 65535 / 255 = 257.
    EXPECT_NEAR(back.blue, 32768, 257);

    const qd_color half{32768, 32768, 32768};
    const qd_rect r{0, 0, 1, 1};
    // The operation colour acts as opacity here: a half of it makes solid paint half transparent.
    qd_OpColor(&half);
    qd_PaintRect(&r);
    jgraphics_image_surface_get_pixel(surface, 0, 0, &now);
    EXPECT_NEAR(now.alpha, 0.5, 0.01);
}

TEST_F(QuickDraw, TellsWhatItIsToldToDrawWith) {
    const qd_color color{1000, 2000, 3000};
    const _jrgba jcolor{0.25, 0.5, 0.75, 0.5};
    const struct {
        void (*set)(const qd_color* color);
        void (*get)(qd_color* color);
        void (*setj)(const _jrgba* color);
        void (*getj)(_jrgba* color);
    } colors[] = {{qd_RGBForeColor, qd_GetForeColor, qd_SetForeJColor, qd_GetForeJColor},
                  {qd_RGBBackColor, qd_GetBackColor, qd_SetBackJColor, qd_GetBackJColor},
                  {qd_OpColor, qd_GetPortOpColor, qd_SetOpJColor, qd_GetOpJColor}};
    for (const auto& each : colors) { // each is its own
        qd_color back{};
        each.get(&back);
        // Asked before it is set, which shows that setting the colour in the row before didn't
        // reach this one.
        EXPECT_NE(back.green, color.green);
        each.set(&color);
        each.get(&back);
        EXPECT_TRUE(back.red == 1000 && back.green == 2000 && back.blue == 3000);
        _jrgba now{};
        each.setj(&jcolor);
        each.getj(&now);
        EXPECT_TRUE(jrgba_compare(&now, &jcolor));
    }
    _jrgba now{};
    // The loop left the foreground at an opacity of 0.5, so this also shows that white is solid
    // again.
    qd_White();
    qd_GetForeJColor(&now);
    EXPECT_TRUE(now.red == 1 && now.alpha == 1);
    qd_Black();
    qd_GetForeJColor(&now);
    EXPECT_TRUE(now.blue == 0 && now.alpha == 1);
    qd_BoxcolorIndexForeColor(5);
    uint16_t rgb[3]{};
    palette_getcolor(nullptr, 5, rgb);
    qd_color fore{};
    qd_GetForeColor(&fore);
    EXPECT_TRUE(fore.red == rgb[0] && fore.green == rgb[1] && fore.blue == rgb[2]);

    // Back to a black pen, as the colour from the palette was still set.
    qd_initialize();
    qd_PenSize(4, 4);
    qd_PenNormal();
    // The pen goes to 3, 4 and from there to 5, 3. A line of no length still paints one pixel, and
    // only one, because qd_PenNormal() undid the size of 4.
    qd_MoveTo(3, 4);
    qd_Move(2, -1);
    qd_Line(0, 0);
    qd_point place{};
    qd_GetPenLoc(&place);
    EXPECT_TRUE(place.h == 5 && place.v == 3);
    EXPECT_EQ(seen()[3 * (size + 1) + 5], '#');
    const std::string rows = seen();
    EXPECT_EQ(std::count(rows.begin(), rows.end(), '#'), 1);
}

// A box may paint another one meanwhile, and a plug-in may draw too late.
TEST_F(QuickDraw, PensGoWithTheirContexts) {
    t_jsurface* const other = jgraphics_image_surface_create(SURFACE_ARGB, size, size);
    t_jgraphics* const inner = jgraphics_create(other);
    void* const pen = qd_new(g);
    qd_PenSize(3, 3);
    void* const second = qd_new(inner);
    // Copies from the first pen to the second: the 3 by 3 size set on the first makes a point at
    // 0, 0 reach 2, 2 on the other surface. The outer surface stays empty, as the newest pen is
    // the current one.
    qd_copystate(pen, second);
    qd_LineSegment(0, 0, 0, 0);
    EXPECT_EQ(seen().find('#'), std::string::npos);
    _jrgba c;
    jgraphics_image_surface_get_pixel(other, 2, 2, &c);
    EXPECT_EQ(c.alpha, 1);
    jgraphics_destroy(inner);
    jgraphics_surface_destroy(other);

    // No pen was chosen after the inner context went, so the one of the outer context has to be
    // current again.
    qd_LineSegment(5, 5, 5, 5);
    EXPECT_NE(seen().find('#'), std::string::npos);

    jgraphics_image_surface_clear(surface, 0, 0, size, size);
    // A null context leaves no current pen, not even the one before, so the line that follows is
    // lost.
    EXPECT_EQ(qd_new(nullptr), nullptr);
    qd_LineSegment(5, 5, 9, 9);
    EXPECT_EQ(seen().find('#'), std::string::npos);
}

TEST_F(QuickDraw, ReckonsWithRectangles) {
    qd_rect r;
    // Takes left, top, right, bottom, unlike the fields of the record, which begin with top.
    qd_SetRect(&r, 1, 2, 11, 22);
    qd_OffsetRect(&r, 32767, 0); // no wrap to the other side
    EXPECT_EQ(r.right, 32767);
    qd_SetRect(&r, 1, 2, 11, 22);
    // Gives left 3, top 5, right 9 and bottom 19. The left and top edges belong to the rectangle,
    // the right one doesn't, as the two points below show.
    qd_InsetRect(&r, 2, 3);
    EXPECT_EQ(r.left, 3);
    EXPECT_EQ(r.bottom, 19);
    qd_trect wide;
    qd_RectToTRect(&r, &wide);
    EXPECT_TRUE(qd_TPtInTRect({3, 5}, &wide));
    EXPECT_FALSE(qd_TPtInTRect({9, 5}, &wide));
    qd_trect moved = wide;
    qd_OffsetTRect(&moved, 0.5, 2);
    EXPECT_FALSE(qd_EqualTRect(&moved, &wide));
    // After the shift the sides are 3.5, 7, 9.5 and 21, and the inset takes 1 from left and right
    // and 2 from top and bottom.
    qd_InsetTRect(&moved, 1, 2);
    EXPECT_TRUE(moved.left == 4.5 && moved.top == 9 && moved.right == 8.5 && moved.bottom == 19);
    qd_OffsetTRect(&moved, -1.5, -2);
    qd_InsetTRect(&moved, 0, -2);
    EXPECT_TRUE(moved.left == wide.left && moved.right == 7 && moved.top == wide.top);
    qd_TRectToRect(&moved, &r);
    EXPECT_TRUE(r.top == 5 && r.left == 3 && r.bottom == 19 && r.right == 7);
    // Left and right meet at 5, so nothing is left and the other sides become 0 as well.
    qd_InsetTRect(&moved, 2, 0);
    EXPECT_EQ(moved.bottom, 0) << "empty";
    // Moves the rectangle to the origin and keeps its size: from 3 to 9 becomes from 0 to 6.
    qd_TRectToRectZero(&wide, &r);
    EXPECT_EQ(r.right, 6);
    EXPECT_EQ(r.top, 0);
    qd_InsetRect(&r, 3, 0);
    EXPECT_EQ(r.bottom, 0) << "empty";
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
