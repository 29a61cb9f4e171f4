/*
 * Checks that untitled numbers only go up: a number reported as in use moves the count on if it is
 * higher than those given out, and changes nothing if it is lower.
 */
#include "zub/symbol.h"
#include "zub/window.h"

#include <gtest/gtest.h>

#include <string>

TEST(Untitled, CountsOnFromTheHighestNumberInUse) {
    const std::string prefix = jwind_getuntitledprefix();
    EXPECT_EQ(prefix, "Untitled");
    const auto next = [&] {
        const std::string name = jwind_nextuntitled()->name;
        EXPECT_TRUE(name.starts_with(prefix)) << name;
        return std::stol(name.substr(prefix.size()));
    };
    const long first = next();
    EXPECT_GE(first, 1);
    // The rows build on each other: 20 gives 21, so the lower 7 gives 22.
    const struct {
        long used, next; // from the first one
    } cases[] = {{-5, 1}, {1, 2}, {3, 4}, {4, 5}, {20, 21}, {7, 22}};
    for (const auto& each : cases) {
        jwind_setuntitlednum_inuse(first + each.used);
        EXPECT_EQ(next(), first + each.next) << each.used;
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
