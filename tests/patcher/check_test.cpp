// The random tests trust these checks, so each must see its fault.
#include "kernel/object/symbol_literal.h"
#include "patcher/check.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/fields.h"
#include "patcher/patcher.h"
#include "tests/patcher/support/patcher.h"
#include "zub/linklist.h"
#include "zub/outlet.h"

#include <functional>
#include <utility>

using PatcherCheck = PatcherTest;

TEST_F(PatcherCheck, SeesWhatDoesNotAgree) {
    _jpatcher* const p = new_patcher();
    // The damage is done in a patcher inside p, while p is what gets checked, so the check has to
    // go down into it.
    _jpatcher* const inside = new_subpatcher(p, R"({"boxes": [
        {"box": {"zubclass": "testbox", "id": "a", "varname": "verse"}},
        {"box": {"zubclass": "testbox", "id": "b"}}],
        "lines": [{"patchline": {"source": ["a", 1], "destination": ["b", 0]}}]})");
    // stray lives in p, not in inside, so it can stand for a box that is gone there.
    _jbox *const a = jpatcher_getboxfromid(inside, "a"_sym), *stray = new_box(p);
    ASSERT_TRUE(a && jpatcher_linelist(inside)->head);
    auto* const line = (_jpatchline*)jpatcher_linelist(inside)->head->thing;
    // The first call trades such a value for the right one, the second trades it back, so these
    // variables hold the only copy of the right value in between.
    symbol* other = "other"_sym;
    object* nothing = nullptr;
    object* around = &p->header;
    _jpatcher* outer = p;
    _jbox* newbox = stray;
    auto* newline = (_jpatchline*)stray; // no cord of the patcher
    int64_t port = 0, inlet = 7;
    int8_t off = 0;
    // Each does its damage, and mends it when it is called again.
    const struct {
        // A piece of the report, not all of it: a swapped id is wrong for the box and for the
        // table that leads to it, so two cases do the same damage.
        const char* found;
        std::function<void()> damage;
    } cases[] = {
        {"isn't found by its id", [&] { std::swap(a->id, other); }},
        {"the id a leads to no box", [&] { std::swap(a->id, other); }},
        {"isn't found by its name other", [&] { std::swap(a->varname, other); }},
        {"cord a 1 -> b 0 is half connected", [&] { std::swap(line->inlet, nothing); }},
        {"has another outlet", [&] { std::swap(line->outletnum, port); }},
        {"has another inlet", [&] { std::swap(line->inletnum, inlet); }},
        {"box a is another patcher's", [&] { std::swap(a->patcher, around); }},
        {"cord a 1 -> b 0 is another patcher's", [&] { std::swap(line->patcher, outer); }},
        {"the newest box is gone", [&] { std::swap(inside->lastnewbox, newbox); }},
        {"the newest cord is gone", [&] { std::swap(inside->newestline, newline); }},
        {"hangs on a box that is gone", [&] { std::swap(line->box2, stray); }},
        {"carries nothing",
         [&] {
             // off is 0 on the first call, which cuts the connection and leaves off at 1; the
             // second call then joins it again.
             if (std::exchange(off, !off))
                 outlet_add(line->outlet, line->inlet);
             else
                 outlet_rm(line->outlet, line->inlet);
         }},
    };
    for (const auto& c : cases) {
        // An empty report shows that the case before has mended its damage, which would otherwise
        // be blamed on this one.
        EXPECT_EQ(patcher_check(p), "") << "before: " << c.found;
        c.damage();
        const std::string wrong = patcher_check(p);
        EXPECT_NE(wrong.find(c.found), wrong.npos) << c.found << "\n" << wrong;
        c.damage();
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
