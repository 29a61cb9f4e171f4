// The views of a patcher. Main thread.
#pragma once

#include "patcher/functions.h"
#include "patcher/walkedpatcher.h"
#include "zub/linklist.h"

#include <iterator>
#include <vector>

inline void* first_view(const _jpatcher* x) {
    _linklist* const views = x ? jpatcher_viewlist(x) : nullptr;
    return views ? linklist_getindex(views, 0) : nullptr;
}

void* view_withwindow(const _jpatcher* x); // null when none has a window of its own
void* view_forwindow(const _jpatcher* x);  // for what concerns windows; then any other one

// Calls function(view) for each, in the order of opening. It may close them, and free the patcher.
template <class Function> void each_view(const _jpatcher* x, Function function) {
    const _linklist* const views = x ? jpatcher_viewlist(x) : nullptr;
    const linklistelem* e = views ? views->head : nullptr;
    if (!e)
        return;
    if (!e->next) { // as a rule
        function(e->thing);
        return;
    }
    void* few[8]; // enough for most patchers, without an allocation
    std::vector<void*> many;
    size_t count = 0;
    for (; e && count < std::size(few); e = e->next)
        few[count++] = e->thing;
    for (; e; e = e->next)
        many.push_back(e->thing);
    const WalkedPatcher walked(x);
    const auto call = [&](void* view) {
        if (walked.unchanged() ||
            (walked.there() && linklist_objptr2index(jpatcher_viewlist(x), view) >= 0))
            function(view);
    };
    for (size_t i = 0; i < count; ++i)
        call(few[i]);
    for (void* view : many)
        call(view);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
