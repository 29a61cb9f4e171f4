// Cords that move by themselves, and what is left of them.
#include "kernel/object/symbol_literal.h"
#include "patcher/cords/cordanimation.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/fields.h"
#include "tests/patcher/support/patcher.h"
#include "tests/support/atoms.h"
#include "tests/support/stored.h"
#include "zub/atom.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/qelem.h"

#include <algorithm>
#include <cstdio>
#include <string>
#include <vector>

namespace {

// Makes cords with one loose end and lets time pass for them. A step of time has two parts:
// pass_time moves on, then sched_dequeue runs what has come due, so a test that leaves out the
// second sees nothing move.
class CordAnimation : public PatcherTest {
protected:
    // From an outlet, with its end at that place.
    static _jpatchline* new_loose(_jbox* box, double x, double y) {
        atom arguments[3];
        atom_setobj(arguments, box->patcher);
        atom_setobj(arguments + 1, box);
        atom_setlong(arguments + 2, 0);
        auto* const line =
            (_jpatchline*)object_new_typed("nobox"_sym, "jpatchline"_sym, 3, arguments);
        // With no box at the other end, the last corner serves as the loose end, so this one point
        // decides where the cord stops.
        jpatchline_insertsegment(line, 0, x, y);
        return line;
    }
    // The other way round, pulled from an inlet.
    static _jpatchline* new_loose_start(_jbox* box, double x, double y) {
        atom arguments[5];
        atom_setobj(arguments, box->patcher);
        // A null box makes the begin the loose end; the 0 after it only fills the place of the
        // outlet.
        atom_setobj(arguments + 1, nullptr);
        atom_setlong(arguments + 2, 0);
        atom_setobj(arguments + 3, box);
        atom_setlong(arguments + 4, 0);
        auto* const line =
            (_jpatchline*)object_new_typed("nobox"_sym, "jpatchline"_sym, 5, arguments);
        jpatchline_insertsegment(line, 0, x, y);
        return line;
    }
    void pass_frames(int count) {
        // Steps of 34 are short beside the 250 that the cords here take: 3 of them make 102,
        // somewhere on the way, and 8 more make 374, past the end.
        for (int i = 0; i < count; ++i) {
            pass_time(34);
            sched_dequeue();
        }
    }
    // So long that a rest of the machine makes no difference.
    void pass_long() {
        pass_time(31000);
        sched_dequeue();
    }
    static long cords(_jpatcher* p) {
        // A patcher may have no list of cords at all, which counts as none.
        return jpatcher_linelist(p) ? linklist_getsize(jpatcher_linelist(p)) : 0;
    }
};

} // namespace

TEST_F(CordAnimation, RetractsAnAbandonedCordAndFreesIt) {
    _jpatcher* const p = new_patcher();
    _jbox* const box = new_box(p, R"({"patching_rect": [10, 10, 80, 22]})");
    _jpatchline* const line = new_loose(box, 200, 300);
    jpatchline_free_animated(line, 250);
    pass_frames(3);
    // An assertion that stops the test, since the next line reads the cord and a cord that has
    // ended its way is freed.
    ASSERT_EQ(cords(p), 1);
    const double progress = line->animation->progress;
    EXPECT_GT(progress, 0);
    EXPECT_LT(progress, 1);
    _rect bounds{};
    jpatchline_getbounds(line, &bounds);
    // The loose end began at 300, below the box, so a lower edge above 300 shows that the cord
    // draws back up to its outlet.
    EXPECT_LT(bounds.y + bounds.height, 300);
    pass_frames(8);
    EXPECT_EQ(cords(p), 0);

    // Into an inlet.
    _jbox* const below = new_box(p, R"({"patching_rect": [10, 400, 80, 22]})");
    _jpatchline* const backwards = new_loose_start(below, 200, 100);
    jpatchline_free_animated(backwards, 250);
    pass_frames(3);
    ASSERT_EQ(cords(p), 1);
    jpatchline_getbounds(backwards, &bounds);
    // Here the begin is loose and draws back to the inlet: it has left 200, 100 downwards and to
    // the left, while the other end stays near 400.
    EXPECT_GT(bounds.y, 110);
    EXPECT_LT(bounds.x + bounds.width, 195);
    EXPECT_GT(bounds.y + bounds.height, 395);
    pass_frames(8);
    EXPECT_EQ(cords(p), 0);

    // What ends it before.
    jpatchline_free_animated(new_loose(box, 200, 300), 250);
    // The box goes while its cord is still drawing back. The frames after it would reach a freed
    // cord if the animation had not ended with it.
    object_free(box);
    pass_frames(10);
    jpatchline_free_animated(
        new_loose(new_box(p, R"({"patching_rect": [10, 10, 80, 22]})"), 200, 300), 250);
    // The same with the whole patcher, whose cords go with it.
    object_free(p);
    pass_frames(10);
}

TEST_F(CordAnimation, SwingsAllCordsForAWhile) {
    // At rest the progress is 1, not 0, so 1 means that nothing swings.
    EXPECT_EQ(jpatchlineanimator_progress(), 1);
    jpatchlineanimator_start(100);
    EXPECT_LT(jpatchlineanimator_progress(), 1);
    pass_frames(2);
    // Two frames make 68 of the 100, well above 0.3 even if the movement isn't even; five make
    // 170, so it has ended.
    EXPECT_GT(jpatchlineanimator_progress(), 0.3);
    pass_frames(3);
    EXPECT_EQ(jpatchlineanimator_progress(), 1);
}

// Where cords lie on their way, from its begin to its end.
TEST_F(CordAnimation, MovesAlongTheSameWay) {
    // fromabove tells which box holds the cord, goes whether it draws back to that box or is
    // completed at the other one. Together they choose the calls below.
    const struct {
        const char* what;
        bool fromabove, goes;
        double x, y;
    } cases[] = {
        {"into an inlet", true, false, 200, 300},
        {"into an inlet nearby", true, false, 17, 396},
        {"back to an outlet", true, true, 200, 300},
        {"to an outlet", false, false, 200, 100},
        {"back into an inlet", false, true, 200, 100},
    };
    std::string told;
    const auto tell = [&told](_jpatchline* line) {
        char text[100];
        _rect r{};
        jpatchline_getbounds(line, &r);
        // Whole numbers keep tiny differences in arithmetic out of the stored text.
        snprintf(text, sizeof(text), "  %.0f %.0f %.0f %.0f\n", r.x, r.y, r.width, r.height);
        told += text;
    };
    for (const auto& c : cases) {
        _jpatcher* const p = new_patcher();
        _jbox* const above = new_box(p, R"({"patching_rect": [10, 10, 80, 22]})");
        _jbox* const below = new_box(p, R"({"patching_rect": [10, 400, 80, 22]})");
        _jpatchline* const line =
            c.fromabove ? new_loose(above, c.x, c.y) : new_loose_start(below, c.x, c.y);
        told += std::string(c.what) + "\n";
        if (c.goes)
            jpatchline_free_animated(line, 250);
        else
            jpatchline_completeconnection_animated(line, c.fromabove ? below : above, 0, 250);
        tell(line);
        for (const double progress : {0.1, 0.2, 0.3, 0.45, 0.6, 0.8, 0.95}) {
            // Progress is given by hand instead of by the clock, so the places do not depend on
            // when a frame comes.
            jpatchline_animate(line, line->animation, progress, 0);
            tell(line);
        }
        jpatchline_animate(line, line->animation, 1, 1);
        told += "  " + std::to_string(cords(p)) + " left\n";
        // A cord that drew back is freed by its last step, so it may be asked for its bounds only
        // while the patcher still lists it.
        if (cords(p))
            tell(line);
    }
    expect_stored("tests/patcher/cords/moves.txt", told);
}

// What the view of a patcher with two cords hears at each frame, and how far they are.
TEST_F(CordAnimation, TellsViewsAtEachFrame) {
    _jpatcher* const p = new_patcher();
    _jbox* const above = new_box(p, R"({"patching_rect": [10, 10, 80, 22]})");
    _jbox* const below = new_box(p, R"({"patching_rect": [10, 400, 80, 22]})");
    std::vector<_jpatchline*> lines;
    for (const long outlet : {0, 1}) {
        atom ends[] = {object_atom(p), object_atom(above), long_atom(outlet), object_atom(below),
                       long_atom(0)};
        lines.push_back((_jpatchline*)object_new_typed("nobox"_sym, "jpatchline"_sym, 5, ends));
    }
    show(p);
    // Drops what was noticed while the patcher was set up and shown, so the first count begins at
    // zero.
    notified();
    std::string told;
    const auto frames = [&](const char* what, int count) {
        told += std::string(what) + "\n";
        // One line more than frames: the first is told before time passes and shows what the call
        // just before has changed by itself.
        for (int i = 0; i <= count; ++i) {
            if (i)
                pass_long();
            const std::string notices = notified();
            // Notices are parted by line ends with none after the last, so two notices hold one
            // line end; an empty text has to be told apart from a single notice.
            const auto changed = notices.empty() ? 0 : std::ranges::count(notices, '\n') + 1;
            told += "  " + std::to_string(changed) + " changed";
            for (const _jpatchline* const line : lines) {
                // Stays as it is for a cord without an animation, and is overwritten for one that
                // has it.
                char text[20] = ", rests";
                if (line->animation)
                    snprintf(text, sizeof(text), ", %.1f", line->animation->progress);
                told += text;
            }
            char text[20] = "";
            if (jpatchlineanimator_progress() != 1)
                snprintf(text, sizeof(text), ", all %.1f", jpatchlineanimator_progress());
            told += std::string(text) + "\n";
        }
    };
    EXPECT_EQ(jpatchline_wiggle(lines[0], 0), 0);
    frames("no time", 1);
    // A pass is 31000, so this takes four of them. Being late by 1000 would change the progress by
    // only 0.01, less than the one decimal that is told.
    jpatchline_wiggle(lines[0], 100000);
    frames("one", 2);
    jpatchline_wiggle(lines[0], 100000);
    frames("once more", 1);
    jpatchline_wiggle(lines[1], 200000);
    // 200000 takes seven passes, so the eighth shows the cords after their end.
    frames("both", 8);
    for (_jpatchline* const line : lines)
        jpatchline_wiggle(line, 200000);
    frames("both again", 2);
    // Ends one of two that move together, to show that the other goes on without it.
    jpatchline_cancelanimations(lines[0]);
    frames("the first has ended", 6);
    jpatchline_wiggle(lines[1], 200000);
    frames("the second", 1);
    jpatchline_cancelanimations(lines[1]);
    frames("nobody moves", 2);
    jpatchlineanimator_start(100000);
    frames("all", 5);
    jpatchlineanimator_start(0);
    frames("at once", 1);
    expect_stored("tests/patcher/cords/frames.txt", told);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
