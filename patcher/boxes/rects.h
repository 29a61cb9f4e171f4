// Rectangles of boxes.
#pragma once

#include "zub/geometry.h"

#include <algorithm>

struct _jpatcher;

inline bool same(const _rect& a, const _rect& b) {
    return a.x == b.x && a.y == b.y && a.width == b.width && a.height == b.height;
}

inline _rect around(const _rect& a, const _rect& b) {
    const double x = std::min(a.x, b.x), y = std::min(a.y, b.y);
    return {x, y, std::max(a.x + a.width, b.x + b.width) - x,
            std::max(a.y + a.height, b.y + b.height) - y};
}

// How far from a box's rectangle any of its ports or its margin can be hit, generously.
double hit_margin(const _jpatcher* x);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
