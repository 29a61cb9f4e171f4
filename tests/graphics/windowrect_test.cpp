/*
 * Checks how rectangles are brought within what a window can have, rounded to whole numbers, and
 * passed to and from attributes as four atoms.
 */
#include "graphics/windowrect.h"
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "zub/sysmem.h"

#include <limits>

using WindowRects = KernelTest;

static std::string text_of(const _rect& r) {
    return describe({float_atom(r.x), float_atom(r.y), float_atom(r.width), float_atom(r.height)});
}

TEST_F(WindowRects, AreThoseThatAWindowCanHave) {
    // Positions stop at 32767 either way, sizes at 0 and 16384, and NaN becomes 0. The area stops
    // at 16384 by 4096, which equals 8192 by 8192, and the height gives way: 9000 at a width of
    // 8192 becomes 8192.
    constexpr double none = std::numeric_limits<double>::quiet_NaN(), far = 1e9;
    const struct {
        _rect wanted;
        const char* possible;
    } cases[] = {
        {{-10.5, 20.5, 300, 200}, "f-10.5 f20.5 f300 f200"},
        {{far, far, 300, 200}, "f32767 f32767 f300 f200"},
        {{-far, -far, 300, 200}, "f-32767 f-32767 f300 f200"},
        {{1, 2, -3, -4}, "f1 f2 f0 f0"},
        {{none, none, none, none}, "f0 f0 f0 f0"},
        {{0, 0, far, 100}, "f0 f0 f16384 f100"},
        {{0, 0, 100, far}, "f0 f0 f100 f16384"},
        {{0, 0, 0, far}, "f0 f0 f0 f16384"},
        {{0, 0, far, far}, "f0 f0 f16384 f4096"}, // a picture of it has to fit into memory
        {{0, 0, 8192, 9000}, "f0 f0 f8192 f8192"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(text_of(possible_window(c.wanted)), c.possible) << text_of(c.wanted);
    EXPECT_EQ(text_of(rect_of(bounds_of({1.6, -2.6, 30.4, 40.6}))), "f2 f-3 f30 f41");
}

TEST_F(WindowRects, AreFourNumbersInAttributes) {
    long count = 0;
    atom* atoms = nullptr;
    // With count 0 and atoms null, give_rect allocates the atoms, and the caller frees them.
    ASSERT_EQ(give_rect({1, 2, 3.5, 4}, &count, &atoms), 0);
    EXPECT_EQ(describe(count, atoms), "f1 f2 f3.5 f4");
    _rect taken{9, 9, 9, 9};
    // Too few atoms leave the rectangle untouched.
    EXPECT_FALSE(take_rect(3, atoms, &taken));
    EXPECT_EQ(text_of(taken), "f9 f9 f9 f9");
    EXPECT_TRUE(take_rect(4, atoms, &taken));
    EXPECT_EQ(text_of(taken), "f1 f2 f3.5 f4");
    sysmem_freeptr(atoms);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
