// Rectangles of boxes.
#pragma once

#include "zub/geometry.h"

#include <algorithm>

inline bool same(const _rect& a, const _rect& b) {
    return a.x == b.x && a.y == b.y && a.width == b.width && a.height == b.height;
}

inline _rect around(const _rect& a, const _rect& b) {
    const double x = std::min(a.x, b.x), y = std::min(a.y, b.y);
    return {x, y, std::max(a.x + a.width, b.x + b.width) - x,
            std::max(a.y + a.height, b.y + b.height) - y};
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
