// The rectangles that windows can have.
#pragma once

#include "zub/geometry.h"

#include <algorithm>
#include <cmath>

// The nearest one. Files and messages may ask for any: window systems count places with 16 bits,
// and a picture of the whole window has to fit into memory, also on displays of twice the density.
inline _rect possible_window(const _rect& rect) {
    constexpr double farthest = 32767, longest = 16384, largest = 8192. * 8192;
    const auto within = [](double value, double least, double most) {
        return std::isnan(value) ? 0 : std::clamp(value, least, most);
    };
    const double width = within(rect.width, 0, longest);
    return {within(rect.x, -farthest, farthest), within(rect.y, -farthest, farthest), width,
            within(rect.height, 0, std::min(longest, largest / std::max(width, 1.)))};
}
