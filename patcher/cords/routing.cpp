#include "patcher/cords/routing.h"

#include "patcher/cords/astar.h"
#include "patcher/cords/celltable.h"
#include "patcher/fields.h"
#include "zub/atom.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <utility>
#include <vector>

constexpr int64_t cell_size = 3;          // pixels
constexpr int64_t near_box = 10;          // pixels around a box that cords avoid
constexpr double longest_search = 1500.0; // milliseconds, for all cords that are routed at once

enum obstacle : uint8_t { FREE, NEAR, BOX };

// Cells from `left` and `top` to those before `right` and `bottom`.
struct area {
    int64_t left, top, right, bottom;
    obstacle kind;

    area common(int64_t x, int64_t y, int64_t side) const {
        return {std::max(left, x), std::max(top, y), std::min(right, x + side),
                std::min(bottom, y + side), kind};
    }
    bool empty() const { return left >= right || top >= bottom; }
};

// What lies in the cells of a patcher, while cords look for their way. A place is looked at when a
// search first comes there: boxes may be as large as they like.
struct jpatchline_routedata {
    void add(obstacle kind, int64_t x, int64_t y, int64_t width, int64_t height) {
        // Cells left of and above the origin have a cost of their own.
        const auto first = [](int64_t pixel) { return std::max<int64_t>(pixel, 0) / cell_size; };
        const auto end = [](int64_t pixel) {
            return (std::max<int64_t>(pixel, 0) + cell_size - 1) / cell_size;
        };
        const area covered{first(x), first(y), end(x + width), end(y + height), kind};
        if (width > 0 && height > 0 && !covered.empty())
            areas.push_back(covered);
    }

    obstacle at(int64_t x, int64_t y) {
        return cells.at(x, y, [this](obstacle* square, int64_t left, int64_t top) {
            constexpr int64_t side = CellTable<obstacle>::side;
            for (const area& each : areasNear(left, top)) {
                const area covered = each.common(left, top, side);
                for (int64_t row = covered.top; row < covered.bottom; ++row)
                    for (int64_t column = covered.left; column < covered.right; ++column) {
                        obstacle& cell = square[(row - top) * side + column - left];
                        cell = std::max(cell, each.kind);
                    }
            }
        });
    }

private:
    struct region {
        bool known = false;
        std::vector<area> areas;
    };
    static constexpr int64_t region_size = 64; // cells

    const std::vector<area>& areasNear(int64_t x, int64_t y) {
        const int64_t column = x / region_size, row = y / region_size;
        region& here = regions.at(column, row);
        if (!here.known)
            for (const area& each : areas)
                if (!each.common(column * region_size, row * region_size, region_size).empty())
                    here.areas.push_back(each);
        here.known = true;
        return here.areas;
    }

    std::vector<area> areas;
    CellTable<region> regions;
    CellTable<obstacle> cells;
};

static bool encloses(const _rect& outer, const _rect& inner) {
    return outer.x <= inner.x && outer.y <= inner.y &&
           outer.x + outer.width >= inner.x + inner.width &&
           outer.y + outer.height >= inner.y + inner.height;
}

// A box around one of the cord's two boxes, such as a panel behind it, is no obstacle. The two are.
static bool is_behind_end(const _jbox* box, const _jpatchline* line) {
    for (const _jbox* const end : {line->box1, line->box2})
        if (box != end && encloses(box->patching_rect, end->patching_rect))
            return true;
    return false;
}

// Takes any number, also NaN and those that no integer can hold.
static int64_t whole(double pixels) {
    return (int64_t)std::max(-1e9, std::min(pixels, 1e9));
}

namespace {
// Cords with the same boxes behind their ends share what was found out about the patcher.
class Surroundings {
public:
    jpatchline_routedata* of(const _jpatchline* line) {
        std::vector<const _jbox*> behind;
        const auto each_box = [line](auto fn) {
            for (const linklistelem* e = jpatcher_boxlist(line->patcher)->head; e; e = e->next)
                if (const auto* const box = (const _jbox*)e->thing; box && box->firstin)
                    fn(box);
        };
        each_box([&](const _jbox* box) {
            if (is_behind_end(box, line))
                behind.push_back(box);
        });
        const auto [found, isnew] = known.try_emplace({line->patcher, behind});
        jpatchline_routedata& cells = found->second;
        if (isnew)
            each_box([&, next = behind.begin()](const _jbox* box) mutable {
                if (next != behind.end() && *next == box) {
                    ++next;
                    return;
                }
                const _rect& r = box->patching_rect;
                const int64_t x = whole(r.x), y = whole(r.y), width = whole(r.width),
                              height = whole(r.height);
                cells.add(BOX, x, y, width, height);
                cells.add(NEAR, x - near_box, y - near_box, width + 2 * near_box,
                          height + 2 * near_box);
            });
        return &cells;
    }

private:
    std::map<std::pair<const _jpatcher*, std::vector<const _jbox*>>, jpatchline_routedata> known;
};
} // namespace

int64_t jpatchline_movementcost(_jpatchline* line, astar* search, const astarnode* node, int64_t x,
                                int64_t y, int64_t direction) {
    int64_t cost = astar_movementcost(search, node, x, y);
    if (direction != node->direction)
        cost *= 2;
    if (x < 0 || y < 0)
        return 10 * cost;
    const obstacle kind = line->routedata ? line->routedata->at(x, y) : FREE;
    return kind == BOX ? 50 * cost : kind == NEAR ? 2 * cost : cost;
}

// The ends and the corners of a way, in pixels. The vertical pieces at the ports need no corner.
static std::vector<_pt> corners_of(const astarpoint* cells, long count, _pt start, _pt end) {
    std::vector<_pt> corners;
    const auto add = [&](const astarpoint& cell) {
        corners.push_back({double(cell.x * cell_size), double(cell.y * cell_size)});
    };
    add(cells[0]);
    for (long i = 1; i + 1 < count; ++i)
        if (cells[i].x - cells[i - 1].x != cells[i + 1].x - cells[i].x ||
            cells[i].y - cells[i - 1].y != cells[i + 1].y - cells[i].y)
            add(cells[i]);
    add(cells[count - 1]);
    if (corners.size() == 2) {
        corners[1].y = corners[0].y;
    } else {
        if (corners.back().x == corners[corners.size() - 2].x)
            corners.pop_back();
        if (corners.size() > 1 && corners[0].x == corners[1].x)
            corners.erase(corners.begin());
    }
    corners.front().x = start.x;
    corners.back().x = end.x;
    return corners;
}

static void set_corners(_jpatchline* line, const std::vector<_pt>& corners) {
    std::vector<atom> atoms;
    for (const _pt& corner : corners) {
        atom_setfloat(&atoms.emplace_back(), corner.x);
        atom_setfloat(&atoms.emplace_back(), corner.y);
    }
    jpatchline_settrail(line, (long)atoms.size(), atoms.data());
}

// None when there is no way, or none was found in time.
static std::vector<_pt> find_corners(_jpatchline* line, Surroundings& surroundings,
                                     long milliseconds) {
    _pt start, end;
    jpatchline_getstartpoint(line, &start.x, &start.y);
    jpatchline_getendpoint(line, &end.x, &end.y);
    line->routedata = surroundings.of(line);
    astar* const search = astar_new(line, milliseconds);
    astar_setorthogonal(search, 1);
    long count = 0;
    astarpoint* cells = nullptr;
    if (!astar_process(search, whole(start.x) / cell_size, whole(start.y) / cell_size + 1,
                       whole(end.x) / cell_size, whole(end.y) / cell_size - 1))
        astar_getpath(search, &count, &cells);
    astar_free(search);
    line->routedata = nullptr;
    std::vector<_pt> corners;
    if (count == 1) {
        const astarpoint twice[] = {cells[0], cells[0]};
        corners = corners_of(twice, 2, start, end);
    } else if (count) {
        corners = corners_of(cells, count, start, end);
    }
    sysmem_freeptr(cells);
    return corners;
}

long jpatchline_routeall(long count, _jpatchline* const* lines) {
    using Clock = std::chrono::steady_clock;
    const auto begin = Clock::now();
    const auto left = [begin] {
        return longest_search -
               std::chrono::duration<double, std::milli>(Clock::now() - begin).count();
    };
    struct way {
        _jpatchline* line;
        std::vector<_pt> corners;
    };
    std::vector<way> ways;
    for (long i = 0; i < count; ++i)
        if (lines[i]->box1 && lines[i]->box2)
            ways.push_back({lines[i], {}});
    const bool complete = (long)ways.size() == count;

    // Each gets its share of the time. Those that need more try again with what the others left.
    Surroundings surroundings;
    std::vector<way*> waiting;
    for (way& each : ways)
        waiting.push_back(&each);
    while (!waiting.empty() && left() > 0) {
        std::vector<way*> late;
        for (size_t i = 0; i < waiting.size(); ++i) {
            const double share = left() / double(waiting.size() - i);
            if (share > 0)
                waiting[i]->corners =
                    find_corners(waiting[i]->line, surroundings, std::max(1L, (long)share));
            if (waiting[i]->corners.empty())
                late.push_back(waiting[i]);
        }
        waiting = std::move(late);
    }
    for (const way& each : ways)
        if (each.corners.empty())
            jpatchline_lineup(each.line);
        else
            set_corners(each.line, each.corners);
    return complete && waiting.empty() ? 0 : -1;
}

long jpatchline_route(_jpatchline* line) {
    return jpatchline_routeall(1, &line);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
