// How the time of blocks follows the system's. Devices ask for some blocks late, which must not be
// heard; but time that is lost for good, as when a block was dropped, is made up for at once.
#pragma once

#include <algorithm>
#include <cmath>

class BlockTime {
public:
    // What to add to the time of a block that is `behind` by so many ms.
    double correct(double behind) {
        constexpr int looked = 4;     // one of so many blocks comes in time
        constexpr double audible = 2; // ms
        least = count ? std::min(least, behind) : behind;
        if (std::abs(behind) < 200 && ++count < looked)
            return behind / 50;
        count = 0;
        return std::abs(behind) >= 200 ? behind : least > audible ? least : behind / 50;
    }

private:
    int count = 0;
    double least = 0;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
