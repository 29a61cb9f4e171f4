// Points, lines and rectangles.
#include "zub/jgraphics.h"

#include <algorithm>
#include <cmath>

long jgraphics_ptinrect(_pt p, _rect r) {
    return p.x >= r.x && p.y >= r.y && p.x < r.x + r.width && p.y < r.y + r.height;
}

long jgraphics_ptinroundedrect(_pt p, double ovalwidth, double ovalheight, _rect r) {
    if (!jgraphics_ptinrect(p, r))
        return 0;
    const double rx = std::min(ovalwidth, r.width) / 2, ry = std::min(ovalheight, r.height) / 2;
    if (!(rx > 0 && ry > 0))
        return 1;
    // How far into a corner the point lies, from the centre of the corner's oval.
    const double dx = std::max({r.x + rx - p.x, p.x - (r.x + r.width - rx), 0.0}) / rx;
    const double dy = std::max({r.y + ry - p.y, p.y - (r.y + r.height - ry), 0.0}) / ry;
    return dx * dx + dy * dy <= 1;
}

long jgraphics_rectintersectsrect(_rect a, _rect b) {
    return a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height &&
           b.y < a.y + a.height;
}

long jgraphics_rectcontainsrect(_rect outer, _rect inner) {
    return inner.x >= outer.x && inner.y >= outer.y &&
           inner.x + inner.width <= outer.x + outer.width &&
           inner.y + inner.height <= outer.y + outer.height;
}

long jgraphics_points_on_same_side_of_line(double px, double py, double qx, double qy, double x1,
                                           double y1, double x2, double y2) {
    const double p = (x2 - x1) * (py - y1) - (y2 - y1) * (px - x1);
    const double q = (x2 - x1) * (qy - y1) - (y2 - y1) * (qx - x1);
    return p * q >= 0; // a point on the line is on both sides
}

double jgraphics_round(double value) {
    return std::floor(value + 0.5);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
