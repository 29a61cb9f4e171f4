// The views of a patcher. Main thread.
#pragma once

#include "patcher/patcher.h"
#include "zub/linklist.h"

inline void* first_view(const _jpatcher* x) {
    return x && x->views ? linklist_getindex(x->views, 0) : nullptr;
}

// Calls function(view) for each, in the order of opening. It may close them.
template <class Function> void each_view(const _jpatcher* x, Function function) {
    if (x && x->views)
        linklist_funall(
            x->views,
            (method) + [](void* view, Function* function) -> long {
                (*function)(view);
                return 0;
            },
            &function);
}
