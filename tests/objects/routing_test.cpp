// Boxes that choose where a message goes.
#include "tests/support/atoms.h"
#include "tests/support/objects.h"
#include "zub/bus.h"
#include "zub/clock.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <future>
#include <thread>

using Routing = ObjectTest;

// Runs each box on its row of messages. A prefix like 1: names the inlet in messages and the
// outlet in heard, and a message without one goes to inlet 0.
TEST_F(Routing, SendsMessagesWhereTheyBelong) {
    const struct {
        // The row of route 16777217 matches 16777216. because both are 16777216 in single
        // precision, so the 1 that follows is sent on.
        const char* box;
        // State lasts through a row. gate 2 1 starts with outlet 0 open; 5 is held to 2 and -3 to
        // 1, 0 shuts it, and bang tells which is open. switch 3 starts shut and drops the sign, so
        // -2 opens input 2, and 9 is held to 3.
        const char* messages;
        // Answers stand in the order they come. messfilt foo foo has two outlets for one name and
        // answers from right to left, so the bang of outlet 1 is first.
        const char* heard;
    } cases[] = {
        {"route", "0; 5", "0: bang, 1: int 5"},
        {"route 1 1", "1", "0: bang, 1: bang"},
        {"route foo", "foo 1 2; foo bar 3; foo; foo 7; bar 1", // what is left of a message
         "0: list 1 2, 0: bar 3, 0: bang, 0: int 7, 1: bar 1"},
        {"routepass foo 5", "foo 1 2; 5", "0: foo 1 2, 1: int 5"},
        {"route 1.5", "1; 1 2; 1.5", "1: int 1, 1: list 1 2, 0: bang"},
        {"route 1", "1. 7; 1.", "0: int 7, 1: float 1"},
        {"route 16777217", "16777216. 1", "0: int 1"},
        {"route list int float", "3 4; 5; 2.5; foo 1",
         "0: list 3 4, 1: int 5, 2: float 2.5, 3: foo 1"},
        {"route list", "list list 3", "0: list list 3"},
        {"route bang", "bang; 1", "0: bang, 1: int 1"},
        {"route 1 2", "1: 7; 7; 2: foo 3; foo; 1: 4 5; 4; 1: bang; bang",
         "0: bang, 1: bang, 0: bang, 0: bang"},

        {"messfilt foo int 5 list", "foo 1; 3; 5; 1 2; bar; bang",
         "0: int 1, 1: int 3, 1: int 5, 3: list 1 2, 4: bar, 4: bang"},
        {"messfilt foo foo", "foo", "1: bang, 0: bang"},

        {"select 1 2", "3.7; 1.9; 2; foo", "2: float 3.7, 0: bang, 1: bang, 2: foo"},
        {"sel foo", "bang; foo; symbol foo; symbol bar; 5",
         "1: symbol bang, 0: bang, 0: bang, 1: symbol bar, 1: int 5"},
        {"select 5", "list foo 7", "1: foo"},
        {"select", "0; 3 3; 4", "0: bang, 0: bang, 1: int 4"},
        {"select 1.5", "1; 1: 1.5; 1", "1: int 1, 0: bang"},
        {"select 1 1.5 @exact 1", "1.; 1.5; 1: 3.5; 3", "0: bang, 1: bang, 2: int 3"},
        {"select 5", "1: foo 1; foo; 1: bang; bang; 1: 1 2; 1", "0: bang, 0: bang, 1: int 1"},

        {"gate 2 1", "1: foo 1; 5; 1: 2.5; -3; 1: 1 2; bang; 0; 1: 3; 1: x; 1: 1 2; 1: bang; bang",
         "0: foo 1, 1: float 2.5, 0: list 1 2, 0: int 1, 0: int 0"},
        {"switch 3", "1: 1; 2; 2: foo; 1: 3; 0; 2: foo; -2; 2: 4; 9; 3: 5; bang",
         "0: foo, 0: int 4, 0: int 5, 0: int 3"},
        {"switch 2 1", "1: 1; -9223372036854775808; 2: 2", "0: int 1, 0: int 2"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(answers(c.box, c.messages), c.heard) << c.box << " given " << c.messages;
    EXPECT_EQ(posted(), "");
}

TEST_F(Routing, MessfiltKeepsTenNames) {
    Network net("filter: messfilt a b c d e f g h i j k");
    // Eleven names are given and ten are kept, with an outlet for each, and one more outlet passes
    // what matches none. With k kept too there would be 12.
    EXPECT_EQ(outlet_count(net["filter"]), 11);
}

TEST_F(Routing, GrabCatchesWhatTheOtherObjectSends) {
    Network net("grab: grab 1\n"
                "other: + 1\n"
                "outside: int\n"
                "grab 1 -> other 0\n"
                "other 0 -> outside 0");
    net.listen("grab");
    net.listen("outside");
    net.send("grab", "4");
    // The 4 goes out of outlet 1 into other, which adds 1 and answers 5. That answer leaves by
    // grab's outlet 0, and outside hears nothing although a cord leads there.
    EXPECT_EQ(heard(), "grab 1: int 4\ngrab 0: int 5");
    net.send("other", "1"); // its own cords are as they were
    EXPECT_EQ(heard(), "outside 0: int 2");
}

TEST_F(Routing, GrabLeavesCordsAsTheyWereWhenThreadsMeet) {
    Network net("first: grab 1\n"
                "second: grab 1\n"
                "other: int\n"
                "first 1 -> other 0\n"
                "second 1 -> other 0");
    net.listen("other");
    receiver* caught = receiver_new("caught");
    outlet_add(outlet_nth(net["first"], 0), caught);
    receiver* late = receiver_new("late");
    outlet_add(outlet_nth(net["second"], 0), late);
    // inside is set when the second message has reached late, ended when the first send has
    // returned. Together they force the order: first begins, second begins, first ends, second
    // ends.
    std::promise<void> inside, ended;
    std::thread player;
    receiver_react(late, [&] {
        inside.set_value();
        ended.get_future().wait();
    });
    receiver_react(caught, [&] {
        player = std::thread([&] { net.send("second", "2"); });
        // Holds the first message in the middle of its answer. If the second had to wait for the
        // first to end, the test would hang here.
        inside.get_future().wait();
    });
    net.send("first", "1");
    ended.set_value(); // the one that began later ends last
    // The thread uses net and the promises by reference, so it has to end before they go, and
    // before what it caused is read.
    player.join();
    EXPECT_EQ(heard(), "caught: int 1\nlate: int 2");
    net.send("other", "3");
    EXPECT_EQ(heard(), "other 0: int 3");
    freeobject(caught);
    freeobject(late);
}

// What is asked later would answer through cords that are gone.
TEST_F(Routing, GrabMayGoWithItsFirstAnswer) {
    Network net("first: int\n"
                "second: int");
    receiver* const owner = receiver_new("owner");
    receiver* const caught = receiver_new("caught");
    outlet* const grab = outlet_new(owner, nullptr);
    outlet* const asks = outlet_new(nullptr, nullptr);
    outlet_add(grab, caught);
    outlet_add(asks, net["first"]);
    outlet_add(asks, net["second"]);
    bool gone = false;
    receiver_react(caught, [&] {
        // Keeps a second answer from freeing owner twice; it would show as one more line in
        // heard() instead.
        if (!gone)
            freeobject(owner);
        gone = true;
    });
    atom value = long_atom(5);
    // Sends 5 to both boxes on asks, with their answers going through grab. The first answer frees
    // owner, and grab with it, so the other box must add no second line.
    outlet_substmess(asks, grab, ps_int, 1, &value);
    EXPECT_TRUE(gone);
    EXPECT_EQ(heard(), "caught: int 5");
    freeobject(asks);
    freeobject(caught);
}

TEST_F(Routing, GrabsByName) {
    Network net("grab: grab 1 grabbed\n"
                "other: * 2\n"
                "far: * 3");
    net.listen("grab");
    net.listen("other");
    net.send("grab", "4"); // nothing has that name
    EXPECT_EQ(heard(), "");
    gensym("grabbed")->thing = net["other"];
    net.send("grab", "4");
    EXPECT_EQ(heard(), "grab 0: int 8");
    gensym("grabbed")->thing = nullptr;

    through* bus = through_new(gensym("grabbed bus"));
    outlet* received = outlet_new(nullptr, nullptr);
    outlet_add(received, net["other"]);
    through_add(bus, nullptr, received);
    // From here the name leads to a bus instead of one object: 5 goes through received into other,
    // and 5 * 2 comes back as 10.
    net.send("grab", "set \"grabbed bus\"");
    net.send("grab", "5");
    EXPECT_EQ(heard(), "grab 0: int 10");

    // Patchers have a scheduler each.
    scheduler* const theirs = scheduler_new();
    outlet* const elsewhere = outlet_new(nullptr, nullptr);
    outlet_add(elsewhere, net["far"]);
    through_add(bus, theirs, elsewhere);
    net.send("grab", "5");
    // Both entries of the bus are reached, whichever scheduler they were added with: 5 * 2 from
    // other, then 5 * 3 from far.
    EXPECT_EQ(heard(), "grab 0: int 10\ngrab 0: int 15");
    through_rm(bus, theirs, elsewhere);
    freeobject(elsewhere);
    freeobject(theirs);
    through_rm(bus, nullptr, received);
    through_detach(bus);
    freeobject(received);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
