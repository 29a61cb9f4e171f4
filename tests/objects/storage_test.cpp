// Boxes that keep a value.
#include "tests/support/objects.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/random.h"
#include "zub/symbol.h"
#include "zub/table.h"
#include "zub/typedmess.h"

#include <limits>
#include <set>
#include <sstream>

using Storage = ObjectTest;

// The boxes keep their state through a row. int holds what comes into inlet 1 without sending it,
// and cuts 8.5 to 8. accum rounds 3 * 0.5 to 2 and -2.5 to -3, but set 2.9 gives 2.
TEST_F(Storage, KeepsNumbers) {
    const struct {
        const char* box;
        // In bag the second number says whether the first goes in or out: after 1: 1 the numbers
        // 5, 5 and 6 leave 5 and 6, bang tells the newest first, and cut takes the oldest out.
        // With an argument, as in bag x, a number may be in twice.
        const char* messages;
        // change tells of leaving zero at outlet 1 and of coming back to it at outlet 2, ahead of
        // the number itself. With + it sends 1 for a rise, with - it sends -1 for a fall. abs
        // gives back -9223372036854775808, which has no positive counterpart in 64 bits.
        const char* heard;
    } cases[] = {
        {"int 3", "bang; 2.9; set 7; bang; 1: 8.5; bang", "0: int 3, 0: int 2, 0: int 7, 0: int 8"},
        {"f 1.5", "bang; 2; set 7; bang; 1: 8.5; bang",
         "0: float 1.5, 0: float 2, 0: float 7, 0: float 8.5"},
        {"accum", "3; 2: 0.5; bang; 1: 1; bang; set 2.9; bang; -2.5",
         "0: int 3, 0: int 2, 0: int 3, 0: int 2, 0: int -3"},
        {"accum 1.", "1: 0.5; bang; 2: 3; bang", "0: float 1.5, 0: float 4.5"},
        {"bag", "5; bang; 1: 1; 5; 5; 6; bang; length; cut; 6 0; length; cut",
         "0: int 6, 0: int 5, 0: int 2, 0: int 5, 0: int 0"},
        {"bag x", "5 1; 5; 6; length; 5 0; bang; clear; length",
         "0: int 3, 0: int 6, 0: int 5, 0: int 0"},
        {"change", "0; 4; 4; 0; 2.5", "1: int 1, 0: int 4, 2: int 1, 0: int 0, 1: int 1, 0: int 2"},
        {"change +", "1; 3; 2", "1: int 1, 0: int 1, 0: int 1"},
        {"change 5 -", "6; 3; mode; 4", "0: int -1, 0: int 4"},
        {"change 0.", "0.5; 0.7; set 1; 1", "1: int 1, 0: float 0.5, 0: float 0.7"},
        {"random 1", "bang; bang", "0: int 0, 0: int 0"},
        {"abs", "-3; -2.5; -9223372036854775808",
         "0: int 3, 0: int 2, 0: int -9223372036854775808"},
        {"abs 0.", "-3; -2.5; -0.", "0: float 3, 0: float 2.5, 0: float 0"},
        {"stripnote", "60; 1: 64; 60.5", "1: int 64, 0: int 60"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(answers(c.box, c.messages), c.heard) << c.box << " given " << c.messages;
    EXPECT_EQ(posted(), "");
}

TEST_F(Storage, ChangeTakesNothingThatIsNoNumber) {
    Network net("floats: change 0.\n"
                "ints: change\n");
    // NaN differs from every number and from itself, so a plain test for a change would let it
    // through each time.
    atom value = {ATYPE_FLOAT, {.as_float = std::numeric_limits<double>::quiet_NaN()}};
    for (const std::string name : {"floats", "ints"}) {
        net.listen(name);
        typedmess(net[name], gensym("set"), 1, &value);
        typedmess(net[name], gensym("float"), 1, &value);
        net.send(name, "5");
        // The 1 at outlet 1 shows that 0 was still the number kept: neither set nor float stored
        // the NaN.
        EXPECT_EQ(heard(), name + " 1: int 1\n" + name + " 0: int 5");
    }
}

TEST_F(Storage, SendsByName) {
    Network net("target: int\n"
                "int: int 4\n"
                "float: float 2.5\n"
                "bag: bag\n");
    net.listen("target");
    gensym("storage target")->thing = net["target"];
    net.send("int", "send \"storage target\"");
    net.send("int", "send \"storage target\" 9");
    net.send("float", "send \"storage target\" 3");
    net.send("bag", "7 1");
    net.send("bag", "8 1");
    // bag sends what it holds, the newest first; with length it sends how many there are.
    net.send("bag", "send \"storage target\"");
    net.send("bag", "send \"storage target\" length");
    EXPECT_EQ(heard(), "target 0: int 4\ntarget 0: int 9\ntarget 0: int 3\ntarget 0: int 8\n"
                       "target 0: int 7\ntarget 0: int 2");
    gensym("storage target")->thing = nullptr;
    for (const char* name : {"int", "float", "bag"}) {
        net.send(name, "send 5");
        EXPECT_EQ(posted(), "missing or incorrect arguments to send");
    }
}

// The program binds names to functions and flags, too.
TEST_F(Storage, SendsNothingToWhatIsNoObject) {
    Network net("int: int 4\n"
                "bag: bag\n"
                "grab: grab 1 flag\n"
                "if: if 1 then send flag 5");
    static long words[4] = {1, 2, 3, 4};
    // A small number, the address of memory that holds no object, and an odd address into it: none
    // of them may be taken for an object.
    for (void* thing : {(void*)1, (void*)words, (void*)((char*)words + 1)}) {
        gensym("flag")->thing = thing;
        net.send("int", "send flag 5");
        net.send("bag", "send flag length");
        net.send("grab", "5");
        EXPECT_EQ(posted(), "");
        net.send("if", "bang");
        EXPECT_EQ(posted(), "flag: no such object");
    }
    gensym("flag")->thing = nullptr;
}

TEST_F(Storage, ValuesOfOneNameShareAMessage) {
    Network net("a: value shared 1 2\n"
                "b: v shared\n");
    net.listen("b");
    // The empty string stands for sending nothing, so the first bang shows that b, made without a
    // value, tells the 1 2 given to a.
    for (const char* message : {"", "5", "2.5", "foo 1", "foo", "3 4 5", "symbol x"}) {
        if (*message)
            net.send("a", message);
        net.send("b", "bang");
    }
    EXPECT_EQ(heard(), "b 0: list 1 2\nb 0: int 5\nb 0: float 2.5\nb 0: foo 1\nb 0: foo\n"
                       "b 0: list 3 4 5\nb 0: symbol x");

    // What is being sent stays whole when a receiver stores something else.
    receiver* late = receiver_new("late");
    receiver* early = receiver_new("early");
    outlet_add(outlet_nth(net["b"], 0), late);
    outlet_add(outlet_nth(net["b"], 0), early);
    // early is joined last and hears first. It stores 9 in the shared value while foo 1 2 3 is on
    // its way, and the two receivers after it must still get the whole message.
    receiver_react(early, [&] { net.send("a", "9"); });
    net.send("a", "foo 1 2 3");
    net.send("b", "bang");
    EXPECT_EQ(heard(), "early: foo 1 2 3\nlate: foo 1 2 3\nb 0: foo 1 2 3");
    net.free("b");
    freeobject(late);
    freeobject(early);
}

TEST_F(Storage, RefusesWrongArguments) {
    const struct {
        const char* box;
        const char* posted;
    } cases[] = {
        {"value", "value: new: missing or bad arguments"},
        {"value 5", "value: new: missing or bad arguments"},
        {"accum foo", "accum: bad input arg"},
        {"value taken", "taken: already exists"},
    };
    Network net("other: int");
    // A name that is bound to an object of another kind can't be used for a value.
    gensym("taken")->thing = net["other"];
    for (const auto& c : cases) {
        EXPECT_EQ(object_from_text(c.box), nullptr);
        EXPECT_EQ(posted(), c.posted);
    }
    gensym("taken")->thing = nullptr;
}

TEST_F(Storage, RandomRepeatsTheSequenceOfASeed) {
    const std::string twelve =
        "bang; bang; bang; bang; bang; bang; bang; bang; bang; bang; bang; bang";
    const std::string first = answers("random 1000 7", twelve);
    EXPECT_EQ(answers("random 1000 7", twelve), first);
    EXPECT_EQ(answers("random 1000 -7", twelve), first);
    EXPECT_EQ(answers("random 1000", "seed 7; " + twelve), first);
    EXPECT_NE(answers("random 1000 8", twelve), first);
    EXPECT_NE(answers("random 1000", twelve), answers("random 1000", twelve)); // from the clock

    // Draws the same numbers without the box, from seed 7 and a state that is carried on from one
    // call to the next.
    int32_t seed = 7, table[32], last = 0;
    std::ostringstream small, large;
    for (int i = 0; i < 3; ++i) {
        const long drawn = ran1s(&seed, table, &last);
        // A range of 1000 is scaled: 1000 * 32766 >> 15 is 999, so the range itself is not
        // reached. The range of 100000 takes the remainder, since 32767 steps could not give that
        // many different numbers.
        small << (i ? ", " : "") << "0: int " << (1000 * (drawn % 32767) >> 15);
        large << (i ? ", " : "") << "0: int " << drawn % 100000;
    }
    EXPECT_EQ(answers("random 1000 7", "bang; bang; bang"), small.str());
    EXPECT_EQ(answers("random 100000 7", "bang; bang; bang"), large.str());
}

TEST_F(Storage, FindsTablesByName) {
    Network net("other: int");
    long** handle = nullptr;
    // No table has this size, so the check below shows that a failed table_get leaves size alone.
    long size = -7;
    gensym("no table")->thing = net["other"];
    EXPECT_EQ(table_get(gensym("no table"), &handle, &size), -1);
    EXPECT_EQ(table_dirty(gensym("no table")), -1);
    EXPECT_EQ(size, -7);
    gensym("no table")->thing = nullptr;
    EXPECT_EQ(table_get(gensym("no table"), &handle, &size), -1);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
