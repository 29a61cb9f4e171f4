// Where the messages and signals that leave an outlet come from. The outlets of a subpatcher, and
// those of the inlet boxes in it, stand for the outlets that are connected on their other side.
#pragma once

#include "kernel/messaging/sends.h"

#include <algorithm>
#include <vector>

template <class Function>
bool any_source(outlet* x, const Function& fn, std::vector<const outlet*>& visited) {
    if (!x || !is_outlet(x) || std::find(visited.begin(), visited.end(), x) != visited.end())
        return false; // a subpatcher may feed its own inlet
    visited.push_back(x);
    if (!x->chained)
        return fn(x);
    for (const dll* c = x->chained->back_connections; c; c = c->next)
        if (any_source((outlet*)c->function, fn, visited))
            return true;
    return false;
}

// Calls fn for each of them once, until it answers true.
template <class Function> bool any_source(outlet* x, const Function& fn) {
    std::vector<const outlet*> visited;
    return any_source(x, fn, visited);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
