// Cords that look for their way. The yardstick of the search is another one on the same grid, where
// each cell has a price of its own, so that most of them are looked at.
#include "bench/patcher/benchpatcher.h"
#include "bench/support/yardstick.h"
#include "patcher/cords/astar.h"
#include "patcher/cords/routing.h"
#include "zub/sysmem.h"

#include <boost/graph/astar_search.hpp>
#include <boost/graph/grid_graph.hpp>
#include <boost/property_map/function_property_map.hpp>
#include <chrono>
#include <cstdlib>
#include <vector>

namespace {

// Cells run from 0 to 299 both ways, and both searches go from (0, 0) to (299, 299).
constexpr long side = 300;

long price(long x, long y) {
    // Keeps our search on the grid: a way that never turns back takes 598 steps of at most 500
    // each, 299,000 in all, which is still less than a single step outside.
    if (x < 0 || y < 0 || x >= side || y >= side)
        return 1'000'000;
    // Blocks of 16 by 8 cells, repeated every 24 by 16, cost 500 a cell. The lanes between them
    // cost 10, 20, 30 or 40, scattered by the products: for (20, 3), 472567 / 8 is 59070, which
    // leaves 2 when divided by 4, so the price is 30. No cell costs less than 10, and Rest relies
    // on that.
    return x % 24 < 16 && y % 16 < 8 ? 500 : 10 + 10 * ((x * 7919 + y * 104'729) / 8 % 4);
}

// --- Ours

int64_t movementcost(void*, astar*, const astarnode*, int64_t x, int64_t y, int64_t) {
    return price(x, y);
}

// What the way costs, without its last step.
long search_way() {
    // Made once and kept. The search gets its prices from this object's movementcost method, and
    // the kernel must be running before class_new() is called.
    static void* const owner = [] {
        new_benchpatcher(); // starts the kernel
        zubclass* const c = class_new("pricelist", nullptr, nullptr, sizeof(object), nullptr, 0);
        class_addmethod(c, (method)movementcost, "movementcost", ATYPE_CANT, 0);
        return object_alloc(c);
    }();
    astar* const search = astar_new(owner, 10'000);
    // No diagonal steps, as in Boost's grid, where a cell has four neighbours at most; otherwise
    // the costs couldn't be compared.
    astar_setorthogonal(search, 1);
    astar_process(search, 0, 0, side - 1, side - 1);
    long count = 0, cost = 0;
    astarpoint* points = nullptr;
    astar_getpath(search, &count, &points);
    // Leaves out the start, which is never stepped into, and the goal. Without a way the loop
    // doesn't run and the cost stays 0, which find_way() takes as a failure.
    for (long i = 1; i + 1 < count; ++i)
        cost += price(points[i].x, points[i].y);
    sysmem_freeptr(points);
    astar_free(search);
    return cost;
}

// --- The other

using Grid = boost::grid_graph<2>;
using Cell = Grid::vertex_descriptor;

// The weight of an edge is the price of the cell it leads to, worked out when asked for. The grid
// must outlive this object.
struct Price {
    const Grid* grid;
    long operator()(const Grid::edge_descriptor& step) const {
        const Cell to = target(step, *grid);
        return price((long)to[0], (long)to[1]);
    }
};

// The steps still needed times 10, the lowest price: 5980 from the start. It never exceeds the
// true cost of the rest, and without that the way found might not be the cheapest.
struct Rest : boost::astar_heuristic<Grid, long> {
    long operator()(const Cell& cell) const {
        return 10 * (side - 1 - (long)cell[0] + side - 1 - (long)cell[1]);
    }
};

struct Arrived {};

// Boost's search has no goal of its own and would go on through the whole grid, so an exception
// ends it. When a cell is examined its cost is final, because a step lowers Rest by 10 at most and
// costs at least 10.
struct Visitor : boost::default_astar_visitor {
    void examine_vertex(const Cell& cell, const Grid&) const {
        if (cell[0] == side - 1 && cell[1] == side - 1)
            throw Arrived();
    }
};

long search_way_with_boost() {
    const Grid grid(boost::array<std::size_t, 2>{{side, side}});
    const auto index = get(boost::vertex_index, grid);
    std::vector<Cell> before(num_vertices(grid));
    std::vector<long> costs(num_vertices(grid));
    const Cell start{{0, 0}}, goal{{side - 1, side - 1}};
    try {
        boost::astar_search(
            grid, start, Rest(),
            boost::visitor(Visitor())
                .weight_map(boost::make_function_property_map<Grid::edge_descriptor>(Price{&grid}))
                .predecessor_map(boost::make_iterator_property_map(before.begin(), index))
                .distance_map(boost::make_iterator_property_map(costs.begin(), index)));
    } catch (const Arrived&) {
    }
    // Takes off the step into the goal, 40, because search_way() leaves it out as well.
    return costs[get(index, goal)] - price(side - 1, side - 1);
}

template <long (*search)()> void find_way(benchmark::State& state) {
    // A step into the goal costs us nothing, so our way may end by another cell.
    const long cost = search_way(), other = search_way_with_boost();
    // Checked before the timed loop, so that a search can't win by returning a worse way. Ours may
    // cost less than Boost's, but not more.
    if (!cost || cost > other)
        state.SkipWithError("the way isn't the cheapest");
    for (auto _ : state)
        benchmark::DoNotOptimize(search());
}

// --- In a patcher

void route(benchmark::State& state) {
    static _jpatchline* const line = [] {
        _jpatcher* const patcher = new_benchpatcher();
        std::vector<_jbox*> boxes;
        atom arguments[5];
        atom_setobj(arguments, patcher);
        for (int i = 0; i < 500; ++i) {
            boxes.push_back((_jbox*)object_new_typed("box"_sym, "benchbox"_sym, 1, arguments));
            // 25 columns and 20 rows, with gaps 30 wide and 38 high between the boxes for the cord
            // to pass. It runs from the box at (0, 0) to the one at (2160, 1140).
            jbox_setrect(boxes.back(), "patching_rect"_sym, i % 25 * 90, i / 25 * 60, 60, 22);
        }
        atom_setobj(arguments + 1, boxes.front());
        atom_setlong(arguments + 2, 0);
        atom_setobj(arguments + 3, boxes.back());
        atom_setlong(arguments + 4, 0);
        return (_jpatchline*)object_new_typed("nobox"_sym, "jpatchline"_sym, 5, arguments);
    }();
    for (auto _ : state)
        if (jpatchline_route(line))
            state.SkipWithError("no way was found");
}

// Keeps looking at the clock instead of sleeping, since a sleeping thread would use up almost no
// processor time to compare with.
void wait_50_ms(benchmark::State& state) {
    using Clock = std::chrono::steady_clock;
    for (auto _ : state)
        for (const auto end = Clock::now() + std::chrono::milliseconds(50); Clock::now() < end;)
            ;
}

YARDSTICK("find a way through 90000 cells", find_way<search_way>, "Boost's astar_search",
          find_way<search_way_with_boost>, 1.5);
YARDSTICK("route a cord among 500 boxes", route, "50 ms", wait_50_ms, 1);

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
