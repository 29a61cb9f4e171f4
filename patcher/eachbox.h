// A walk through a patcher's boxes, any of which may go on the way. Main thread.
#pragma once

#include "patcher/boxes/box.h"
#include "patcher/patcher.h"
#include "patcher/walkedpatcher.h"
#include "zub/linklist.h"

#include <utility>
#include <vector>

// Calls visit(box, there) from the first box to the last, until one answers not 0. there() tells
// whether the box is still in the patcher.
template <class Visit> long each_box(_jpatcher* x, Visit visit) {
    if (!x || !x->boxes)
        return 0;
    const WalkedPatcher walked(x);
    std::vector<std::pair<_jbox*, symbol*>> boxes;
    boxes.reserve(x->boxes->count);
    for (const linklistelem* e = x->boxes->head; e; e = e->next)
        if (auto* box = (_jbox*)e->thing) {
            __builtin_prefetch(&box->firstin); // a large patcher's boxes lie far apart
            boxes.emplace_back(box, box->id);
        }
    for (const auto& [box, id] : boxes) {
        const auto there = [&, box = box, id = id] {
            return walked.unchanged() || (walked.there() && jpatcher_getboxfromid(x, id) == box);
        };
        if (there())
            if (long result = visit(box, there))
                return result;
    }
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
