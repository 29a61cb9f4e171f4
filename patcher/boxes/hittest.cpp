// Which box a point hits, and which one is the nearest.

#include "patcher/boxes/box.h"
#include "patcher/boxes/rects.h"
#include "patcher/boxsets/boxesinarea.h"
#include "patcher/editing/boxset.h"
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

using Candidates = std::vector<candidate>::iterator;

static void sort_by_place(const _linklist* stack, Candidates from, Candidates to) {
    long place = 0;
    for (const linklistelem* e = stack->head; e; e = e->next, ++place)
        for (auto c = from; c != to; ++c)
            if (c->box == e->thing)
                c->order = c->distance < 0 ? -place : place;
    std::sort(from, to, comes_first);
}

long jpatcher_hittest(void* patcher, void* view, int32_t* result, _jbox** box, int64_t* index,
                      double x, double y) {
    if (result)
        *result = HIT_NOTHING;
    if (box)
        *box = nullptr;
    if (index)
        *index = 0;
    auto* const p = (_jpatcher*)patcher;
    if (!p || !view)
        return KERR_GENERIC;
    const bool presentation = patcherview_get_presentation(view);
    std::vector<candidate> candidates;
    const double margin = hit_margin(p);
    const BoxSet near(
        boxesinarea_find(p, presentation, {x - margin, y - margin, 2 * margin, 2 * margin}));
    for (_jbox* const b : near) {
        if (b->hidden || b->ignoreclick || (p->bglocked && b->background) ||
            (presentation && !b->presentation))
            continue;
        const candidate next =
            judge(b, presentation ? b->presentation_rect : b->patching_rect, 0, x, y);
        if (next.distance < farthest) // also leaves out what has no place at all
            candidates.push_back(next);
    }
    std::sort(candidates.begin(), candidates.end(), comes_first);
    // Only boxes at the same distance are asked in the order of the stack: to find it takes a walk
    // through all, and the mouse asks at each move.
    Candidates alike = candidates.begin();
    for (auto c = alike; c != candidates.end(); ++c) {
        if (c == alike) {
            while (alike != candidates.end() && alike->distance == c->distance)
                ++alike;
            if (alike - c > 1)
                sort_by_place(p->boxes, c, alike);
        }
        int32_t hit = HIT_NOTHING;
        int64_t port = 0;
        jbox_hittest(c->box, view, 0, &hit, &port, x, y);
        if (hit == HIT_NOTHING)
            continue;
        if (result)
            *result = hit;
        if (box)
            *box = c->box;
        if (index)
            *index = port;
        break;
    }
    return KERR_NONE;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
