// What a preset shows of the slot under the mouse.
#include "tests/view/support/view.h"

using HoveredPresets = ViewTest;

// The area in which they differ, between two columns of pixels.
static juce::Rectangle<int> difference(const juce::Image& a, const juce::Image& b, int from,
                                       int to) {
    juce::Rectangle<int> area;
    for (int y = 0; y < a.getHeight(); ++y)
        for (int x = from; x < to; ++x)
            if (a.getPixelAt(x, y) != b.getPixelAt(x, y)) {
                const juce::Rectangle<int> pixel(x, y, 1, 1);
                area = area.isEmpty() ? pixel : area.getUnion(pixel);
            }
    return area;
}

TEST_F(HoveredPresets, NumberTheSlotUnderTheMouse) {
    _jpatcher* const p = new_patcher();
    new_box(p, "preset", R"({"patching_rect": [20, 30, 148, 28]})"); // 12 columns, 2 rows
    _patcherview* const view = show(p);
    patcherview_set_locked(view, 1);
    const juce::Image before = paint(view);
    constexpr int pitch = 12, margin = 4, side = 8;
    const auto over = [&](int column, int row) {
        move(view, 20 + margin + column * pitch + side / 2, 30 + margin + row * pitch + side / 2);
        return paint(view);
    };
    const juce::Image first = over(0, 1), last = over(11, 1);
    for (const int column : {0, 5, 11}) {
        SCOPED_TRACE(column);
        const bool atend = column == 11;
        const juce::Rectangle<int> area =
            difference(over(column, 0), atend ? first : last, atend ? 70 : 0, atend ? 400 : 110);
        const int left = 20 + margin + column * pitch;
        EXPECT_EQ(atend ? area.getRight() - side : area.getX(), left);
        EXPECT_GT(area.getWidth(), side + 5); // the number stands beside it, in the box
        EXPECT_TRUE(juce::Rectangle<int>(20, 30, 148, 28).contains(area)) << area.toString();
    }
    move(view, 300, 200);
    EXPECT_TRUE(difference(paint(view), before, 0, 400).isEmpty());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
