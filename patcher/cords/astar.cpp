/*
 * Searches a way between two cells of a grid by opening cells in the order of their estimated
 * total cost. astar_process takes the first open cell from a heap, closes it and opens or improves
 * its neighbours, until the goal is closed, nothing is open or the time is over. Each node points
 * to the one it was reached from, and astar_getpath follows these links back from the goal. The
 * owner's cost methods are used where it has them, else the usual ones, which read the goal that
 * astar_process has stored. Cells, heap and counter aren't reset, so a second run would meet the
 * closed cells of the first.
 */
#include "patcher/cords/astar.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/cords/celltable.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <vector>

namespace {

typedef int64_t (*movementcost)(void*, astar*, const astarnode*, int64_t, int64_t, int64_t);
typedef int64_t (*heuristiccost)(void*, astar*, int64_t, int64_t);

enum state : uint8_t { UNSEEN, OPEN, CLOSED };

struct Cell {
    astarnode node;
    state progress;
};

struct OpenCell {
    uint64_t place; // in the order of the open ones
    Cell* cell;

    // Turned round, because the heap functions of the standard library keep the greatest element
    // in front.
    bool operator<(const OpenCell& other) const { return place > other.place; } // cheapest on top
};

int64_t usual_movementcost(void*, astar* search, const astarnode* node, int64_t x, int64_t y,
                           int64_t) {
    return astar_movementcost(search, node, x, y);
}

int64_t usual_heuristiccost(void*, astar* search, int64_t x, int64_t y) {
    return astar_heuristiccost(search, x, y);
}

// Clockwise from the upper left.
constexpr astarpoint neighbours[] = {{-1, -1}, {0, -1}, {1, -1}, {1, 0},
                                     {1, 1},   {0, 1},  {-1, 1}, {-1, 0}};

} // namespace

struct astar {
    void* owner;
    long milliseconds;
    bool orthogonal = false;
    astarpoint goal{};
    // Each square of cells has its own allocation, so a cell stays where it is while the table
    // grows; the heap and the parent links rely on that.
    CellTable<Cell> cells;
    std::vector<OpenCell> open; // a heap. Cells that got cheaper stand there once more
    uint32_t inserted = 0;

    // Among cells of the same cost the last one comes first.
    void insert(Cell& cell) {
        cell.progress = OPEN;
        // f decides first, as it fills the upper half; it has to lie between 0 and UINT32_MAX. The
        // lower half shrinks with each insertion: of two cells with f 40, the second gets a place
        // that is smaller by one and is taken first.
        open.push_back({(uint64_t)cell.node.f << 32 | (UINT32_MAX - inserted++), &cell});
        std::push_heap(open.begin(), open.end());
    }

    Cell* take() {
        while (!open.empty()) {
            std::pop_heap(open.begin(), open.end());
            Cell* const first = open.back().cell;
            open.pop_back();
            if (first->progress == OPEN) // else it was taken when it was cheaper
                return first;
        }
        return nullptr;
    }
};

astar* astar_new(void* owner, long milliseconds) {
    auto* const search = new astar;
    search->owner = owner;
    search->milliseconds = milliseconds;
    return search;
}

void astar_free(astar* search) {
    delete search;
}

void astar_setorthogonal(astar* search, long on) {
    search->orthogonal = on != 0;
}

// From (0, 0) to (1, 1) both differences are 1, which costs 14; to (1, 0) it costs 10.
int64_t astar_movementcost(astar*, const astarnode* node, int64_t x, int64_t y) {
    const int64_t dx = std::abs(node->x - x), dy = std::abs(node->y - y);
    return dx == dy ? 14 * dx : 10 * (dx + dy);
}

int64_t astar_heuristiccost(astar* search, int64_t x, int64_t y) {
    return 10 * (std::abs(x - search->goal.x) + std::abs(y - search->goal.y));
}

long astar_process(astar* search, int64_t startx, int64_t starty, int64_t goalx, int64_t goaly) {
    using Clock = std::chrono::steady_clock;
    const auto end = Clock::now() + std::chrono::milliseconds(search->milliseconds);
    void* const owner = search->owner;
    const method own_movement = owner ? zgetfn(owner, "movementcost"_sym) : nullptr;
    const method own_heuristic = owner ? zgetfn(owner, "heuristiccost"_sym) : nullptr;
    const auto move = own_movement ? (movementcost)own_movement : usual_movementcost;
    const auto rest = own_heuristic ? (heuristiccost)own_heuristic : usual_heuristiccost;
    search->goal = {goalx, goaly};
    Cell& start = search->cells.at(startx, starty);
    start.node = {nullptr, 0, startx, starty, 0, 0, 0};
    search->insert(start);
    for (unsigned taken = 0; Cell* const cell = search->take(); ++taken) {
        // The first cell is checked as well, then the 65th and so on, so up to 64 cells may pass
        // before the end is noticed.
        if (taken % 64 == 0 && Clock::now() > end) // asking for the time takes as long as a cell
            return -1;
        cell->progress = CLOSED;
        const astarnode& node = cell->node;
        if (node.x == goalx && node.y == goaly)
            return 0;
        // With orthogonal set, d is 1, 3, 5 and 7, which are the straight steps in neighbours.
        for (int d = search->orthogonal; d < 8; d += search->orthogonal ? 2 : 1) {
            const int64_t x = node.x + neighbours[d].x, y = node.y + neighbours[d].y;
            Cell& next = search->cells.at(x, y);
            if (next.progress == CLOSED)
                continue;
            const bool arrives = x == goalx && y == goaly;
            const int64_t g = node.g + (arrives ? 0 : move(owner, search, &node, x, y, d));
            // With an equal cost the old parent stays.
            if (next.progress == OPEN && g >= next.node.g)
                continue;
            const int64_t h = rest(owner, search, x, y);
            next.node = {&cell->node, d, x, y, g + h, g, h};
            search->insert(next);
        }
    }
    return -1;
}

void astar_getpath(astar* search, long* count, astarpoint** points) {
    *count = 0;
    *points = nullptr;
    // When the search never came to the goal, at() may make its cell here, zeroed and so UNSEEN,
    // which gives no points.
    const Cell& goal = search->cells.at(search->goal.x, search->goal.y);
    if (goal.progress != CLOSED)
        return;
    long length = 0;
    for (const astarnode* node = &goal.node; node; node = node->parent)
        ++length;
    *points = (astarpoint*)sysmem_newptr((long)sizeof(astarpoint) * length);
    if (!*points)
        return;
    *count = length;
    // The links lead from the goal to the start, so the array is filled from its back: three cells
    // go to 2, 1 and 0. This uses up length, which is why the count is stored before.
    for (const astarnode* node = &goal.node; node; node = node->parent)
        (*points)[--length] = {node->x, node->y};
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
