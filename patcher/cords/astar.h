// The cheapest way from one cell of a grid to another (A*). Whoever makes the search may have costs
// of its own: its methods "movementcost" and "heuristiccost".
//
// Each search runs once, on one thread.
#pragma once

#include "zub/base.h"

struct astar;

// A cell that the search has seen.
struct astarnode {
    astarnode* parent; // null for the start
    int64_t direction; // by which it was reached
    int64_t x, y;
    int64_t f, g, h; // the whole way, the way so far, and the rest at best
};

struct astarpoint {
    int64_t x, y;
};

extern "C" {
astar* astar_new(void* owner, long milliseconds); // that the search may take
void astar_free(astar* search);
void astar_setorthogonal(astar* search, long on); // never across the corners of cells

// 0, or -1 when there is no way or the time is over.
long astar_process(astar* search, int64_t startx, int64_t starty, int64_t goalx, int64_t goaly);
// From the start to the goal; the caller frees the points with sysmem_freeptr. None without a way.
void astar_getpath(astar* search, long* count, astarpoint** points);

// The usual costs.
int64_t astar_movementcost(astar* search, const astarnode* node, int64_t x, int64_t y);
int64_t astar_heuristiccost(astar* search, int64_t x, int64_t y);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
