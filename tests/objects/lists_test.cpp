// Boxes that join and split lists.
#include "tests/support/atoms.h"
#include "tests/support/objects.h"
#include "zub/object.h"
#include "zub/symbol.h"

using Lists = ObjectTest;

// Each row makes a box from its text, sends it the messages in turn and compares what leaves it. A
// number with a colon is an inlet in the messages and an outlet in what is heard. For "pack 1 2
// 3", "7 8" replaces the first two values and sends 7 8 3; "1: 9 10 11" fills from the middle
// inlet on, has no place for the 11 and sends nothing until the bang gives 7 9 10.
TEST_F(Lists, JoinAndFanOut) {
    const struct {
        const char* box;
        const char* messages;
        const char* heard;
    } cases[] = {
        {"pack 1 2.5 foo", "3.7", "0: list 3 2.5 foo"},
        {"pack foo 1", "bang; 1: 2; bang", "0: foo 1, 0: foo 2"},
        {"pack i f", "1: symbol bar; bang; set 4 5.5; bang", "0: list 0 0, 0: list 4 5.5"},
        {"pack 1 2 s", "1: foo 1; bang; bar 7 baz", "0: list 1 0 , 0: list 0 7 baz"},
        {"pack 1 2 3", "nth 0; nth 4; nth 2; 1: bang; 7 8; 1: 9 10 11; bang",
         "0: int 2, 0: list 7 8 3, 0: list 7 9 10"},
        {"list", "3; send", "0: list 3 0"},

        {"unpack 0 0 0", "1 2; 1 2 3 4; foo 5",
         "1: int 2, 0: int 1, 2: int 3, 1: int 2, 0: int 1, "
         "1: int 5, 0: int 0"},
        {"unpack 0 s", "5 bar; bang; 6 7; bang",
         "1: bar, 0: int 5, 1: bar, 0: int 5, 0: int 6, 0: int 6"},
        {"unpack f", "3; 1.5", "0: float 3, 0: float 1.5"},

        {"trigger b i f", "2.7", "2: float 2.7, 1: int 2, 0: bang"},
        {"trigger l s", "foo 1 2; 5; 1 2; foo; bang",
         "1: foo 1 2, 0: foo 1 2, 1: , 0: int 5, 1:  1 2, 0: list 1 2, 1: foo, 0: foo, 1: bang, "
         "0: bang"},
        {"t 3 a 2.5 getx stop", "bang", "4: stop, 3: getx, 2: float 2.5, 1: a, 0: int 3"},
        {"trigger i f b", "foo 4; 3 4",
         "2: bang, 1: float 0, 0: int 0, 2: bang, 1: float 3, 0: int 3"},
        {"trigger #1", "5; 1.5; 6 7; foo 8; bang",
         "0: int 5, 0: float 1.5, 0: int 6, 0: foo 8, 0: bang"},
        {"trigger", "5.5", "1: int 5, 0: int 5"},

        {"bangbang 0", "5", "1: bang, 0: bang"},
        {"b 3", "foo 1", "2: bang, 1: bang, 0: bang"},

        {"fswap 2", "1.5; 1: 3.7; bang", "1: float 1.5, 0: int 2, 1: float 1.5, 0: int 3"},
        {"swap 2.5", "1.5; 7 8", "1: int 1, 0: float 2.5, 1: int 7, 0: float 8"},
        {"swap 2.5", "in1 3; 1", "1: int 1, 0: float 3"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(answers(c.box, c.messages), c.heard) << c.box << " given " << c.messages;
    // The one complaint comes from the row whose "send" has no name behind it. So the others have
    // to stay quiet, also "nth 0" and "nth 4" for a pack of three, as nth counts from one.
    EXPECT_EQ(posted(), "missing or incorrect arguments to send");
}

TEST_F(Lists, HaveAsManyOutletsAsAskedFor) {
    const struct {
        const char* box;
        long outlets;
    } cases[] = {{"bangbang 100", 40}, {"bangbang -1", 2}, {"gate 500", 100},
                 {"gate -1", 1},       {"trigger", 2},     {"unpack", 2}};
    for (const auto& c : cases) {
        void* x = object_from_text(c.box);
        EXPECT_EQ(outlet_count(x), c.outlets) << c.box;
        freeobject(x);
    }
}

TEST_F(Lists, WarnOfArgumentsTooMany) {
    freeobject(object_from_text("swap 1 2"));
    EXPECT_EQ(posted(), "swap: too many arguments");
}

TEST_F(Lists, PackSendsByNameAndStoresPresets) {
    Network net("pack: pack 1 x\n"
                "other: pack 0 0 0\n");
    net.listen("pack");
    net.listen("other");
    // A name leads to an object through its symbol's thing. This one has a space in it, so the
    // messages below need quotes.
    gensym("pack target")->thing = net["other"];
    net.send("pack", "send \"pack target\"");
    // A pack that holds integers takes the symbol x as 0, and its third value stays as it was.
    EXPECT_EQ(heard(), "other 0: list 1 0 0");
    net.send("pack", "send \"pack target\"", 1); // only at the left
    net.send("pack", "send nobody");
    EXPECT_EQ(heard(), "");
    // The symbol lives longer than the net, so it must not go on pointing to a box there.
    gensym("pack target")->thing = nullptr;

    Network bus("to: send _preset");
    for (const char* name : {"pack", "other"}) // outside a preset, whatever has its name
        net.send(name, "preset");
    bus.send("to", "preset");
    bus.free("to");

    binbuf* preset = binbuf_new();
    gensym("_preset")->thing = preset;
    net.send("pack", "preset");
    gensym("_preset")->thing = nullptr;
    // The object, the symbol pack, and then a list message with the values that the box holds,
    // which can bring it back to this state.
    EXPECT_EQ(describe(atoms_of(preset)), "o spack slist l1 sx ;");
    freeobject(preset);
}

// The receiver frees the box while the box is still sending to it, so the box may not touch its
// own memory for the outlets that remain.
TEST_F(Lists, MayBeFreedByWhatTheySendFirst) {
    const struct {
        const char* box;
        const char* message;
        long first; // the outlet that sends before the others
    } cases[] = {
        {"trigger b b b", "1", 2},  {"bangbang 3", "1", 2},  {"unpack 0 0 0", "1 2 3", 2},
        {"unpack s 0", "foo 1", 1}, {"route 1 1 1", "1", 0}, {"messfilt int int", "1", 1},
        {"swap", "1", 1},           {"change", "1", 1},
    };
    for (const auto& c : cases) {
        void* x = object_from_text(c.box);
        receiver* first = receiver_new("first");
        outlet_add(outlet_nth(x, c.first), first);
        receiver_react(first, [&] {
            if (x)
                freeobject(std::exchange(x, nullptr));
        });
        send_text(x, 0, c.message);
        // Null shows that the chosen outlet did send; a wrong number in the row would show up
        // here.
        EXPECT_EQ(x, nullptr) << c.box;
        freeobject(first);
    }
}

// The set arrives while pack is still sending 1 2. The next cord must get the same 1 2 and not 8
// 9, so pack can't read its values afresh for each cord.
TEST_F(Lists, SendWhatTheyHeldWhenItComesBackChanged) {
    Network net("pack: pack 1 2\n"
                "back: trigger l\n"
                "pack 0 -> back 0\n");
    receiver* first = receiver_new("first");
    outlet_add(outlet_nth(net["pack"], 0), first); // hears the list before "back"
    receiver_react(first, [&] { net.send("pack", "set 8 9"); });
    net.listen("back");
    net.send("pack", "bang");
    EXPECT_EQ(heard(), "first: list 1 2\nback 0: list 1 2");
    // Taken off first, as the net still has its outlet and would keep a freed receiver there.
    outlet_rm(outlet_nth(net["pack"], 0), first);
    freeobject(first);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
