/*
 * Checks bitwrap_interp against a slow reckoning of the same result. For random sizes, row gaps
 * and filters, weights() finds what the columns and rows of the source give to one place, and the
 * sum of the source pixels under these weights has to match the pixel that was written. The other
 * tests look at the filters by themselves, at a copy of equal size, and at refusals, which must
 * leave the target as it was.
 */
#include "zub/bitwrap.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <memory>
#include <random>
#include <vector>

namespace {

// Fills new pictures, so that a write into the gaps between rows, or by a refused call, can be
// seen.
constexpr uint8_t untouched = 0xA5;

// Pixels in a block of exactly their size, so that a sanitizer finds every byte read beyond them.
struct Picture {
    Picture(int w, int h, int gap = 0)
        : bytes(new uint8_t[(size_t)(h - 1) * (w * 4 + gap) + w * 4]), record{bytes.get(), w, h,
                                                                              w * 4 + gap, 4, 8,
                                                                              {}} {
        memset(bytes.get(), untouched, size());
    }
    // The last row has no gap behind it: 3 by 2 pixels with a gap of 4 bytes take 16 + 12 = 28
    // bytes.
    size_t size() const { return (size_t)(record.height - 1) * record.rowbytes + record.width * 4; }
    uint8_t* pixel(int x, int y) const { return bytes.get() + (size_t)y * record.rowbytes + x * 4; }

    // Has to stand before record, which is initialised with its address; members are initialised
    // in the order they are declared.
    std::unique_ptr<uint8_t[]> bytes;
    bitwrap record;
};

// A filter that isn't one of the library's. It covers two or three whole steps, so its weights add
// up to 0.8 or 1.2 and not to 1.
double own_filter(double x) {
    return std::abs(x) < 1.25 ? 0.4 : 0;
}

// The support is the distance from the middle beyond which a filter gives nothing; a caller has to
// pass it along with the filter.
const struct {
    bitwrap_filter filter;
    double support;
} filters[] = {
    {bitwrap_filter_filter, 1},   {bitwrap_box_filter, 0.5},   {bitwrap_triangle_filter, 1},
    {bitwrap_bell_filter, 1.5},   {bitwrap_bspline_filter, 2}, {bitwrap_mitchell_filter, 2},
    {bitwrap_lanczos3_filter, 3}, {own_filter, 1.25},
};

// What each place of the source gives to one place of the result, looked for one by one.
std::vector<double> weights(int from, int to, int place, bitwrap_filter filter, double support) {
    std::vector<double> found((size_t)from);
    // The scale below would be 0 here and the middle undefined, so a single place takes the plain
    // average.
    if (to == 1)
        return std::vector<double>((size_t)from, 1.0 / from);
    // The first and last places of both sides fall together: from 5 to 9 the scale is 2, and place
    // 3 lies at 1.5 in the source. A single source pixel gets a huge scale, which puts the middle
    // at practically 0.
    const double scale = from == 1 ? 1e300 : (to - 1.0) / (from - 1), middle = place / scale;
    // When shrinking, the filter is widened and lowered by the same factor, so its area stays.
    // From 9 to 5 the scale is 0.5: a triangle at place 2 reaches from 2 to 6 and gives 0.25, 0.5
    // and 0.25 to 3, 4 and 5.
    const double narrowed = scale < 1 ? scale : 1;
    for (long j = (long)std::ceil(middle - support / narrowed);
         j <= (long)std::floor(middle + support / narrowed); ++j) {
        // Places outside are folded back in. With 4 pixels, -1 becomes 1, but 4 becomes 3, so the
        // last pixel is repeated and the first isn't. A wide filter over a small image may need
        // several folds, hence the loop.
        long inside = j;
        while (inside < 0 || inside >= from)
            inside = inside < 0 ? -inside : 2L * from - inside - 1;
        // Added and not assigned, because folded places meet others.
        found[(size_t)inside] += filter((middle - (double)j) * narrowed) * narrowed;
    }
    return found;
}

} // namespace

TEST(Resampling, GivesWhatTheFilterSays) {
    std::mt19937 random(1);
    for (int run = 0; run < 300; ++run) {
        // Three runs in four have sides up to 12, where the edges matter most; the fourth has up
        // to 150.
        const auto side = [&] { return (int)(random() % (run % 4 ? 12 : 150)) + 1; };
        const Picture from(side(), side(), (int)(random() % 3) * 4);
        const Picture to(side(), side(), (int)(random() % 3) * 4);
        for (size_t i = 0; i < from.size(); ++i)
            from.bytes[i] = (uint8_t)random();
        const auto& [filter, support] = filters[run % std::size(filters)];
        SCOPED_TRACE(testing::Message()
                     << run << ": " << from.record.width << "x" << from.record.height << " to "
                     << to.record.width << "x" << to.record.height);
        ASSERT_EQ(bitwrap_interp(&from.record, &to.record, filter, support), 0);
        for (int check = 0; check < 40; ++check) {
            // The corners first.
            const int x =
                check < 4 ? (check & 1) * (to.record.width - 1) : (int)(random() % to.record.width);
            const int y = check < 4 ? (check >> 1) * (to.record.height - 1)
                                    : (int)(random() % to.record.height);
            const auto across = weights(from.record.width, to.record.width, x, filter, support);
            const auto down = weights(from.record.height, to.record.height, y, filter, support);
            for (int channel = 0; channel < 4; ++channel) {
                double sum = 0;
                for (int j = 0; j < from.record.height; ++j)
                    for (int i = 0; i < from.record.width; ++i)
                        sum += from.pixel(i, j)[channel] * across[(size_t)i] * down[(size_t)j];
                // Rounding to a whole number may be off by 0.5, and the rest is for the
                // arithmetic. Filters with negative parts can push the sum out of the range of a
                // byte, so it is limited first.
                ASSERT_NEAR(to.pixel(x, y)[channel], std::min(std::max(sum, 0.0), 255.0), 0.501)
                    << x << ", " << y;
            }
        }
        for (int y = 0; y < to.record.height - 1; ++y) // between the rows
            for (int i = to.record.width * 4; i < to.record.rowbytes; ++i)
                ASSERT_EQ(to.pixel(0, y)[i], untouched);
    }
}

// So an even area stays even, whatever lies between two pixels.
TEST(Resampling, SharesOutTheWholePixel) {
    for (const auto& [filter, support] : filters) {
        if (filter == own_filter)
            continue;
        SCOPED_TRACE(support);
        // One pixel's width is enough, since the sum over whole steps repeats after it.
        for (double x = -0.5; x < 0.5; x += 1 / 64.) {
            double sum = 0;
            for (int i = -4; i <= 4; ++i)
                sum += filter(x + i);
            EXPECT_NEAR(sum, 1, filter == bitwrap_lanczos3_filter ? 0.02 : 1e-9) << x;
        }
        EXPECT_NEAR(filter(support + 0.01), 0, 1e-9);
        EXPECT_NEAR(filter(-support - 0.01), 0, 1e-9);
        EXPECT_GE(filter(0), filter(0.45 * support));
    }
}

TEST(Resampling, KeepsAnImageOfTheSameSize) {
    const Picture from(4, 4), to(4, 4);
    for (size_t i = 0; i < from.size(); ++i)
        from.bytes[i] = (uint8_t)(i * 37);
    // The support of 0 doesn't matter when both sizes are equal: the call succeeds and the bytes
    // come out unchanged.
    ASSERT_EQ(bitwrap_interp(&from.record, &to.record, bitwrap_triangle_filter, 0), 0);
    EXPECT_FALSE(memcmp(from.bytes.get(), to.bytes.get(), from.size()));
}

TEST(Resampling, RefusesOtherImagesAndFilters) {
    const Picture from(4, 4), to(8, 8);
    // The changes are made to copies of the records, which still point to the same pixels, so a
    // write would show in the first byte.
    const auto refuses = [&](auto change, bitwrap_filter filter = bitwrap_box_filter) {
        bitwrap a = from.record, b = to.record;
        change(a, b);
        return bitwrap_interp(&a, &b, filter, 0) == -1 && to.bytes[0] == untouched; // as it was
    };
    EXPECT_TRUE(refuses([](bitwrap&, bitwrap& b) { b.pixelbytes = 3; }));
    // Both are changed, so they agree with each other and the refusal is for the 3 itself.
    EXPECT_TRUE(refuses([](bitwrap& a, bitwrap& b) { a.pixelbytes = b.pixelbytes = 3; }));
    EXPECT_TRUE(refuses([](bitwrap& a, bitwrap&) { a.channelbits = 16; }));
    EXPECT_TRUE(refuses([](bitwrap& a, bitwrap&) { a.height = 0; }));
    EXPECT_TRUE(refuses([](bitwrap&, bitwrap&) {}, nullptr));
    EXPECT_TRUE(refuses([](bitwrap&, bitwrap&) {}, own_filter)); // that reaches nowhere
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
