// Cords that find their way round the boxes of their patcher.
#pragma once

#include "patcher/cords/jpatchline.h"

struct astar;
struct astarnode;

extern "C" {
// Gives the cord the corners of the cheapest way. -1 when it was lined up instead, as none was
// found in time.
long jpatchline_route(_jpatchline* line);
// The same for several cords, which take no more time than one may.
long jpatchline_routeall(long count, _jpatchline* const* lines);
// What a step into a cell costs: turns, boxes and places near them are dear.
int64_t jpatchline_movementcost(_jpatchline* line, astar* search, const astarnode* node, int64_t x,
                                int64_t y, int64_t direction);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
