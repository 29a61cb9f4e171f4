/*
 * Checks that float_to_long cuts toward zero and gives INT64_MIN for numbers that don't fit, and
 * that a NumberLocale brings in number_locale() and gives back the locale before it.
 */
#include "kernel/numbers.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <utility>

TEST(Numbers, BecomeIntegersTowardZero) {
    const std::pair<double, int64_t> cases[] = {
        {1.9, 1},
        {-1.9, -1},
        {-0.5, 0},
        {0x1p62, int64_t{1} << 62},
        {0x1p63, INT64_MIN}, // what doesn't fit
        {-0x1p63, INT64_MIN},
        {-0x1p64, INT64_MIN},
        {std::nan(""), INT64_MIN},
        {HUGE_VAL, INT64_MIN},
    };
    for (const auto& [given, expected] : cases)
        EXPECT_EQ(float_to_long(given), expected) << given;
}

// For as long as it is asked for, and also inside each other.
TEST(Numbers, HaveAPointWhateverTheUsersLanguage) {
    // A copy has a handle of its own, so the check after the block can tell that exactly this
    // locale came back. It must be out of use before freelocale.
    locale_t own = duplocale(LC_GLOBAL_LOCALE);
    const locale_t before = uselocale(own);
    {
        const NumberLocale hold;
        EXPECT_EQ(uselocale(nullptr), number_locale());
        { const NumberLocale again; }
        EXPECT_EQ(uselocale(nullptr), number_locale());
        char text[8];
        snprintf(text, sizeof text, "%.1f", 1.5);
        EXPECT_STREQ(text, "1.5");
    }
    EXPECT_EQ(uselocale(nullptr), own);
    uselocale(before);
    freelocale(own);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
