// Cells of a grid without ends: each keeps its own value, wherever it lies.
#include "patcher/cords/celltable.h"

#include <gtest/gtest.h>

#include <set>
#include <utility>

TEST(CellTable, KeepsEachCellApart) {
    const int64_t places[] = {-524'288, -65'537, -9, -8, -1, 0, 1, 7, 8, 15, 64, 65'536, 524'288};
    CellTable<int64_t> cells;
    // No two pairs of these places give the same number, so cells that share storage by mistake
    // give themselves away.
    const auto number = [](int64_t x, int64_t y) { return x * 1'000'003 + y; };
    for (const int64_t y : places)
        for (const int64_t x : places)
            cells.at(x, y) = number(x, y);
    // Read only after all is written, and in the other order, so a later square that overwrote an
    // earlier one is noticed.
    for (const int64_t x : places)
        for (const int64_t y : places)
            EXPECT_EQ(cells.at(x, y), number(x, y)) << x << " " << y;
    // The cell lies in the same square as 0,0 and 7,7, so memory for it is already there, and it
    // must still have begun as zero.
    EXPECT_EQ(cells.at(3, 3), 0) << "nobody has set it";
}

TEST(CellTable, FillsEachSquareOnce) {
    using place = std::pair<int64_t, int64_t>;
    std::set<place> filled;
    CellTable<place> cells;
    const auto fill = [&](place* square, int64_t left, int64_t top) {
        EXPECT_TRUE(filled.insert({left, top}).second) << left << " " << top;
        for (int64_t row = 0; row < 8; ++row)
            for (int64_t column = 0; column < 8; ++column)
                square[row * 8 + column] = {left + column, top + row};
    };
    for (int64_t y = -11; y < 11; ++y)
        for (int64_t x = -10; x < 19; ++x)
            EXPECT_EQ(cells.at(x, y, fill), place(x, y));
    // Squares have 8 cells a side: the rows -11 to 10 touch tops -16 to 8, which is 4, the columns
    // -10 to 18 touch lefts -16 to 16, which is 5.
    EXPECT_EQ(filled.size(), 20u);
    EXPECT_TRUE(filled.contains({-16, -16}));
    EXPECT_TRUE(filled.contains({16, 8}));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
