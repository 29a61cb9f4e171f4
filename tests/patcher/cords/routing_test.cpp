// Ways of cords round the boxes of their patcher.
#include "kernel/object/symbol_literal.h"
#include "patcher/cords/astar.h"
#include "patcher/cords/routing.h"
#include "tests/patcher/support/patcher.h"
#include "tests/support/stored.h"
#include "zub/atom.h"
#include "zub/object.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

namespace {

// Runs one search from start to goal and returns a copy of its cells. astar_getpath fills an array
// that the caller owns, so it is copied into the vector before sysmem_freeptr releases it. With a
// count of 0 and null points the vector is simply empty. EXPECT_EQ doesn't leave the function, so
// the search is freed also when it found no way.
std::vector<astarpoint> way(int64_t x, int64_t y, int64_t goalx, int64_t goaly, bool orthogonal) {
    // The second argument limits the time of the search: GivesUpWhenTheTimeIsOver passes 0 and
    // gets no way at all.
    astar* const search = astar_new(nullptr, 1000);
    astar_setorthogonal(search, orthogonal);
    EXPECT_EQ(astar_process(search, x, y, goalx, goaly), 0);
    long count = 0;
    astarpoint* points = nullptr;
    astar_getpath(search, &count, &points);
    std::vector<astarpoint> result(points, points + count);
    sysmem_freeptr(points);
    astar_free(search);
    return result;
}

} // namespace

// The expected counts include both ends. Orthogonal ways take |dx| + |dy| + 1 cells: from -3,-40
// to 2,4 that is 5 + 44 + 1 = 50. With diagonal steps it is the larger distance plus one: from 2,2
// to 8,8 it is 6 + 1 = 7.
TEST(AStar, FindsTheWayAlsoAcrossTheOrigin) {
    const struct {
        int64_t x, y, goalx, goaly;
        bool orthogonal;
        size_t cells;
    } cases[] = {
        {0, 0, 0, 0, true, 1},  {0, 0, 5, 0, true, 6},     {-3, -40, 2, 4, true, 50},
        {2, 2, 8, 8, false, 7}, {40, 0, -30, 5, true, 76},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.goalx);
        const std::vector<astarpoint> cells = way(c.x, c.y, c.goalx, c.goaly, c.orthogonal);
        // Has to be an ASSERT, since front() and back() below need at least one cell.
        ASSERT_EQ(cells.size(), c.cells);
        EXPECT_EQ(cells.front().x, c.x);
        EXPECT_EQ(cells.back().y, c.goaly);
        for (size_t i = 1; i < cells.size(); ++i) {
            const int64_t dx = std::abs(cells[i].x - cells[i - 1].x),
                          dy = std::abs(cells[i].y - cells[i - 1].y);
            // Neighbouring cells must differ, and by one step at most: orthogonally one coordinate
            // changes by 1, otherwise both may.
            EXPECT_EQ(c.orthogonal ? dx + dy : std::max(dx, dy), 1);
        }
    }
}

TEST(AStar, GivesUpWhenTheTimeIsOver) {
    astar* const search = astar_new(nullptr, 0);
    EXPECT_EQ(astar_process(search, 0, 0, 100'000, 100'000), -1);
    // Starts at 1, so that the 0 expected below can only have been written by astar_getpath.
    long count = 1;
    astarpoint* points = nullptr;
    astar_getpath(search, &count, &points);
    EXPECT_EQ(count, 0);
    astar_free(search);
}

namespace {

class CordRouting : public PatcherTest {
protected:
    // Makes a box of which the JSON gives nothing but the rectangle, as x, y, width and height.
    static _jbox* put(_jpatcher* p, int x, int y, int width = 80, int height = 22) {
        const std::string rect = std::to_string(x) + ", " + std::to_string(y) + ", " +
                                 std::to_string(width) + ", " + std::to_string(height);
        return new_box(p, ("{\"patching_rect\": [" + rect + "]}").c_str());
    }
    // The arguments go by position: patcher, source box, outlet, destination box, inlet. Both
    // ports are 0 here. The patcher is taken from the source, so both boxes must lie in the same
    // one.
    static _jpatchline* connect(_jbox* from, _jbox* to) {
        atom arguments[5];
        atom_setobj(arguments, from->patcher);
        atom_setobj(arguments + 1, from);
        atom_setlong(arguments + 2, 0);
        atom_setobj(arguments + 3, to);
        atom_setlong(arguments + 4, 0);
        return (_jpatchline*)object_new_typed("nobox"_sym, "jpatchline"_sym, 5, arguments);
    }
    // The index isn't checked; it must be below trail->count.
    static _pt at(_jpatchline* line, int index) { return line->trail->points[index]; }
    // Whether a piece of the cord lies in the box.
    static bool crosses(_jpatchline* line, const _jbox* box) {
        // The trail holds only the corners between the ends, so the start goes before them and the
        // end after them. A trail of 2 corners thus gives 4 points and 3 pieces to test.
        std::vector<_pt> points(1);
        jpatchline_getstartpoint(line, &points[0].x, &points[0].y);
        points.insert(points.end(), line->trail->points, line->trail->points + line->trail->count);
        // The vector must have its full size before the address of its last point is taken, as
        // growing may move the points.
        points.emplace_back();
        jpatchline_getendpoint(line, &points.back().x, &points.back().y);
        for (size_t i = 1; i < points.size(); ++i)
            if (jpatchline_lineintersectsrect(points[i - 1], points[i], box->patching_rect))
                return true;
        return false;
    }
};

} // namespace

// The same cord is routed twice: first with a free way, then with a box across it and a panel
// around everything. Both ends lie inside the panel, so a router that took it for an obstacle
// could not reach them.
TEST_F(CordRouting, GoesRoundBoxesButNotRoundThePanelBehindThem) {
    _jpatcher* const p = new_patcher();
    _jbox* const from = put(p, 100, 20);
    _jbox* const to = put(p, 100, 300);
    _jpatchline* const line = connect(from, to);
    ASSERT_NE(line, nullptr);
    EXPECT_EQ(jpatchline_route(line), 0);
    ASSERT_EQ(line->trail->count, 2); // straight down
    EXPECT_EQ(at(line, 0).x, at(line, 1).x);

    // Spans x from 40 to 200, while the upper box spans 100 to 180: no cord straight down from
    // there can miss it.
    _jbox* const between = put(p, 40, 140, 160, 40);
    put(p, 0, 0, 600, 600); // a panel
    EXPECT_EQ(jpatchline_route(line), 0);
    // Getting out of the column and back into it takes four corners: down, aside, down past the
    // box, back, and down again.
    EXPECT_GE(line->trail->count, 4);
    EXPECT_FALSE(crosses(line, between));
    // Neighbouring corners must share x or y, so that no piece between them is slanted.
    for (int i = 1; i < line->trail->count; ++i)
        EXPECT_TRUE(at(line, i).x == at(line, i - 1).x || at(line, i).y == at(line, i - 1).y) << i;
    EXPECT_EQ(line->routedata, nullptr);
}

// Routing all cords in one call must give exactly the corners that routing them one by one gave.
// The cords are displaced in between, so that the second result can't be a leftover of the first.
TEST_F(CordRouting, LeadsSeveralCordsAsEachForItselfAlsoBesideVastBoxes) {
    _jpatcher* const p = new_patcher();
    put(p, 0, 0, 400, 150);           // a panel behind two of the ends
    put(p, 320, 160, 90'000, 90'000); // only the last cord ends in there
    // Lies between the rows of ends, which stop at y 122 above and begin at 340 below.
    put(p, 40, 200, 200, 40);
    std::vector<_jpatchline*> lines;
    for (const int x : {10, 120, 220, 500})
        lines.push_back(connect(put(p, x, 100), put(p, x + 20, 340)));
    // Flattens all trails into one list of numbers. The count of each goes first, so that the same
    // points shared out differently among the cords don't compare equal.
    const auto corners = [&] {
        std::vector<double> all;
        for (_jpatchline* const line : lines) {
            all.push_back((double)line->trail->count);
            for (int i = 0; i < line->trail->count; ++i)
                all.insert(all.end(), {at(line, i).x, at(line, i).y});
        }
        return all;
    };
    for (_jpatchline* const line : lines)
        EXPECT_EQ(jpatchline_route(line), 0);
    const std::vector<double> alone = corners();
    for (_jpatchline* const line : lines)
        jpatchline_lineup(line);
    // Unless lining up really moved something, the last comparison would prove nothing.
    EXPECT_NE(corners(), alone);
    EXPECT_EQ(jpatchline_routeall((long)lines.size(), lines.data()), 0);
    EXPECT_EQ(corners(), alone);
}

// Which of several ways of one length it takes decides where cords lie.
TEST(AStar, TakesTheSameOfSeveralWays) {
    const struct {
        int64_t x, y, goalx, goaly;
    } cases[] = {{0, 0, 0, 0}, {0, 0, 3, 4}, {2, 9, -3, 7}, {-9, -9, -4, -9}, {5, 1, 1, -5}};
    std::string told;
    for (const auto& c : cases)
        for (const bool orthogonal : {true, false}) {
            // The heading of each way names only goal and mode; the start can be seen from its
            // first cell.
            told += std::to_string(c.goalx) + "," + std::to_string(c.goaly) +
                    (orthogonal ? " orthogonal\n " : "\n ");
            for (const astarpoint& cell : way(c.x, c.y, c.goalx, c.goaly, orthogonal))
                told += " " + std::to_string(cell.x) + "," + std::to_string(cell.y);
            told += "\n";
        }
    // Five cases in two modes make ten ways in one text. A change in how the search decides
    // between equal ways shows up here, even where the lengths tested above stay the same.
    expect_stored("tests/patcher/cords/ways.txt", told);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
