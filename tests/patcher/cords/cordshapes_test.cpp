// Where the corners of cords come to lie, at many places: loose cords, and with boxes around.
#include "kernel/object/symbol_literal.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/cords/routing.h"
#include "tests/patcher/support/textbox.h"
#include "tests/support/atoms.h"
#include "tests/support/stored.h"
#include "zub/atom.h"
#include "zub/object.h"
#include "zub/object_attr.h"

#include <algorithm>
#include <cstdio>
#include <random>
#include <string>
#include <vector>

namespace {

class CordShapes : public CordTest {
protected:
    void SetUp() override {
        CordTest::SetUp();
        // Seeded anew for each test, so the places don't depend on which tests ran before. The
        // sequence of mt19937 is laid down by the standard, and taking a remainder keeps it the
        // same everywhere, which the distributions of the library do not promise.
        numbers.seed(4);
    }
    // From `low` on, below `high`, the same ones each time.
    double any(int low, int high, int step = 1) {
        // With 40, 200 and 5 there are 160 / 5 = 32 values, from 40 to 195. The range must hold at
        // least one step, or the remainder would be taken by zero.
        return low + double(numbers() % unsigned((high - low) / step) * unsigned(step));
    }
    static _jbox* put(_jpatcher* p, const _rect& r) {
        _jbox* const made = new_box(p);
        jbox_set_patching_rect(made, &r);
        return made;
    }
    static std::string text(double x, double y) {
        char buffer[60];
        // Adding 0.0 turns a negative zero into a plain one, which would otherwise be written as
        // -0.
        snprintf(buffer, sizeof buffer, " %.6g,%.6g", x + 0.0, y + 0.0);
        return buffer;
    }
    // Only the corners between the two ends; a straight cord gives an empty text.
    static std::string corners(const _jpatchline* line) {
        std::string all;
        for (int i = 0; i < line->trail->count; ++i)
            all += text(line->trail->points[i].x, line->trail->points[i].y);
        return all;
    }
    // Either box may be null.
    static _jpatchline* connect(_jpatcher* p, _jbox* from, _jbox* to) {
        atom ends[] = {object_atom(p), object_atom(from), long_atom(0), object_atom(to),
                       long_atom(0)};
        return (_jpatchline*)object_new_typed("nobox"_sym, "jpatchline"_sym, 5, ends);
    }

    std::mt19937 numbers;
};

} // namespace

TEST_F(CordShapes, GoRoundWhatIsNotBehindTheirEnds) {
    std::string told;
    for (int i = 0; i < 50; ++i) {
        _jpatcher* const p = new_patcher();
        // Values in braces are worked out from left to right, so the numbers are drawn in a fixed
        // order. As arguments of a function their order would be open, and the stored text could
        // differ between compilers.
        const _rect from{any(40, 200, 5), any(40, 120, 5), 60, 20},
            to{any(40, 200, 5), any(60, 260, 5), 40, 22};
        _jbox *const a = put(p, from), *const b = put(p, to);
        for (const _rect& end : {from, to}) // a panel, or something that only covers a part
            if (any(0, 2) != 0) {
                // From -5 to 20 on the left and top, and from -10 to 20 on the right and bottom,
                // so the box may cover the end wholly or leave a strip of it free.
                const double left = any(-5, 25, 5), top = any(-5, 25, 5);
                put(p, {end.x - left, end.y - top, end.width + left + any(-10, 25, 5),
                        end.height + top + any(-10, 25, 5)});
            }
        // None to three more boxes, anywhere, as things in the way.
        for (int k = 0; k < i % 4; ++k)
            put(p, {any(0, 240, 5), any(40, 240, 5), any(20, 120, 10), any(10, 60, 10)});
        _jpatchline* const line = connect(p, a, b);
        EXPECT_EQ(jpatchline_route(line), 0);
        told += std::to_string(i) + corners(line) + "\n";
        object_free(p);
    }
    expect_stored("tests/patcher/cords/routes.txt", told);
}

// All that moves a corner, near those places where it snaps to another or to an end.
TEST_F(CordShapes, KeepStraightWhatNearlyIs) {
    std::string told;
    for (int i = 0; i < 36; ++i) {
        _jpatcher* const p = new_patcher();
        // By threes: both boxes, only the lower one, only the upper one. They lie 4 apart
        // sideways, so a cord between them is nearly but not quite upright.
        _jbox *const above = i % 3 != 1 ? put(p, {40, 10, 60, 20}) : nullptr,
                     *const below = i % 3 != 2 ? put(p, {44, 60, 60, 20}) : nullptr;
        _jpatchline* const line = connect(p, above, below);
        show(p);
        told += std::string(!above ? "loose above" : !below ? "loose below" : "connected") + "\n";
        for (int k = 0; k < 9; ++k) {
            // Heights from 34 to 54 lie in the gap between the boxes, which goes from 30 to 60.
            const double x = any(40, 60), y = any(34, 56, 2);
            // From -1 to 3, so it may also name a corner that the cord doesn't have.
            const long index = (long)any(-1, 4);
            // Empties the notices, so that "told" below speaks of this one act.
            notified();
            std::string what;
            // The first three acts insert, so that there are corners to work on. Later 0 to 8 is
            // drawn: two of nine insert, three set, and each other act has one.
            const auto act = (int)(k < 3 ? 0 : any(0, 9));
            if (act < 2) {
                what = "insert " + std::to_string(index) + text(x, y);
                jpatchline_insertsegment(line, index, x, y);
            } else if (act < 5) {
                what = "set " + std::to_string(index) + text(x, y);
                jpatchline_setmidpoint(line, index, x, y);
            } else if (act == 5) {
                what = "remove " + std::to_string(index);
                jpatchline_removesegment(line, index);
            } else if (act == 6) {
                what = "offset" + text(x - 50, y - 50);
                jpatchline_offsetmidpoints(line, x - 50, y - 50);
            } else if (act == 7) {
                what = "straighten the ends";
                what += jpatchline_straightenends(line) ? ", moved" : "";
            } else {
                what = "straighten";
                jpatchline_straighten(line, nullptr, 0, nullptr, nullptr);
            }
            const std::string notices = notified();
            _pt start, end;
            jpatchline_getstartpoint(line, &start.x, &start.y);
            jpatchline_getendpoint(line, &end.x, &end.y);
            // A bar beside an end says that the cord counts its segment there as straight.
            told += "  " + what + (notices.empty() ? "" : ", told") + ":" +
                    (line->straightstart ? " |" : " ") + text(start.x, start.y) + " >" +
                    corners(line) + " >" + text(end.x, end.y) + (line->straightend ? " |" : "") +
                    "\n";
        }
        object_free(p);
    }
    expect_stored("tests/patcher/cords/corners.txt", told);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
