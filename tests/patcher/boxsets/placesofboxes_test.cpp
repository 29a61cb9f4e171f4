/*
 * Checks the functions that answer questions of place: what area boxes cover, which port or box is
 * nearest, what a point or box snaps to, which box comes next in a direction, and what lies near
 * or downstream. Most tests place boxes by hand, so the expected numbers follow from their
 * rectangles. The last one draws layouts from a fixed seed, gathers the answers in one text and
 * compares it with a stored one, so that a changed answer shows even where no rule is spelled out.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/textbox.h"
#include "tests/support/atoms.h"
#include "tests/support/stored.h"
#include "zub/atom.h"
#include "zub/boxlists.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/sysmem.h"

#include <cmath>
#include <random>
#include <set>
#include <string>
#include <vector>

class Places : public CordTest {
protected:
    void SetUp() override {
        CordTest::SetUp();
        p = new_patcher();
    }
    // The expected numbers in the tests count on the default size of 50 by 20.
    _jbox* box(const char* id, double x, double y, double width = 50, double height = 20) {
        _jbox* const made = new_box(p, ("{\"id\": \"" + std::string(id) + "\"}").c_str());
        const _rect rect{x, y, width, height};
        jbox_set_patching_rect(made, &rect);
        return made;
    }
    static std::string name(const _jbox* box) { return box ? box->id->name : "none"; }
    static std::string text(const _rect& r) {
        char buffer[100];
        snprintf(buffer, sizeof buffer, "%g %g %g %g", r.x, r.y, r.width, r.height);
        return buffer;
    }

    _jpatcher* p = nullptr;
};

TEST_F(Places, SurroundWhatTheViewShows) {
    _rect span{1, 1, 1, 1};
    EXPECT_EQ(jpatcher_boxspan(p, nullptr, 0, nullptr, &span), 0);
    EXPECT_EQ(text(span), "0 0 0 0");
    _jbox *const a = box("a", 10, 20), *const b = box("b", 100, 200);
    box("c", -300, 0);
    const atom two[] = {object_atom(a), object_atom(b)};
    // a spans 10 to 60 and 20 to 40, b 100 to 150 and 200 to 220, together 140 by 200. c is in the
    // patcher but not in the list, so it stays out.
    jpatcher_boxspan(p, nullptr, 2, two, &span);
    EXPECT_EQ(text(span), "10 20 140 200");
    // No list means all boxes of the patcher: from c at -300 to the right edge of b at 150 makes
    // 450.
    jpatcher_boxspan(p, nullptr, 0, nullptr, &span);
    EXPECT_EQ(text(span), "-300 0 450 220");
    // A cord that makes a detour counts, too.
    new_cord(p,
             R"({"source": ["a", 0], "destination": ["b", 0], "midpoints": [400, 60, 400, 100]})");
    jpatcher_boxspan(p, nullptr, 2, two, &span);
    // The cord runs out to x 400 and a starts at 10, which makes at least 390.
    EXPECT_GE(span.width, 390);
    EXPECT_EQ(jpatcher_boxspan(p, nullptr, 0, nullptr, nullptr), -1);
}

TEST_F(Places, FindTheNearestPort) {
    _jbox *const a = box("a", 0, 0), *const b = box("b", 200, 0);
    const atom both[] = {object_atom(a), object_atom(b)};
    _jbox* found = nullptr;
    int64_t index = 7;
    // The point lies just off the lower right corner of a, at 50, 20, so the outlet there, number
    // 1, wins.
    EXPECT_EQ(jpatcher_nearestoutlet(p, nullptr, 2, both, &found, &index, 60, 25), 0);
    EXPECT_EQ(name(found) + std::to_string(index), "a1");
    jpatcher_nearestinlet(p, nullptr, 2, both, &found, &index, 190, 0);
    EXPECT_EQ(name(found) + std::to_string(index), "b0");
    long isinlet = 7;
    // The point is the top left corner of b, yet the answer is a, whose right edge is 150 away.
    jpatcher_nearestconnectableio(p, nullptr, b, 0, 1, 1, 200, 0, 2, both, &found, &index,
                                  &isinlet); // never its own
    EXPECT_EQ(name(found), "a");
    // With no boxes to choose from, found and index are still written, as null and -1.
    jpatcher_nearestinlet(p, nullptr, 0, both, &found, &index, 0, 0);
    EXPECT_EQ(name(found) + std::to_string(index), "none-1");
}

TEST_F(Places, SnapToOtherBoxes) {
    // a runs from 103 to 153 and 40 to 60, b from 300 to 320 and 90 to 100, with its middles at
    // 310 and 95. With a tolerance of 5, 98 is just close enough to 103, while 108.1 is 5.1 off.
    // Only the coordinate that belongs to the kind moves; kind 7 moves neither.
    _jbox* const a = box("a", 103, 40);
    box("b", 300, 90, 20, 10);
    const atom self = object_atom(a);
    const struct {
        long kind;
        double x, y;
        const char* box;
        double snappedx, snappedy;
    } cases[] = {
        {SNAP_LEFT, 100, 0, "a", 103, 0},   {SNAP_LEFT, 108.1, 0, "none", 108.1, 0},
        {SNAP_LEFT, 98, 0, "a", 103, 0},    {SNAP_RIGHT, 150, 0, "a", 153, 0},
        {SNAP_TOP, 0, 92, "b", 0, 90},      {SNAP_BOTTOM, 0, 61, "a", 0, 60},
        {SNAP_MIDDLE_Y, 0, 94, "b", 0, 95}, {SNAP_MIDDLE_X, 308, 0, "b", 310, 0},
        {7, 103, 40, "none", 103, 40},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.kind) + " " + std::to_string(c.x));
        double x = c.x, y = c.y;
        EXPECT_EQ(
            name(jpatcher_snappointtoobject(p, nullptr, &x, &y, 0, nullptr, 5, 0, nullptr, c.kind)),
            c.box);
        EXPECT_EQ(x, c.snappedx);
        EXPECT_EQ(y, c.snappedy);
    }
    // Now a is passed as a box to ignore, and the left edge of b is 200 away, so nothing is found.
    double x = 100, y = 0;
    EXPECT_EQ(jpatcher_snappointtoobject(p, nullptr, &x, &y, 0, nullptr, 5, 1, &self, SNAP_LEFT),
              nullptr);
}

TEST_F(Places, SnapToTheGridAwayFromZero) {
    p->gridsize[0] = 10;
    p->gridsize[1] = 0;
    // Halves go away from zero: 5 becomes 10 and -5 becomes -10, while 4.9 falls back to 0.
    for (const auto& [from, to] : {std::pair(7.0, 10.0), {5.0, 10.0}, {-5.0, -10.0}, {4.9, 0.0}}) {
        double x = from, y = from;
        jpatcher_snappointtogrid(p, &x, &y);
        EXPECT_EQ(x, to);
        EXPECT_EQ(y, from); // no grid that way
        jpatcher_snappointtogrid(p, nullptr, nullptr);
    }
}

TEST_F(Places, SnapToCordsThatNearlyRunStraightDown) {
    // The cord from above to below is off by 3, within a tolerance of 5 but not of 2. The one to
    // far is off by much more and counts only with 100.
    _jbox *const above = box("above", 0, 0), *const below = box("below", 3, 100);
    box("far", 90, 100);
    new_cord(p, R"({"source": ["above", 0], "destination": ["below", 0]})");
    new_cord(p, R"({"source": ["above", 1], "destination": ["far", 0]})");
    int64_t index = 7;
    long isinlet = 7;
    double x = 0, y = 0, otherx = 0, othery = 0;
    // The answers go into the variables above, so isinlet and the two points belong to the latest
    // snap and have to be checked before the next.
    const auto snap = [&](_jbox* box, long mode, long all, double tolerance, long count,
                          const atom* moving) {
        jpatcher_snapobjecttoconnection(p, box, count, moving, mode, all, tolerance, &index, &x, &y,
                                        &isinlet, &otherx, &othery);
        return index;
    };
    EXPECT_EQ(snap(below, 0, 0, 5, 0, nullptr), 0);
    EXPECT_EQ(isinlet, 1);
    EXPECT_EQ(x - otherx, 3);
    EXPECT_LT(othery, y);
    EXPECT_EQ(snap(above, 0, 0, 5, 0, nullptr), 0);
    EXPECT_EQ(isinlet, 0);
    EXPECT_EQ(snap(above, 0, 0, 100, 0, nullptr), 1); // the highest port wins
    EXPECT_EQ(snap(below, 3, 0, 5, 0, nullptr), -1);
    EXPECT_EQ(snap(below, 3, 1, 5, 0, nullptr), 0);
    EXPECT_EQ(snap(below, 0, 0, 2, 0, nullptr), -1);
    // When both boxes move together, the cord between them keeps its slant, so there is nothing to
    // snap to.
    const atom together = object_atom(above);
    EXPECT_EQ(snap(below, 0, 0, 5, 1, &together), -1);
}

TEST_F(Places, LeadFromBoxToBox) {
    // from spans x 100 to 150. above overlaps that with 110 to 160, while beside ends at 80, so
    // beside loses on the way up and is found to the left.
    _jbox* const from = box("from", 100, 100);
    box("beside", 30, 60); // nearer, but to the side
    box("above", 110, 0);
    box("right", 300, 100);
    const struct {
        long direction;
        const char* next;
    } cases[] = {{NEXTBOX_UP, "above"},
                 {NEXTBOX_DOWN, "none"},
                 {NEXTBOX_LEFT, "beside"},
                 {NEXTBOX_RIGHT, "right"}};
    for (const auto& c : cases) {
        // Starts as from, so that none proves the pointer is cleared when no box lies that way.
        _jbox* next = from;
        EXPECT_EQ(jpatcher_findnextbox(p, nullptr, from, c.direction, 0, nullptr, &next), 0);
        EXPECT_EQ(name(next), c.next);
    }
}

TEST_F(Places, KnowNeighboursAndWhatIsDownstream) {
    _jbox* const a = box("a", 0, 0);
    box("b", 0, 60);
    box("c", 0, 40);
    box("d", 0, 500);
    // Frees the atoms, which belong to the caller, and sorts the ids, so the tests don't depend on
    // the order of the answer.
    const auto list = [](long count, atom* atoms) {
        std::string ids;
        for (long i = 0; i < count; ++i)
            ids += name((_jbox*)atom_getobj(atoms + i));
        sysmem_freeptr(atoms);
        std::sort(ids.begin(), ids.end());
        return ids;
    };
    long count = 0;
    atom* found = nullptr;
    // c starts 20 below a and b 40 below, both near enough; d is 480 away.
    jpatcher_getneighbors(p, a, 0, 2, nullptr, &count, &found);
    EXPECT_EQ(list(count, found), "bc");
    symbol* excluded[] = {"testbox"_sym, ""_sym};
    jpatcher_getneighbors(p, a, 0, 2, excluded, &count, &found);
    EXPECT_EQ(count, 0);

    for (const char* cord : {R"({"source": ["a", 0], "destination": ["b", 0]})",
                             R"({"source": ["b", 0], "destination": ["c", 0]})",
                             R"({"source": ["c", 0], "destination": ["a", 0]})", // a circle
                             R"({"source": ["d", 0], "destination": ["a", 0]})"})
        new_cord(p, cord);
    jpatcher_box_pushtemp(p); // a pass that is under way
    jpatcher_box_cleartemp(p);
    jpatcher_box_settemp(p, a, 1);
    const auto marks = a->marks;
    const atom first = object_atom(a);
    // Follows cords from outlet to inlet only: a leads to b, b to c, and c back to a, where the
    // search has to end. d feeds a but can't be reached from it.
    jpatcher_findconnected(p, 1, &first, &count, &found);
    EXPECT_EQ(list(count, found), "abc");
    // The mark on a belongs to the pass under way and has to outlive the search.
    EXPECT_EQ(a->marks & 1, marks & 1);
    jpatcher_box_poptemp(p);
}

TEST_F(Places, Scale) {
    _jbox* const a = box("a", 10, 20);
    EXPECT_EQ(jpatcher_scalebox(a, 2), 0);
    EXPECT_EQ(Places::text(a->patching_rect), "20 40 100 40");
    _jbox* const text = new_textbox(p, "t");
    const double size = jbox_get_fontsize(text);
    EXPECT_EQ(jpatcher_scaleboxfont(text, 2), 0);
    EXPECT_EQ(jbox_get_fontsize(text), 2 * size);
}

// What is next to what, for boxes that touch, cover each other or lie far away.
TEST_F(Places, AreAnsweredTheSameEachTime) {
    // The standard fixes the numbers this generator gives for a seed, so they are the same on
    // every platform. The library's distribution classes don't promise that; a plain remainder
    // does.
    std::mt19937 numbers(7);
    // high itself is never drawn: any(10, 40) picks one of (40 - 10) / 5 = 6 values, 10 to 35.
    const auto any = [&](int low, int high, int step = 5) {
        return low + double(numbers() % unsigned((high - low) / step) * unsigned(step));
    };
    std::string told;
    for (int i = 0; i < 16; ++i) {
        p = new_patcher();
        std::vector<_jbox*> boxes;
        std::vector<atom> atoms;
        std::string line;
        for (const char* const id : {"a", "b", "c", "d", "e"}) {
            // The order of these draws decides the stored text. Written as arguments of one call,
            // they could be drawn in another order by another compiler.
            const double height = any(10, 40), width = any(20, 80);
            const double y = any(0, 120), x = any(0, 120);
            boxes.push_back(box(id, x, y, width, height));
            atoms.push_back(object_atom(boxes.back()));
            line += (line.empty() ? "" : ", ") + std::string(id) + " " +
                    text(boxes.back()->patching_rect);
        }
        told += line + "\n";
        for (_jbox* const each : boxes) {
            line = "  " + name(each) + " next";
            for (long direction = NEXTBOX_UP; direction <= NEXTBOX_RIGHT; ++direction) {
                _jbox* next = nullptr;
                jpatcher_findnextbox(p, nullptr, each, direction, 0, nullptr, &next);
                line += " " + name(next);
            }
            long count = 0;
            atom* near = nullptr;
            jpatcher_getneighbors(p, each, 0, 2, nullptr, &count, &near);
            std::set<std::string> all; // in no order
            for (long k = 0; k < count; ++k)
                all.insert(name((_jbox*)atom_getobj(near + k)));
            sysmem_freeptr(near);
            line += ", near";
            for (const std::string& one : all)
                line += " " + one;
            told += line + "\n";
        }
        for (int k = 0; k < 8; ++k) {
            const double x = any(0, 160, 1), y = any(0, 140, 1);
            _jbox *port = nullptr, *nearest = nullptr;
            int64_t index = 0;
            long isinlet = 0;
            // Odd k start from a box: 1, 3, 5 and 7 give index 0 to 3, boxes a to d. Even k have
            // no start.
            _jbox* const from = k % 2 ? boxes[k / 2] : nullptr;
            jpatcher_nearestconnectableio(p, nullptr, from, k % 3 != 0, 1, k % 4 != 3, x, y, 5,
                                          atoms.data(), &port, &index, &isinlet);
            jpatcher_nearestbox(p, nullptr, 5, atoms.data(), &nearest, x, y);
            // Snapping changes the point in place, so it gets a copy and the text can still tell
            // the question.
            double sx = x, sy = y;
            // Takes six kinds in a row; k 6 and 7 repeat the first two. The call below ignores box
            // a, the first atom.
            const long kind = SNAP_LEFT + k % 6;
            _jbox* const snapped = jpatcher_snappointtoobject(p, nullptr, &sx, &sy, 0, nullptr, 6,
                                                              1, atoms.data(), kind);
            char buffer[200];
            snprintf(buffer, sizeof buffer,
                     "  %g,%g: port %s %s %d, box %s, %ld snaps to %s %g,%g\n", x, y,
                     name(port).c_str(), isinlet ? "in" : "out", (int)index, name(nearest).c_str(),
                     kind, name(snapped).c_str(), sx, sy);
            told += buffer;
        }
        object_free(p);
    }
    expect_stored("tests/patcher/boxsets/places.txt", told);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
