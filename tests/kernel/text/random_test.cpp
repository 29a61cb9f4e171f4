#include "zub/random.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <ctime>
#include <set>
#include <vector>

struct generator {
    int32_t state = 1;
    int32_t table[32] = {};
    int32_t last = 0;

    long operator()() { return ran1s(&state, table, &last); }
};

TEST(RandomNumbers, RepeatForTheSameStateAndStayInRange) {
    for (int32_t seed : {1, 0, -1, 5, INT32_MIN, INT32_MAX, -INT32_MAX}) {
        SCOPED_TRACE(seed);
        generator a{.state = seed}, b{.state = seed};
        std::set<long> values;
        for (int i = 0; i < 2000; ++i) {
            const long value = a();
            ASSERT_EQ(value, b());
            ASSERT_GE(value, 1);
            ASSERT_LE(value, 2147483646);
            values.insert(value);
        }
        EXPECT_GT(values.size(), 1990u);
    }
}

// Which nobody can tell in advance, unless they know when.
TEST(RandomNumbers, BeginAtTheTimeWithoutASeed) {
    const auto ticks = [] { // sixtieths of a second
        timespec now;
        clock_gettime(CLOCK_MONOTONIC, &now);
        return now.tv_sec * 60 + now.tv_nsec * 60 / 1000000000;
    };
    const auto drawn = [](long seed) {
        rand_setseed(-77);
        rerand(); // fills the table
        rand_setseed(seed);
        std::vector<long> all(200);
        std::generate(all.begin(), all.end(), rerand);
        return all;
    };
    long before, after;
    std::vector<long> unknown;
    do {
        before = ticks();
        unknown = drawn(0);
        after = ticks();
    } while (before != after);
    EXPECT_EQ(unknown, drawn(before));
    EXPECT_NE(unknown, drawn(before + 1));
}

TEST(RandomNumbers, FollowTheMinimalStandardGenerator) {
    // From 1, the 10,000th step of this generator is known to be 1043618065. What goes into the
    // table is the sequence itself: the state after 40 steps and n draws is step 40 + n.
    generator a;
    for (int i = 0; i < 10000 - 40; ++i)
        a();
    EXPECT_EQ(a.state, 1043618065);
}

TEST(RandomNumbers, StartANewSequenceWithANegativeState) {
    generator a, fresh{.state = 77};
    for (int i = 0; i < 5; ++i)
        a();
    a.state = -77;
    for (int i = 0; i < 100; ++i)
        EXPECT_EQ(a(), fresh());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
