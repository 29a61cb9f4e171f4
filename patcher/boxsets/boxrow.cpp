/*
 * Keeps a patcher's boxes in a vector beside its linked list, filled on the first request and then
 * updated as boxes come and go; while known is false its content counts for nothing, and the next
 * request walks the list again.
 */
#include "patcher/boxsets/boxrow.h"

#include "patcher/patcher.h"
#include "patcher/records.h"
#include "zub/linklist.h"

#include <algorithm>

namespace {
struct row {
    std::vector<_jbox*> boxes;
    bool known = false;
};
} // namespace

const std::vector<_jbox*>& boxrow(_jpatcher* x) {
    row& all = record_of<row>(x);
    if (!all.known) {
        all.boxes.clear();
        for (const linklistelem* e = x->boxes ? x->boxes->head : nullptr; e; e = e->next)
            if (e->thing)
                all.boxes.push_back((_jbox*)e->thing);
        all.known = true;
    }
    // This refers to the kept vector itself, so adding or removing a box changes it under the
    // caller.
    return all.boxes;
}

void boxrow_add(_jpatcher* x, _jbox* box) {
    if (peek_record<row>(x).known)
        record_of<row>(x).boxes.push_back(box);
}

// Those that came last are mostly the first to go, as by undo.
void boxrow_remove(_jpatcher* x, const _jbox* box) {
    if (!peek_record<row>(x).known)
        return;
    constexpr long few = 100;
    row& all = record_of<row>(x);
    const auto last = all.boxes.rbegin();
    const auto end = last + std::min(few, (long)all.boxes.size());
    // The last box fills the gap, so the order can differ from the list's: A, B, C, D without B
    // becomes A, D, C. A box further back than the last 100 causes a refill instead.
    if (const auto found = std::find(last, end, box); found != end) {
        *found = all.boxes.back();
        all.boxes.pop_back();
    } else {
        all.known = false;
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
