// What the pen draws, looked up in the pixels.
#include "tests/support/kernel.h"
#include "zub/quickdraw.h"

#include <functional>
#include <memory>
#include <string>

namespace {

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
        jgraphics_destroy(g);
        jgraphics_surface_destroy(surface);
        KernelTest::TearDown();
    }

    // A row for each line of pixels: # black, . nothing, + anything between.
    std::string seen() const {
        std::string rows;
        for (long y = 0; y < size; ++y, rows += ' ')
            for (long x = 0; x < size; ++x) {
                _jrgba c;
                jgraphics_image_surface_get_pixel(surface, x, y, &c);
                rows += c.alpha == 0 ? '.' : c.alpha == 1 && c.red == 0 ? '#' : '+';
            }
        return rows;
    }
};

} // namespace

TEST_F(QuickDraw, DrawsWholePixels) {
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
             qd_PenSize(2, 3);
             qd_MoveTo(4, 6);
             qd_Line(0, -4);
         },
         ".......... .......... ....##.... ....##.... ....##.... ....##.... ....##.... ....##.... "
         "....##.... .......... "},
        {"frames lie inside",
         [] {
             const qd_rect r{1, 1, 7, 8};
             qd_PenSize(2, 1);
             qd_FrameRect(&r);
         },
         ".......... .#######.. .##...##.. .##...##.. .##...##.. .##...##.. .#######.. .......... "
         ".......... .......... "},
        {"erasing lays the background",
         [] {
             const qd_rect all{0, 0, 10, 10}, r{1, 1, 9, 9};
             qd_PaintRect(&all);
             qd_EraseRect(&r);
         },
         "########## #++++++++# #++++++++# #++++++++# #++++++++# #++++++++# #++++++++# #++++++++# "
         "#++++++++# ########## "},
        {"polygons appear when they are painted, with holes where they cross",
         [] {
             qd_poly* const poly = qd_OpenPoly();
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
             qd_FrameRect(&r);
             qd_CloseRgn(region);
             qd_PenSize(2, 1);
             qd_FrameRgn(region);
             qd_DisposeRgn(region);
         },
         ".......... .......... ..######.. ..##..##.. ..##..##.. ..##..##.. ..##..##.. ..######.. "
         ".......... .......... "},
        {"nothing",
         [] {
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
        qd_initialize();
        c.draw();
        EXPECT_EQ(seen(), c.rows);
    }
}

TEST_F(QuickDraw, CountsAnglesFromTheTop) {
    const qd_rect r{0, 0, 10, 10};
    const auto at = [this](long x, long y) { return seen()[y * (size + 1) + x]; };
    qd_PaintArc(&r, 0, 90);
    EXPECT_EQ(at(6, 2), '#');
    EXPECT_EQ(at(3, 2), '.');
    EXPECT_EQ(at(6, 7), '.');
    qd_PaintArc(&r, 0, -90); // the other way round
    EXPECT_EQ(at(3, 2), '#');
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
    EXPECT_NEAR(back.blue, 32768, 257);

    const qd_color half{32768, 32768, 32768};
    const qd_rect r{0, 0, 1, 1};
    qd_OpColor(&half);
    qd_PaintRect(&r);
    jgraphics_image_surface_get_pixel(surface, 0, 0, &now);
    EXPECT_NEAR(now.alpha, 0.5, 0.01);
}

// A box may paint another one meanwhile, and a plug-in may draw too late.
TEST_F(QuickDraw, PensGoWithTheirContexts) {
    t_jsurface* const other = jgraphics_image_surface_create(SURFACE_ARGB, size, size);
    t_jgraphics* const inner = jgraphics_create(other);
    void* const pen = qd_new(g);
    qd_PenSize(3, 3);
    void* const second = qd_new(inner);
    qd_copystate(pen, second);
    qd_LineSegment(0, 0, 0, 0);
    EXPECT_EQ(seen().find('#'), std::string::npos);
    _jrgba c;
    jgraphics_image_surface_get_pixel(other, 2, 2, &c);
    EXPECT_EQ(c.alpha, 1);
    jgraphics_destroy(inner);
    jgraphics_surface_destroy(other);

    qd_LineSegment(5, 5, 5, 5);
    EXPECT_NE(seen().find('#'), std::string::npos);

    jgraphics_image_surface_clear(surface, 0, 0, size, size);
    EXPECT_EQ(qd_new(nullptr), nullptr);
    qd_LineSegment(5, 5, 9, 9);
    EXPECT_EQ(seen().find('#'), std::string::npos);
}

TEST_F(QuickDraw, ReckonsWithRectangles) {
    qd_rect r;
    qd_SetRect(&r, 1, 2, 11, 22);
    qd_OffsetRect(&r, 32767, 0); // no wrap to the other side
    EXPECT_EQ(r.right, 32767);
    qd_SetRect(&r, 1, 2, 11, 22);
    qd_InsetRect(&r, 2, 3);
    EXPECT_EQ(r.left, 3);
    EXPECT_EQ(r.bottom, 19);
    qd_trect wide;
    qd_RectToTRect(&r, &wide);
    EXPECT_TRUE(qd_TPtInTRect({3, 5}, &wide));
    EXPECT_FALSE(qd_TPtInTRect({9, 5}, &wide));
    qd_TRectToRectZero(&wide, &r);
    EXPECT_EQ(r.right, 6);
    EXPECT_EQ(r.top, 0);
    qd_InsetRect(&r, 3, 0);
    EXPECT_EQ(r.bottom, 0) << "empty";
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
