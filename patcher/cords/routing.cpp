#include "patcher/cords/routing.h"

#include "patcher/cords/astar.h"
#include "patcher/cords/celltable.h"
#include "patcher/patcher.h"
#include "zub/atom.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <utility>
#include <vector>

constexpr int64_t cell_size = 3; // pixels
constexpr int64_t near_box = 10; // pixels around a box that cords avoid

enum obstacle : uint8_t { FREE, NEAR, BOX };

// What lies in each cell of the patcher, while a cord looks for its way.
struct jpatchline_routedata {
    CellTable<obstacle> cells;

    // Cells left of and above the origin have a cost of their own.
    void add(obstacle kind, int64_t x, int64_t y, int64_t width, int64_t height) {
        const int64_t left = std::max<int64_t>(x, 0) / cell_size,
                      top = std::max<int64_t>(y, 0) / cell_size;
        for (int64_t row = top; row * cell_size < y + height; ++row)
            for (int64_t column = left; column * cell_size < x + width; ++column) {
                obstacle& cell = cells.at(column, row);
                cell = std::max(cell, kind);
            }
    }
};

static bool encloses(const _rect& outer, const _rect& inner) {
    return outer.x <= inner.x && outer.y <= inner.y &&
           outer.x + outer.width >= inner.x + inner.width &&
           outer.y + outer.height >= inner.y + inner.height;
}

// A panel behind one of the two boxes is no obstacle. The two are.
static bool is_obstacle(const _jpatchline* line, const _jbox* box) {
    for (const _jbox* const end : {line->box1, line->box2})
        if (box != end && encloses(box->patching_rect, end->patching_rect))
            return false;
    return box->firstin != nullptr;
}

static void jpatchline_route_init(_jpatchline* line) {
    line->routedata = new jpatchline_routedata;
    constexpr double farthest = 100'000; // pixels: nobody draws cords around what lies there
    for (const linklistelem* e = line->patcher->boxes->head; e; e = e->next) {
        const auto* const box = (const _jbox*)e->thing;
        if (!box || !is_obstacle(line, box))
            continue;
        const _rect& r = box->patching_rect;
        if (!(r.width >= 1 && r.height >= 1 && r.x + r.width < farthest &&
              r.y + r.height < farthest && r.x > -farthest && r.y > -farthest))
            continue;
        const auto x = (int64_t)r.x, y = (int64_t)r.y, width = (int64_t)r.width,
                   height = (int64_t)r.height;
        line->routedata->add(BOX, x, y, width, height);
        line->routedata->add(NEAR, x - near_box, y - near_box, width + 2 * near_box,
                             height + 2 * near_box);
    }
}

static void jpatchline_route_uninit(_jpatchline* line) {
    delete std::exchange(line->routedata, nullptr);
}

int64_t jpatchline_movementcost(_jpatchline* line, astar* search, const astarnode* node, int64_t x,
                                int64_t y, int64_t direction) {
    int64_t cost = astar_movementcost(search, node, x, y);
    if (direction != node->direction)
        cost *= 2;
    if (x < 0 || y < 0)
        return 10 * cost;
    const obstacle kind = line->routedata ? line->routedata->cells.at(x, y) : FREE;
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

long jpatchline_route(_jpatchline* line) {
    constexpr long longest_search = 1500; // milliseconds
    _pt start, end;
    if (!line->box1 || !line->box2 || jpatchline_getstartpoint(line, &start.x, &start.y) ||
        jpatchline_getendpoint(line, &end.x, &end.y))
        return -1;
    jpatchline_route_init(line);
    astar* const search = astar_new(line, longest_search);
    astar_setorthogonal(search, 1);
    const long result =
        astar_process(search, (int64_t)start.x / cell_size, (int64_t)start.y / cell_size + 1,
                      (int64_t)end.x / cell_size, (int64_t)end.y / cell_size - 1);
    long count = 0;
    astarpoint* cells = nullptr;
    if (!result)
        astar_getpath(search, &count, &cells);
    if (count > 0) {
        const std::vector<astarpoint> single(2, cells[0]);
        set_corners(line, count == 1 ? corners_of(single.data(), 2, start, end)
                                     : corners_of(cells, count, start, end));
    } else {
        jpatchline_lineup(line);
    }
    sysmem_freeptr(cells);
    astar_free(search);
    jpatchline_route_uninit(line);
    return count > 0 ? 0 : -1;
}
