// Which box a point hits, and which one is the nearest.

#include "patcher/boxes/box.h"
#include "patcher/patcher.h"
#include "zub/jbox.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/patcherview.h"

#include <algorithm>
#include <vector>

namespace {
struct candidate {
    _jbox* box;
    double distance; // squared; 0: the point is inside
    long order;      // the lower one is asked first among equals
};
} // namespace

static double squared_distance(const _rect& r, double x, double y) {
    const auto outside = [](double from, double size, double at) {
        return from > at ? from - at : at > from + size ? at - from - size : 0;
    };
    const double dx = outside(r.x, r.width, x), dy = outside(r.y, r.height, y);
    return dx * dx + dy * dy;
}

constexpr double farthest = 1e10; // squared

// Boxes that contain the point come first, from the top of the stack; then the nearer ones, from
// its bottom. A point on a box's right or lower edge is at distance 0, but not inside.
static candidate judge(_jbox* box, const _rect& rect, long place, double x, double y) {
    if (jgraphics_ptinrect({x, y}, rect))
        return {box, -1, -place};
    return {box, squared_distance(rect, x, y), place};
}

static bool comes_first(const candidate& a, const candidate& b) {
    return a.distance != b.distance ? a.distance < b.distance : a.order < b.order;
}

long jpatcher_nearestbox(void* patcher, void* view, long count, const atom* boxes, _jbox** result,
                         double x, double y) {
    if (!patcher || !boxes || !result)
        return KERR_GENERIC;
    const bool presentation = view && patcherview_get_presentation(view);
    candidate best{nullptr, farthest, 0};
    for (long i = 0; i < count; ++i) {
        _jbox* const box = jpatcher_boxfromatom(patcher, boxes + i);
        if (!box)
            continue;
        const candidate next =
            judge(box, presentation ? box->presentation_rect : box->patching_rect, i, x, y);
        if (next.distance < 0 && best.distance < 0) {
            _linklist* const stack = ((_jpatcher*)patcher)->boxes;
            if (linklist_objptr2index(stack, box) > linklist_objptr2index(stack, best.box))
                best = next;
        } else if (next.distance < best.distance) {
            best = next;
        }
    }
    *result = best.box;
    return KERR_NONE;
}

long jpatcher_hittest(void* patcher, void* view, int32_t* result, _jbox** box, int64_t* index,
                      double x, double y) {
    if (result)
        *result = HIT_NOTHING;
    if (box)
        *box = nullptr;
    if (index)
        *index = 0;
    const auto* p = (_jpatcher*)patcher;
    if (!p || !view)
        return KERR_GENERIC;
    const bool presentation = patcherview_get_presentation(view);
    std::vector<candidate> candidates;
    long place = 0;
    for (const linklistelem* e = p->boxes ? p->boxes->head : nullptr; e; e = e->next, ++place) {
        auto* const b = (_jbox*)e->thing;
        if (!b || b->hidden || b->ignoreclick || (p->bglocked && b->background) ||
            (presentation && !b->presentation) || !jbox_mightbehit(b, x, y))
            continue;
        const candidate next =
            judge(b, presentation ? b->presentation_rect : b->patching_rect, place, x, y);
        if (next.distance < farthest) // also leaves out what has no place at all
            candidates.push_back(next);
    }
    std::sort(candidates.begin(), candidates.end(), comes_first);
    for (const candidate& c : candidates) {
        int32_t hit = HIT_NOTHING;
        int64_t port = 0;
        jbox_hittest(c.box, view, 0, &hit, &port, x, y);
        if (hit == HIT_NOTHING)
            continue;
        if (result)
            *result = hit;
        if (box)
            *box = c.box;
        if (index)
            *index = port;
        break;
    }
    return KERR_NONE;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
