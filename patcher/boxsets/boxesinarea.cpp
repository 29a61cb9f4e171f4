/*
 * Answers which boxes touch a rectangle out of a row of copied places, one row for each patcher,
 * built by the first question and again when the mode changes. Additions, removals and moves amend
 * only a row that is known. Where amending would take too long they mark it unknown, and the next
 * question builds it anew.
 */
#include "patcher/boxsets/boxesinarea.h"

#include "patcher/boxes/box.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "zub/jpatcher.h"
#include "zub/linklist.h"

#include <algorithm>

namespace {
struct placedbox {
    _rect rect; // where it was when the row was made, or when it came
    _jbox* box;
};

struct row {
    std::vector<placedbox> boxes;
    std::vector<_jbox*> moved; // since then
    bool known = false, presentation = false;
};
} // namespace

// Both how far back a removal looks and how many moved boxes are listed before the row is given
// up.
constexpr size_t few = 100;

static const _rect& place_of(const _jbox* box, bool presentation) {
    return presentation ? box->presentation_rect : box->patching_rect;
}

// Edges count: an area that ends at x = 10 touches a box that begins there.
static bool touch(const _rect& a, const _rect& b) {
    return a.y <= b.y + b.height && a.y + a.height >= b.y && a.x <= b.x + b.width &&
           a.x + a.width >= b.x;
}

std::vector<_jbox*> boxesinarea_find(_jpatcher* x, bool presentation, const _rect& area) {
    row& all = record_of<row>(x);
    if (!all.known || all.presentation != presentation) {
        all = {{}, {}, true, presentation};
        for (const linklistelem* e = x->boxes ? x->boxes->head : nullptr; e; e = e->next)
            if (auto* const box = (_jbox*)e->thing)
                all.boxes.push_back({place_of(box, presentation), box});
    }
    std::vector<_jbox*> found = all.moved;
    for (const placedbox& each : all.boxes)
        if (touch(each.rect, area))
            found.push_back(each.box);
    // Moved boxes came in unchecked, and others may have matched by an old place, so the present
    // rectangles decide.
    std::erase_if(found,
                  [&](const _jbox* box) { return !touch(place_of(box, presentation), area); });
    return found;
}

static row* known_row(_jpatcher* x) {
    return x && peek_record<row>(x).known ? &record_of<row>(x) : nullptr;
}

void boxesinarea_add(_jpatcher* x, _jbox* box) {
    if (row* const all = known_row(x))
        all->boxes.push_back({place_of(box, all->presentation), box});
}

// Those that came last are mostly the first to go, as by undo.
void boxesinarea_remove(_jpatcher* x, const _jbox* box) {
    row* const all = known_row(x);
    if (!all)
        return;
    const auto last = all->boxes.rbegin();
    const auto end = last + (long)std::min(few, all->boxes.size());
    const auto found =
        std::find_if(last, end, [box](const placedbox& each) { return each.box == box; });
    // A box further back than the last 100 costs the row.
    all->known = found != end;
    if (!all->known)
        return;
    *found = all->boxes.back();
    all->boxes.pop_back();
    std::erase(all->moved, box);
}

void boxesinarea_moved(_jpatcher* x, _jbox* box) {
    row* const all = known_row(x);
    if (!all || std::find(all->moved.begin(), all->moved.end(), box) != all->moved.end() ||
        jpatcher_getboxfromid(x, box->id) != box) // it is only being made
        return;
    // The 101st box to move is not listed: the row is dropped instead.
    all->known = all->moved.size() < few;
    if (all->known)
        all->moved.push_back(box);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
