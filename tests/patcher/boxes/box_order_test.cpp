/*
 * Checks the drawing order of boxes in a patcher, which is the order of its box list read from the
 * back to the front. The fixture builds one shown patcher with five boxes, and the tests move them
 * by box functions or by a message to the patcher, then read the list back as a string of ids.
 * Moves are expected to stay within the background or the foreground, except for the increment and
 * decrement functions and the patcher's message. The notices of a move are compared as well, so
 * leftovers from an earlier step must be collected first.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/fields.h"
#include "tests/patcher/support/patcher.h"
#include "tests/support/atoms.h"
#include "zub/linklist.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <algorithm>

namespace {

// Two background boxes "A" and "B" below "c", "d" and "e".
class BoxOrder : public PatcherTest {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        p = new_patcher();
        show(p);
        // A new box goes to the head of the list, so creating e first and A last gives "ABcde".
        for (const char* name : {"e", "d", "c", "B", "A"}) {
            boxes.push_back(new_box(p, (R"({"id": ")" + std::string(name) + "\"}").c_str()));
            // Capitals come before small letters in ASCII, so this is true for A and B and false
            // for c, d and e.
            boxes.back()->background = *name < 'a';
        }
        // Collects the notices of the setup, or the first move would be compared with them too.
        notified();
    }

    // The name must be the id of one of the five boxes, as the result of the search is
    // dereferenced without a check.
    _jbox* box(char name) {
        return *std::find_if(boxes.begin(), boxes.end(),
                             [name](_jbox* b) { return *b->id->name == name; });
    }

    std::string order() const {
        std::string names;
        for (const linklistelem* e = jpatcher_boxlist(p)->head; e; e = e->next)
            names += ((_jbox*)e->thing)->id->name;
        return names;
    }

    _jpatcher* p;
    std::vector<_jbox*> boxes;
};

} // namespace

TEST_F(BoxOrder, KeepsTheBackgroundBelow) {
    // The cases build on each other: each starts from the order that the one before it left, so
    // they cannot be rearranged. A move that is already at the limit of its group, such as B
    // forward, still returns 0 and is announced, while -1 goes with no notice.
    const struct {
        const char* name;
        long (*move)(_jbox*);
        char box;
        long result;
        const char* order;
        bool announced;
    } cases[] = {
        {"front", jbox_bringtofront, 'A', 0, "BAcde", true},
        {"front", jbox_bringtofront, 'c', 0, "BAdec", true},
        {"back", jbox_sendtoback, 'c', 0, "BAcde", true},
        {"back", jbox_sendtoback, 'A', 0, "ABcde", true},
        {"forward", jbox_bringforward, 'B', 0, "ABcde", true}, // the top of the background
        {"forward", jbox_bringforward, 'c', 0, "ABdce", true},
        {"backward", jbox_sendbackward, 'c', 0, "ABcde", true},
        {"backward", jbox_sendbackward, 'c', 0, "ABcde", true},
        {"backward", jbox_sendbackward, 'A', -1, "ABcde", false},
        {"increment", jbox_orderincrement, 'e', -1, "ABcde", false},
        {"increment", jbox_orderincrement, 'B', 0, "AcBde", true}, // without regard to it
        {"decrement", jbox_orderdecrement, 'B', 0, "ABcde", true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.name) + ' ' + c.box);
        EXPECT_EQ(c.move(box(c.box)), c.result);
        EXPECT_EQ(order(), c.order);
        EXPECT_EQ(notified(), c.announced ? std::string("box zorder ") + c.box : "");
    }
    EXPECT_EQ(jbox_canmoveforward(box('B')), 0);
    EXPECT_EQ(jbox_canmoveforward(box('A')), 1);
    EXPECT_EQ(jbox_canmovebackward(box('c')), 0);
    EXPECT_EQ(jbox_canmovebackward(box('d')), 1);
}

// Which come to lie below everything.
TEST_F(BoxOrder, SendsBoxesBelowNewOnes) {
    new_box(p, R"({"id": "f"})");
    ASSERT_EQ(order(), "fABcde");
    atom names[] = {symbol_atom("d"), symbol_atom("c"), symbol_atom("e")};
    object_method_typed(p, "sendtoback"_sym, 1, names, nullptr);
    EXPECT_EQ(order(), "dfABce");
    // Several boxes keep their order: c and e arrive at the head as "ce", not as "ec", which
    // moving them there one after the other would give.
    object_method_typed(p, "sendtoback"_sym, 2, names + 1, nullptr);
    EXPECT_EQ(order(), "cedfAB");
}

TEST_F(BoxOrder, WaitsForTheEndOfAWalk) {
    // The move is asked for while the list is being walked, so the list has to stay as it is until
    // the scheduler's queue runs. The plus sign turns the lambda into a function pointer, which
    // can then be cast.
    linklist_funall(
        jpatcher_boxlist(p),
        (method) +
            [](_jbox* b, _jbox* wanted) -> long { return b == wanted ? jbox_bringtofront(b) : 0; },
        box('c'));
    EXPECT_EQ(order(), "ABcde");
    sched_dequeue();
    EXPECT_EQ(order(), "ABdec");
}

TEST_F(BoxOrder, RefusesBoxesOfOtherPatchers) {
    _jbox* other = new_box(new_patcher());
    EXPECT_EQ(jbox_orderafter(box('c'), other), -1);
    EXPECT_EQ(jbox_orderbefore(box('c'), box('c')), -1);
    EXPECT_EQ(order(), "ABcde");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
