// Where boxes lie: around a set of them, next to a point, in line with each other.

#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/patcher.h"
#include "zub/atom.h"
#include "zub/boxlists.h"
#include "zub/class.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

// Start value of the searches below. jpatcher_nearestconnectableio compares it with a squared
// distance, so there a port must lie less than 100,000 units away to be found.
static constexpr double farthest = 1e10;

static bool is_presentation(void* view) {
    return view && patcherview_get_presentation(view);
}

static const _rect& place_of(const _jbox* box, bool presentation) {
    return presentation ? box->presentation_rect : box->patching_rect;
}

// Atoms that lead to no box are left out, so the result can be shorter than count. Order and
// duplicates stay as they came.
static std::vector<_jbox*> boxes_in(void* patcher, long count, const atom* boxes) {
    std::vector<_jbox*> found;
    for (long i = 0; boxes && i < count; ++i)
        if (_jbox* const box = jpatcher_boxfromatom(patcher, boxes + i))
            found.push_back(box);
    return found;
}

// A copy, so callers can go on while the list changes. It doesn't keep the boxes alive. The
// patcher must not be null.
static std::vector<_jbox*> all_boxes(const void* patcher) {
    std::vector<_jbox*> found;
    const _linklist* const list = ((const _jpatcher*)patcher)->boxes;
    for (const linklistelem* e = list ? list->head : nullptr; e; e = e->next)
        if (e->thing)
            found.push_back((_jbox*)e->thing);
    return found;
}

// A count of 0 asks for all boxes. A count above 0 whose atoms lead to no box gives an empty set,
// not all.
static std::vector<_jbox*> these_or_all(void* patcher, long count, const atom* boxes) {
    return count ? boxes_in(patcher, count, boxes) : all_boxes(patcher);
}

// Callers pass the data of the temporary vector straight into a call. It lives until that call has
// returned, so the pointer must not be kept.
static std::vector<atom> atoms_of(const std::vector<_jbox*>& boxes) {
    std::vector<atom> atoms(boxes.size());
    for (size_t i = 0; i < boxes.size(); ++i)
        atom_setobj(&atoms[i], boxes[i]);
    return atoms;
}

// For the caller to free.
static void hand_over(const std::vector<_jbox*>& boxes, long* count, atom** atoms) {
    *count = 0;
    *atoms = nullptr;
    if (!boxes.empty() && !atom_copyargv(long(boxes.size()), atoms_of(boxes).data(), atoms))
        *count = long(boxes.size());
}

// --- Around boxes

long jpatcher_boxspan(void* patcher, void* view, long count, const atom* boxes, _rect* span) {
    if (!patcher || !span)
        return KERR_GENERIC;
    const bool presentation = is_presentation(view);
    // The span starts inside out, so the first rectangle added replaces all four edges. Boxes from
    // 10 to 60 and from 100 to 150 give left 10 and right 150, a width of 140.
    double left = farthest, top = farthest, right = -farthest, bottom = -farthest;
    const auto add = [&](const _rect& r) {
        left = std::min(left, r.x);
        top = std::min(top, r.y);
        right = std::max(right, r.x + r.width);
        bottom = std::max(bottom, r.y + r.height);
    };
    const std::vector<_jbox*> inside = these_or_all(patcher, count, boxes);
    for (_jbox* box : inside)
        if (!view || !jbox_hiddenforview(box, view))
            add(place_of(box, presentation));
    // Still inside out: no box was added. Otherwise the width would come out as -2e10.
    if (left > right)
        left = top = right = bottom = 0;
    if (!presentation) {
        const bool locked = view && patcherview_get_locked(view);
        long linecount = 0;
        atom* lines = nullptr;
        jpatcher_getfullyconnectedlines(patcher, long(inside.size()), atoms_of(inside).data(),
                                        &linecount, &lines);
        for (long i = 0; i < linecount; ++i) {
            auto* const line = (_jpatchline*)atom_getobj(lines + i);
            // A hidden cord is left out in a locked view. In an unlocked one, or without a view,
            // it counts.
            if (locked && jpatchline_get_hidden(line))
                continue;
            _rect bounds{};
            jpatchline_getbounds(line, &bounds);
            add(bounds);
        }
        sysmem_freeptr(lines);
    }
    *span = {left, top, right - left, bottom - top};
    return KERR_NONE;
}

// --- The nearest port

long jpatcher_nearestconnectableio(void* patcher, void* view, _jbox* from, long fromindex,
                                   long outlets, long inlets, double x, double y, long count,
                                   const atom* boxes, _jbox** box, int64_t* index, long* isinlet) {
    // The answers are reset before the arguments are checked, so a failed call leaves null and -1
    // too. isinlet is written only along with a found port.
    if (box)
        *box = nullptr;
    if (index)
        *index = -1;
    if (!patcher || !boxes)
        return KERR_GENERIC;
    const bool presentation = is_presentation(view);
    double best = farthest;
    for (_jbox* each : boxes_in(patcher, count, boxes)) {
        if (each == from)
            continue;
        const _rect& place = place_of(each, presentation);
        // Outlets come first, and a later port must be strictly nearer, so at equal distance an
        // outlet wins over an inlet of the same box.
        for (const bool inlet : {false, true}) {
            if (!(inlet ? inlets : outlets))
                continue;
            const long ports = inlet ? jbox_numinlets(each) : jbox_numoutlets(each);
            for (long k = 0; k < ports; ++k) {
                _rect port;
                if (jbox_ioplacement(each, view, k, &port, nullptr, !inlet))
                    continue;
                const double dx = place.x + port.x + port.width / 2 - x;
                const double dy = place.y + port.y + port.height / 2 - y;
                const double distance = dx * dx + dy * dy;
                // The distance is tested first, so the connection is asked about only for a port
                // that would win. In both calls the box with the inlet goes first, then the one
                // with the outlet, then the outlet's number and the inlet's. So fromindex counts
                // outlets when inlets are sought, and inlets when outlets are.
                if (distance >= best ||
                    (from && !(inlet ? jbox_outletcanconnecttoinlet(each, from, fromindex, k)
                                     : jbox_outletcanconnecttoinlet(from, each, k, fromindex))))
                    continue;
                best = distance;
                if (box)
                    *box = each;
                if (index)
                    *index = k;
                if (isinlet)
                    *isinlet = inlet;
            }
        }
    }
    return KERR_NONE;
}

// With from null, the nearest inlet wins whether or not something could connect to it, and
// fromindex isn't looked at.
long jpatcher_nearestinlet(void* patcher, void* view, long count, const atom* boxes, _jbox** box,
                           int64_t* index, double x, double y) {
    return jpatcher_nearestconnectableio(patcher, view, nullptr, 0, 0, 1, x, y, count, boxes, box,
                                         index, nullptr);
}

long jpatcher_nearestoutlet(void* patcher, void* view, long count, const atom* boxes, _jbox** box,
                            int64_t* index, double x, double y) {
    return jpatcher_nearestconnectableio(patcher, view, nullptr, 0, 1, 0, x, y, count, boxes, box,
                                         index, nullptr);
}

// --- In line with others

static double guide(const _rect& r, long kind) {
    switch (kind) {
    case SNAP_LEFT:
        return r.x;
    case SNAP_TOP:
        return r.y;
    case SNAP_RIGHT:
        return r.x + r.width;
    case SNAP_BOTTOM:
        return r.y + r.height;
    case SNAP_MIDDLE_Y:
        return r.y + r.height / 2;
    default:
        return r.x + r.width / 2;
    }
}

// Gathers the boxes whose edge or middle line, as kind says, lies within tolerance of the point,
// then lets jpatcher_nearestbox choose among them by the whole point. Only one coordinate changes:
// with x at 103, a left edge at 100 and a tolerance of 5, x becomes 100. Without a match the point
// stays and the answer is null.
_jbox* jpatcher_snappointtoobject(void* patcher, void* view, double* x, double* y, long count,
                                  const atom* boxes, double tolerance, long excludecount,
                                  const atom* exclude, long kind) {
    if (!patcher || !x || !y || kind < SNAP_LEFT || kind > SNAP_MIDDLE_X)
        return nullptr;
    const bool presentation = is_presentation(view);
    const bool vertical = kind == SNAP_TOP || kind == SNAP_BOTTOM || kind == SNAP_MIDDLE_Y;
    double& value = vertical ? *y : *x;
    _rect visible;
    const bool clipped = view && !object_attr_get_rect(view, "visiblecanvasrect"_sym, &visible);
    std::vector<_jbox*> excluded = boxes_in(patcher, excludecount, exclude);
    // The binary search below relies on this order.
    std::sort(excluded.begin(), excluded.end());
    std::vector<_jbox*> close;
    for (_jbox* box : these_or_all(patcher, count, boxes)) {
        const _rect& place = place_of(box, presentation);
        if (std::abs(guide(place, kind) - value) <= tolerance &&
            (!clipped || jgraphics_rectintersectsrect(place, visible)) &&
            !std::binary_search(excluded.begin(), excluded.end(), box))
            close.push_back(box);
    }
    _jbox* nearest = nullptr;
    jpatcher_nearestbox(patcher, view, long(close.size()), atoms_of(close).data(), &nearest, *x,
                        *y);
    if (nearest)
        value = guide(place_of(nearest, presentation), kind);
    return nearest;
}

// Callers compare box1 with the box, since cords that arrive can be among those that leave.
static std::vector<_jpatchline*> lines_at(_jbox* box) {
    std::vector<_jpatchline*> lines;
    const auto add = [](_jpatchline* line, std::vector<_jpatchline*>* all) {
        all->push_back(line);
    };
    jbox_applytolines(box, (method) + add, &lines);
    return lines;
}

// Finds a cord of the box that runs down and is almost upright, and tells its port and where its
// ends are. Moving the box is left to the caller. An index of -1 means that no cord fits and that
// the points weren't written.
void jpatcher_snapobjecttoconnection(void* patcher, _jbox* box, long count, const atom* moving,
                                     long mode, long allends, double tolerance, int64_t* index,
                                     double* boxx, double* boxy, long* isinlet, double* otherx,
                                     double* othery) {
    *index = -1;
    *isinlet = 0;
    const std::vector<_jbox*> together = boxes_in(patcher, count, moving);
    for (_jpatchline* line : lines_at(box)) {
        const bool inlet = line->box1 != box;
        const int64_t port = inlet ? line->inletnum : line->outletnum;
        _jbox* const other = inlet ? line->box1 : line->box2;
        if (!other || jpatchline_get_nummidpoints(line) > 0)
            continue;
        const long last = (inlet ? jbox_numinlets(box) : jbox_numoutlets(box)) - 1;
        // Unless allends is set, mode 3 leaves out port 0 and mode 1 the last port: of three
        // inlets, number 2.
        if (!allends && ((mode == 3 && port == 0) || (mode == 1 && port == last)))
            continue;
        // A found cord gives way to the same or a higher port number, but an inlet not to an
        // outlet. Inlet 0 stays when outlet 1 comes; outlet 1 yields to inlet 1, while outlet 2
        // doesn't.
        if (*index != -1 && (*index > port || (!inlet && *isinlet)))
            continue;
        // A box that moves along keeps its distance, so the cord to it can't be straightened.
        if (std::find(together.begin(), together.end(), other) != together.end())
            continue;
        _pt start{}, end{};
        jpatchline_getstartpoint(line, &start.x, &start.y);
        jpatchline_getendpoint(line, &end.x, &end.y);
        if (start.y >= end.y || std::abs(start.x - end.x) > tolerance)
            continue;
        *index = port;
        *isinlet = inlet;
        const _pt &here = inlet ? end : start, &there = inlet ? start : end;
        *boxx = here.x;
        *boxy = here.y;
        *otherx = there.x;
        *othery = there.y;
    }
}

void jpatcher_snappointtogrid(void* patcher, double* x, double* y) {
    const double* const grid = ((const _jpatcher*)patcher)->gridsize;
    const auto snap = [](double* value, double size) {
        if (!value || size <= 0)
            return;
        // Goes half a step away from 0, then cuts off what lies beyond the last grid line. With a
        // size of 15, 23 becomes 38 - 7.5 = 30.5 and then 30, while 22 becomes 29.5 and then 15.
        // fmod keeps the sign, so -23 gives -30.
        const double beyond = *value + (*value > 0 ? size / 2 : -size / 2);
        *value = beyond - std::fmod(beyond, size);
    };
    snap(x, grid[0]);
    snap(y, grid[1]);
}

// --- In a direction

namespace {
struct span {
    double low, high;
};
} // namespace

// Ends that merely touch count. The last test is for a b that reaches beyond a on both sides, with
// neither end inside.
static bool overlaps(const span& a, const span& b) {
    const auto within = [&a](double at) { return at >= a.low && at <= a.high; };
    return within(b.low) || within(b.high) || (b.low <= a.low && b.high >= a.high);
}

// How far away b lies, in the direction of smaller or of larger numbers; not above 0: elsewhere.
static double ahead(const span& a, const span& b, bool larger) {
    // Free space between the two counts first; if they overlap, it is how far b sticks out. For a
    // from 0 to 50, a b from 60 to 90 is 10 away, one from 30 to 80 counts as 30, and one from 10
    // to 40 as -10.
    const double gap = larger ? b.low - a.high : a.low - b.high;
    return gap >= 0 ? gap : larger ? b.high - a.high : a.low - b.low;
}

long jpatcher_findnextbox(void* patcher, void* view, _jbox* box, long direction, long count,
                          const atom* boxes, _jbox** result) {
    if (!patcher || !box || !result)
        return KERR_GENERIC;
    *result = nullptr;
    const bool presentation = is_presentation(view);
    const bool vertical = direction == NEXTBOX_UP || direction == NEXTBOX_DOWN;
    const bool larger = direction == NEXTBOX_DOWN || direction == NEXTBOX_RIGHT;
    const auto extent = [=](const _jbox* b, bool down) {
        const _rect& r = place_of(b, presentation);
        return down ? span{r.y, r.y + r.height} : span{r.x, r.x + r.width};
    };
    const span along = extent(box, vertical), across = extent(box, !vertical);
    double nearest = 0;
    bool straight = false;
    for (_jbox* each : these_or_all(patcher, count, boxes)) {
        const double distance = ahead(along, extent(each, vertical), larger);
        if (each == box || distance <= 0)
            continue;
        const bool inline_ = overlaps(across, extent(each, !vertical));
        if (*result && (inline_ != straight ? !inline_ : distance > nearest))
            continue;
        *result = each;
        nearest = distance;
        straight = inline_;
    }
    return KERR_NONE;
}

// Keeps the n nearest boxes, not sorted by distance, and hands them over as atoms that the caller
// frees.
void jpatcher_getneighbors(void* patcher, _jbox* box, long flags, long n, symbol** excluded,
                           long* count, atom** boxes) {
    const auto is_excluded = [excluded](const symbol* name) {
        // The array ends at a null or at a symbol with an empty name. A null array excludes
        // nothing.
        for (symbol** each = excluded; each && *each && *(*each)->name; ++each)
            if (*each == name)
                return true;
        return false;
    };
    const _rect& r = box->patching_rect;
    const _pt from{r.x + r.width / 2, r.y + r.height};
    std::vector<_jbox*> kept;
    std::vector<double> distances;
    for (_jbox* each : all_boxes(patcher)) {
        if (each == box || (!(flags & 1) && !jbox_numinlets(each)) ||
            is_excluded(object_classname(each)))
            continue;
        const _rect& place = each->patching_rect;
        // Down and across are simply added: from 140, 120 to a box at 100, 150 with a width of 40
        // it is 30 + 20 = 50.
        const double distance =
            std::abs(place.y - from.y) + std::abs(place.x + place.width / 2 - from.x);
        if (long(kept.size()) < n) {
            kept.push_back(each);
            distances.push_back(distance);
            continue;
        }
        // Once n are kept, a nearer box takes the place of the farthest. If n is 0 or less,
        // nothing is kept and worst is the end.
        const auto worst = std::max_element(distances.begin(), distances.end());
        if (worst == distances.end() || *worst <= distance)
            continue;
        kept[worst - distances.begin()] = each;
        *worst = distance;
    }
    hand_over(kept, count, boxes);
}

// --- Downstream

void jpatcher_markconnected(void* patcher, _jbox* box) {
    // The mark is whichever is current, so it has to be set up before, as jpatcher_findconnected
    // does.
    const auto mark = uint64_t(((_jpatcher*)patcher)->tempmark);
    std::vector<_jbox*> waiting{box};
    while (!waiting.empty()) {
        _jbox* const next = waiting.back();
        waiting.pop_back();
        for (const _jpatchline* line : lines_at(next))
            if (line->box1 == next && line->box2 && !(line->box2->marks & mark)) {
                // Marked before it waits, so a loop of cords comes to an end.
                line->box2->marks |= mark;
                waiting.push_back(line->box2);
            }
    }
}

void jpatcher_findconnected(void* patcher, long count, const atom* boxes, long* resultcount,
                            atom** result) {
    auto* const x = (_jpatcher*)patcher;
    if (!x || !x->lines)
        return;
    // Given boxes are marked too, so they are part of the result. The mark is popped only after
    // all marks have been read.
    jpatcher_box_pushtemp(x);
    jpatcher_box_cleartemp(x);
    jpatcher_box_marktemp(x, count, boxes);
    for (_jbox* box : boxes_in(x, count, boxes))
        jpatcher_markconnected(x, box);
    std::vector<_jbox*> marked = all_boxes(x);
    std::erase_if(marked, [x](const _jbox* box) { return !(box->marks & uint64_t(x->tempmark)); });
    jpatcher_box_poptemp(x);
    hand_over(marked, resultcount, result);
}

// --- Larger and smaller

long jpatcher_scalebox(_jbox* box, double factor) {
    long result = KERR_GENERIC;
    for (symbol* name : {"patching_rect"_sym, "presentation_rect"_sym}) {
        _rect r;
        if (!jbox_get_rect_for_sym(box, name, &r)) {
            r = {r.x * factor, r.y * factor, r.width * factor, r.height * factor};
            result = jbox_set_rect_for_sym(box, name, &r);
        }
    }
    return result;
}

long jpatcher_scaleboxfont(_jbox* box, double factor) {
    return jbox_set_fontsize(box, jbox_get_fontsize(box) * factor);
}

// To a multiple of the size that the boxes had at first.
static void scale_all(_jpatcher* x, double& scale, double wanted,
                      long (*scale_box)(_jbox* box, double factor)) {
    // NaN counts as 1, because clamp would let it through.
    const double now = std::clamp(std::isnan(wanted) ? 1 : wanted, 1.0, 10.0);
    // The boxes already have the old scale, so the step is a ratio: from 2 to 3 it is 1.5, and a
    // width that was 100 at first goes from 200 to 300.
    const double step = now / std::exchange(scale, now);
    jpatchline_beginsort();
    for (_jbox* const box : all_boxes(x))
        scale_box(box, step);
    jpatchline_endsort();
}

extern "C" {
void jpatcher_scale(_jpatcher* x, double scale) {
    scale_all(x, x->boxscale, scale, jpatcher_scalebox);
}

void jpatcher_scalefonts(_jpatcher* x, double scale) {
    scale_all(x, x->fontscale, scale, jpatcher_scaleboxfont);
}
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
