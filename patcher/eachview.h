// The views of a patcher. Main thread.
#pragma once

#include "patcher/patcher.h"
#include "zub/linklist.h"

#include <vector>

inline void* first_view(const _jpatcher* x) {
    return x && x->views ? linklist_getindex(x->views, 0) : nullptr;
}

// Calls function(view) for each, in the order of opening. It may close them, and free the patcher.
template <class Function> void each_view(const _jpatcher* x, Function function) {
    const linklistelem* e = x && x->views ? x->views->head : nullptr;
    if (!e)
        return;
    if (!e->next) { // as a rule
        function(e->thing);
        return;
    }
    std::vector<void*> views;
    for (; e; e = e->next)
        views.push_back(e->thing);
    symbol* const id = x->patcherid;
    for (void* view : views) {
        if (jpatcher_frompatcherid(id) != x)
            return;
        if (linklist_objptr2index(x->views, view) >= 0)
            function(view);
    }
}
