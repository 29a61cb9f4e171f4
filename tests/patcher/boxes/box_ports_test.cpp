/*
 * Checks how a box numbers its inlets and outlets, which connections it allows and in which order
 * an outlet's connections are kept. The tests build boxes in patchers, link ports by hand and then
 * read the lists back as short strings, where a letter is a target's id and a digit a port's place
 * in a local array. Sorting starts from the present order of the connections, which matters when
 * two targets count as being at one place.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "tests/patcher/support/patcher.h"
#include "zub/connection.h"
#include "zub/inlet.h"
#include "zub/object.h"
#include "zub/outlet.h"

#include <algorithm>
#include <random>

using BoxPorts = PatcherTest;

TEST_F(BoxPorts, CountInTwoWays) {
    _jbox* b = new_box(new_patcher()); // with its object's own leftmost inlet
    inlet* port = inlet_new(b, nullptr);
    EXPECT_EQ(jbox_numinlets(b), 2);
    EXPECT_EQ(jbox_getinlet(b, 0), b);
    EXPECT_EQ(jbox_getinlet(b, 1), port);
    EXPECT_EQ(jbox_getinlet(b, 2), nullptr);
    EXPECT_EQ(jbox_getinletindex(b, port), 1);
    EXPECT_EQ(jbox_getinletindex(b, b), 0);
    // Inlet indexes count from 0, with the box itself as inlet 0, but the index of an outlet
    // counts from 1: the outlet fetched with 1 reports 2.
    EXPECT_EQ(jbox_getoutletindex(b, jbox_getoutlet(b, 1)), 2);
    EXPECT_EQ(jbox_getoutlet(b, 2), nullptr);
}

TEST_F(BoxPorts, TellWhatCanBeConnected) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_box(p), *b = new_box(p);
    EXPECT_EQ(jbox_outletcanconnecttoinlet(a, a, 0, 0), 0);
    EXPECT_EQ(jbox_outletcanconnecttoinlet(a, b, 0, 0), 1);
    EXPECT_EQ(jbox_outletcanconnecttoinlet(a, b, 2, 0), 0);
    EXPECT_EQ(jbox_outletcanconnecttoinlet(a, b, 0, 1), 0);
    EXPECT_EQ(jbox_outletcanconnect(a, b, 1), 1);
    EXPECT_EQ(jbox_inletcanconnect(a, b, 0), 1);
    // Negative indexes are refused like those past the end.
    EXPECT_EQ(jbox_outletcanconnecttoinlet(a, b, -1, -1), 0);
    // This connects b's outlet 0 to a, and it is what makes the next check fail, so the second box
    // passed is the one that sends.
    outlet_add(jbox_getoutlet(b, 0), a);
    EXPECT_EQ(jbox_outletcanconnecttoinlet(a, b, 0, 0), 0); // a second time
}

// Joins the ids of the targets in the order of the list, and checks on the way that each
// connection points back to the one before it, with null at the first.
static std::string targets(const outlet* from) {
    std::string ids;
    const dll* before = nullptr;
    for (const dll* c = from->connections; c; before = c, c = c->next) {
        EXPECT_EQ(c->previous, before);
        ids += ((_jbox*)c->target)->id->name;
    }
    return ids;
}

TEST_F(BoxPorts, SendFromRightToLeftAndFromTheBottomUp) {
    _jpatcher* p = new_patcher();
    _jbox* from = new_box(p);
    outlet* port = jbox_getoutlet(from, 0);
    for (const char* json : {R"({"id": "a", "patching_rect": [100.2, 50, 50, 50]})",
                             R"({"id": "b", "patching_rect": [100.9, 80, 50, 50]})",
                             R"({"id": "c", "patching_rect": [300, 0, 50, 50]})",
                             R"({"id": "d", "patching_rect": [100.5, 50, 50, 50]})"})
        outlet_add(port, new_box(p, json));
    // A new connection goes to the front of the list, so the order is the reverse of the one in
    // which they were added.
    EXPECT_EQ(targets(port), "dcba");
    jbox_sort_outlet(from, port);
    // c is farthest to the right. The other three are less than a unit apart across, so height
    // decides and b at 80 goes before d and a at 50, which stay as they were.
    EXPECT_EQ(targets(port), "cbda");
    jbox_sort_outlet(from, port);
    EXPECT_EQ(targets(port), "cbda");
}

// The box of a subpatcher shows its ports in the order of the inlet and outlet boxes.
TEST_F(BoxPorts, FollowTheBoxesOfASubpatcher) {
    _jbox* holder = new_box(new_patcher());
    _jpatcher* inner = new_patcher(); // freed later
    // The patcher takes the place of the box's own object, and with drawfirstin at 0 the box does
    // not count itself as its leftmost inlet, so the ports added below are the whole count.
    holder->firstin = (object*)inner;
    holder->drawfirstin = 0;
    // Freeing an outlet takes it off the list, which is what ends this loop.
    while (holder->header.outlets) // of the class
        freeobject(holder->header.outlets);
    inlet* in[4];
    outlet* out[4];
    _jbox* boxes[4];
    const double places[] = {300, 100, 200, 100};
    for (int i = 0; i < 4; ++i) {
        boxes[i] = new_box(inner);
        boxes[i]->patching_rect.x = places[i];
        in[i] = inlet4(inner, jbox_getoutlet(boxes[i], 0), nullptr, nullptr);
        inlet_chain(in[i]);
        jbox_inlet(holder, in[i]);
        out[i] = outlet_new(inner, nullptr);
        inlet_chain(inlet4(boxes[i], out[i], nullptr, nullptr));
        jbox_outlet(holder, out[i]);
    }
    // Writes the inlets and then the outlets as indexes into the arrays above; a port that is in
    // neither would show as 4.
    const auto order = [&] {
        std::string digits;
        for (long i = 0; i < jbox_numinlets(holder); ++i)
            digits += (char)('0' + (std::find(in, in + 4, jbox_getinlet(holder, i)) - in));
        for (long i = 0; i < jbox_numoutlets(holder); ++i)
            digits += (char)('0' + (std::find(out, out + 4, jbox_getoutlet(holder, i)) - out));
        return digits;
    };
    EXPECT_EQ(order(), "31203120"); // of two at one place, the later one comes first
    // Writing the field alone moves no port, so both calls are needed. At 250, box 3 comes between
    // box 2 at 200 and box 0 at 300.
    boxes[3]->patching_rect.x = 250;
    jbox_moveinlet(holder, in[3]);
    jbox_moveoutlet(holder, out[3]);
    EXPECT_EQ(order(), "12301230");
}

// Places that are less than a unit apart have no strict order, yet every sort must end the same:
// each connection goes before the first one that it beats.
TEST_F(BoxPorts, SortAsByInsertion) {
    _jpatcher* p = new_patcher();
    _jbox* from = new_box(p);
    outlet* port = jbox_getoutlet(from, 0);
    for (char name = 'a'; name < 'k'; ++name)
        outlet_add(port, new_box(p, (R"({"id": ")" + std::string(1, name) + "\"}").c_str()));
    // A fixed seed gives the same places in every run, so a failing round can be repeated.
    std::mt19937 random(7);
    for (int round = 0; round < 300; ++round) {
        std::vector<dll*> expected;
        // The model walks the list as the last round left it, the same start that the sort gets.
        // Places are set on the way, as a connection is compared just with those already inserted.
        for (dll* c = port->connections; c; c = c->next) {
            _rect& r = ((_jbox*)c->target)->patching_rect;
            // Steps of 0.4 make the order intransitive: 100 and 100.8 are less than a unit apart,
            // and so are 100.8 and 101.6, but 100 and 101.6 are not.
            r.x = 100 + random() % 8 * 0.4;
            r.y = 50 + random() % 8 * 0.4;
            size_t place = 0;
            while (place < expected.size() && jbox_compare_inlets(p, expected[place], c) <= 0)
                ++place;
            expected.insert(expected.begin() + (long)place, c);
        }
        std::string ids;
        for (const dll* c : expected)
            ids += ((_jbox*)c->target)->id->name;
        jbox_sort_outlet(from, port);
        ASSERT_EQ(targets(port), ids) << round;
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
