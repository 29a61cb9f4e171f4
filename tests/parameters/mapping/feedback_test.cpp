// What controllers get back, on the whole way from the driver to the driver.
#include "tests/objects/midi/support/virtualmidi.h"
#include "tests/parameters/mapping/support/maps.h"
#include "zub/eventcontext.h"

// Puts a virtual driver at both ends of the MIDI system and checks which bytes go back after a
// parameter has changed. Bytes given to play() come in as if from Desk, a mapping turns them into
// the value of a dial, and sent() tells what went out. Reading sent() also empties it, so a check
// sees just what came since the last one. The delays are measured by moving time on with
// pass_time().
class Feedback : public Maps {
protected:
    void SetUp() override {
        Maps::SetUp();
        start_objects();
        sysmidi_initclass();
        sysmidi_createinstance();
        midi = std::make_unique<VirtualMidi>("virtual", std::vector<std::string>{"Desk"},
                                             std::vector<std::string>{"Desk", "Synth"});
        desk = sysmidi_nametoport("Desk"_sym, 0);
        // Synth is a destination too, but stays without mapping. Sources that name no port are
        // therefore answered on Desk alone.
        sysmidi_domappingenable(desk, 1, 0);
        midi->sent();
    }
    void TearDown() override {
        Maps::TearDown();
        // The MIDI system goes first, while the virtual driver below it still exists.
        if (void* const system = sysmidi_getinstance())
            object_free(system);
        midi.reset();
    }

    void play(const std::vector<uint8_t>& bytes) {
        sysmidi_enqbigpacket(sysmidi_nametoport("Desk"_sym, 1), bytes.data(), (long)bytes.size(), 1,
                             0);
        // Handles the packet without moving time on, so that the tests count the whole delay
        // themselves.
        pass_time(0);
    }

    const TestFolder folder;
    std::unique_ptr<VirtualMidi> midi;
    _midiportinfo* desk;
};

TEST_F(Feedback, WaitsUntilTheFaderStandsStill) {
    dial* const a = new_dial(p, {.name = "a", .max = 127});
    map("7.ctrl.2.chan.1.port.midi", "a", {.max = 127});
    // The values come at 0, 150 and 300, and each starts the wait again: otherwise 10 would have
    // gone out by now. The last one is answered between 150 and 210 after it came.
    for (const uint8_t value : {10, 20, 30}) {
        play({0xb2, 7, value});
        pass_time(150);
    }
    EXPECT_EQ(a->value, 30);
    EXPECT_EQ(midi->sent(), "");
    pass_time(60);
    EXPECT_EQ(midi->sent(), "Desk: 178 7 30");
    turn(a, 100); // with the mouse
    pass_time(1);
    EXPECT_EQ(midi->sent(), "Desk: 178 7 100");
    pass_time(1000);
    EXPECT_EQ(midi->sent(), "");
}

TEST_F(Feedback, GoesToTheFaderThatIsMappedNow) {
    dial* const a = new_dial(p, {.name = "a", .max = 127});
    map("7.ctrl.0.chan.1.port.midi", "a", {.max = 127});
    play({0xb0, 7, 10});
    pass_time(250);
    map("8.ctrl.0.chan.1.port.midi", "a", {.max = 127});
    // Drops the answer to the 10, so that only the turn below counts.
    midi->sent();
    turn(a, 100);
    pass_time(1);
    EXPECT_EQ(midi->sent(), "Desk: 176 8 100");
}

// It is still the fader on that channel.
TEST_F(Feedback, FollowsTheNameOfTheParameter) {
    dial* const a = new_dial(p, {.name = "a", .max = 127});
    map("7.ctrl.2.chan.1.port.midi", "a", {.max = 127});
    play({0xb2, 7, 10});
    // The answer to the 10 is still waiting here, and has to outlast the new name.
    object_attr_setsym(a, "_parameter_longname"_sym, "b"_sym);
    pass_time(250);
    EXPECT_EQ(midi->sent(), "Desk: 178 7 10");
    turn(a, 100);
    pass_time(1);
    EXPECT_EQ(midi->sent(), "Desk: 178 7 100");
}

// One that takes its values later than they come still follows the fader.
TEST_F(Feedback, WaitsForSlowParametersToo) {
    dial* const a = new_dial(p, {.name = "a", .more = R"(, "parameter_speedlim": 50.)"});
    map("7.ctrl.0.chan.1.port.midi", "a", {.max = 127});
    // Moves are 20 apart and the dial takes one every 50, so it lags behind. The answer must carry
    // the last value, 19, and not one from the way there.
    for (uint8_t value = 10; value < 20; ++value) {
        play({0xb0, 7, value});
        pass_time(20);
    }
    EXPECT_EQ(midi->sent(), "");
    pass_time(200);
    EXPECT_EQ(a->value, 19);
    EXPECT_EQ(midi->sent(), "Desk: 176 7 19");
}

TEST_F(Feedback, SwitchesTheLightOffWhenThePadIsReleased) {
    new_dial(p, {.name = "a", .max = 127});
    map("60.note.0.chan.1.port.midi", "a", {.max = 127, .trigger = TRIGGER_MOMENTARY});
    play({0x90, 60, 100});
    pass_time(250);
    EXPECT_EQ(midi->sent(), "Desk: 144 60 100");
    // The release comes as 0x80 with velocity 64, but goes back as a note-on with velocity 0.
    play({0x80, 60, 64});
    pass_time(250);
    EXPECT_EQ(midi->sent(), "Desk: 144 60 0");
}

TEST_F(Feedback, SpeaksAsTheControllerDoes) {
    // With exponent 2, a quarter of the range belongs to the middle of the fader: the root of 0.25
    // is 0.5, and 63.5 is sent as 64. The 14-bit controller sends its lower half on 7 + 32 = 39.
    const struct {
        const char* source;
        _parameter_mapinfo m;
        double value;
        const char* sent;
    } cases[] = {
        {"7.ctrl.0.chan.midi", {}, 127, "Desk: 176 7 127"},
        {"7.ctrl.0.chan.midi", {.exponent = 2}, 127 * 0.25, "Desk: 176 7 64"},
        {"7.ctrl14.0.chan.midi", {}, 127, "Desk: 176 7 127\nDesk: 176 39 127"},
        {"60.note.0.chan.midi", {}, 127, "Desk: 144 60 64"},
        {"bend.0.chan.midi", {}, 0, "Desk: 224 0 0"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.source);
        object_free(std::exchange(p, new_patcher()));
        dial* const a = new_dial(p, {.name = "a", .max = 127});
        // No case uses 50, so the turn after mapping is a change each time, even to 0.
        turn(a, 50);
        map(c.source, "a", c.m);
        turn(a, c.value);
        pass_time(1);
        EXPECT_EQ(midi->sent(), c.sent);
    }
    desk->offset = 16; // whose channels begin at 17
    turn((dial*)parameter_api_box_fromparamname(p, "a"_sym), 3);
    pass_time(1);
    EXPECT_EQ(midi->sent(), "");
    // Switched off before the offset goes back, so that from here on only the missing mapping
    // keeps the port silent.
    sysmidi_domappingenable(desk, 0, 0);
    desk->offset = 0;
    turn((dial*)parameter_api_box_fromparamname(p, "a"_sym), 4);
    pass_time(1);
    EXPECT_EQ(midi->sent(), "");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
