/*
 * Checks that getPossibleZoom keeps a wanted zoom between 0.1 and 16.
 */
#include "view/canvas/ZoomableComponent.h"

#include <gtest/gtest.h>

#include <cmath>
#include <utility>

TEST(PossibleZooms, AreNeitherTooSmallNorTooLarge) {
    // NAN, for which ordinary comparisons are false, has to come out as the smallest.
    const std::pair<double, double> cases[] = {{1, 1},   {0.15, 0.15}, {0.05, 0.1}, {-3, 0.1},
                                               {15, 15}, {17, 16},     {NAN, 0.1}};
    for (const auto& [wanted, possible] : cases)
        EXPECT_EQ(ZoomController::getPossibleZoom(wanted), possible) << wanted;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
