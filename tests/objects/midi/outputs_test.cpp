// What the MIDI output objects send, and what midiparse and midiformat make of it.
#include "tests/objects/midi/support/virtualmidi.h"
#include "tests/support/goingon.h"
#include "zub/attr.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

using MidiOutputs = MidiTest;

TEST_F(MidiOutputs, SendMessagesToTheirPortAndChannel) {
    start_midi({}, {"Synth", "Drums"});
    // Messages are separated by semicolons, and "2: 17" goes to inlet 2. Channels count on through
    // the ports, 16 to each: 18 is the second channel of Drums, hence 145. Numbers outside the
    // range go to its nearest end, so 300 is sent as 127 and channel 40 as 32. Programs count from
    // 1 in the box and from 0 in the message.
    const struct {
        const char *box, *messages, *sent;
    } cases[] = {
        {"noteout", "1: 100; 60", "Synth: 144 60 100\nSynth: 128 60 64"}, // ends it when it goes
        {"noteout 18", "60.9", "Drums: 145 60 0"},
        {"noteout 40", "60", "Drums: 159 60 0"}, // there are 32
        {"noteout 3", "2: 17; 60; 2: -1; 60", "Drums: 144 60 0\nSynth: 144 60 0"},
        {"noteout b 3", "2: 2; 60", "Drums: 145 60 0"}, // it stays at its port
        {"polyout 60 2", "9", "Synth: 161 60 9"},
        {"ctlout", "300", "Synth: 176 1 127"},
        {"ctlout 0", "-5", "Synth: 176 0 0"},
        {"ctlout 7 2", "1: 8; 5", "Synth: 177 8 5"},
        {"pgmout", "1; 0; 128; 1: 2; 5",
         "Synth: 192 0\nSynth: 192 0\nSynth: 192 127\nSynth: 193 4"},
        {"touchout Drums", "33", "Drums: 208 33"},
        {"bendout", "100", "Synth: 224 0 100"},
        {"midiout", "240 67 foo 247; 5.9", "Synth: 240\nSynth: 67\nSynth: 247\nSynth: 5"},
        {"midiout 1", "1", "Drums: 1"},
        {"noteout none", "60", ""},
        {"noteout x @matchport 1", "60", ""},
        {"noteout", "enable 0; 60; enable 1; 61", "Synth: 144 61 0"},
    };
    for (const auto& c : cases) {
        answers(c.box, c.messages);
        EXPECT_EQ(midi->sent(), c.sent) << c.box;
    }
    // Neither the word among the bytes nor the ports that don't exist may post anything.
    EXPECT_EQ(posted(), "");
    answers("midiout", "info");
    EXPECT_NE(posted().find("output ports\n 1 -- Synth (virtual) a 0 "), std::string::npos);
}

TEST_F(MidiOutputs, GoOnInAnotherBox) {
    start_midi({}, {"Synth", "Drums"});
    // `set` lists inlets and messages for the first box, and `ask` goes to the second. The second
    // was made from the same text, so whatever differs from that text must have been handed over.
    const struct {
        const char* box;
        std::vector<std::pair<long, const char*>> set;
        const char *ask, *sent;
    } cases[] = {
        {"ctlout", {{1, "8"}, {2, "2"}}, "5", "Synth: 177 8 5"},
        {"noteout", {{1, "100"}, {2, "18"}}, "60", "Drums: 145 60 100"},
        {"noteout 3", {{0, "port Drums"}}, "60", "Drums: 146 60 0"},
        {"noteout b", {{0, "port none"}}, "60", ""},
        {"midiout", {{0, "port Drums"}}, "1", "Drums: 1"},
        {"midiout", {{0, "enable 0"}}, "1", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.box);
        Network net("x: " + std::string(c.box) + "\ny: " + c.box);
        for (const auto& [inlet, message] : c.set)
            net.send("x", message, inlet);
        go_on(net["x"], net["y"]);
        // Drops what the first box sent while it was set, so that the next reading belongs to the
        // second alone.
        midi->sent();
        net.send("y", c.ask);
        EXPECT_EQ(midi->sent(), c.sent);
    }

    // A port that was named stays for all channels.
    const struct {
        const char *box, *port, *sent;
    } channels[] = {{"noteout", "port Synth", "Synth: 145 60 0"},
                    {"noteout b", "port all", "Drums: 145 60 0"}};
    for (const auto& c : channels) {
        SCOPED_TRACE(c.box);
        Network net("x: " + std::string(c.box) + "\ny: " + c.box);
        net.send("x", c.port);
        net.send("x", "1");
        midi->sent();
        go_on(net["x"], net["y"]);
        // 18 would mean Drums if channels chose the port. The box that was told Synth stays there
        // and takes just the 2 of it, sending 145; the one set to all follows the number.
        net.send("y", "18", 2);
        net.send("y", "60");
        EXPECT_EQ(midi->sent(), c.sent);
    }

    Network net("x: midiformat\ny: midiformat");
    // Channel 3 makes 192 + 2 = 194 of the program change that the other box is asked for.
    net.send("x", "3", 6);
    go_on(net["x"], net["y"]);
    net.listen("y");
    heard();
    net.send("y", "5", 3);
    EXPECT_NE(heard().find("midievent 194 5"), std::string::npos);
}

// Nobody else could.
TEST_F(MidiOutputs, EndTheNotesThatTheyLeave) {
    start_midi({}, {"Synth", "Drums"});
    // Only what still sounds is ended. In the first case 62 is released by its second message with
    // velocity 0, which leaves 60; in the second each end goes to the port and channel where its
    // note began. A pedal that is down counts as well.
    const struct {
        const char* box;
        std::vector<std::pair<long, const char*>> messages;
        const char* ended;
    } cases[] = {
        {"noteout", {{1, "100"}, {0, "60"}, {0, "62"}, {1, "0"}, {0, "62"}}, "Synth: 128 60 64"},
        {"noteout",
         {{1, "100"}, {0, "60"}, {2, "18"}, {0, "64"}},
         "Synth: 128 60 64\nDrums: 129 64 64"},
        {"midiout", {{0, "144 60 100 62 90 62 0"}}, "Synth: 128 60 64"},
        {"midiout", {{0, "176 64 127 128 60 0"}}, "Synth: 176 64 0"},
        {"ctlout", {{0, "5"}}, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.box);
        Network net("x: " + std::string(c.box));
        for (const auto& [inlet, message] : c.messages)
            net.send("x", message, inlet);
        midi->sent();
        net.free("x");
        EXPECT_EQ(midi->sent(), c.ended);
    }

    // Also when it isn't there that their ends would go.
    Network net("x: midiout\ny: noteout");
    // The end has to go to Synth, where the note sounds, though the box no longer sends there when
    // the message is done.
    for (const char* const message : {"port Drums", "port none", "enable 0"}) {
        net.send("x", "port Synth");
        net.send("x", "enable 1");
        net.send("x", "144 60 100");
        midi->sent();
        net.send("x", message);
        EXPECT_EQ(midi->sent(), "Synth: 128 60 64") << message;
    }
    // Two hold the same note: it ends once, and not with the one that began it first.
    net.send("x", "enable 1");
    net.send("x", "port Synth");
    net.send("x", "144 60 100");
    net.send("y", "100", 1);
    net.send("y", "60");
    midi->sent();
    net.free("x");
    EXPECT_EQ(midi->sent(), "");
    net.free("y");
    EXPECT_EQ(midi->sent(), "Synth: 128 60 64");
}

// The port has another letter or other channels now, so that the end would go elsewhere.
TEST_F(MidiOutputs, EndTheNotesOfAPortThatIsNoLongerTheirs) {
    // Drums starts out with letter b and offset 16. A box that names its port by letter loses it
    // when the letter changes, and one that goes by channel 17 when the offset does. The other
    // change leaves the note alone.
    const struct {
        const char* box;
        int16_t letter, offset; // of Drums, from now on
        const char* ended;
    } cases[] = {
        {"noteout b", 3, 16, "Drums: 128 60 64"},
        {"noteout b", 2, 32, ""},
        {"noteout 17", 2, 32, "Drums: 128 60 64"},
        {"noteout 17", 3, 16, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.box << " " << c.letter << " " << c.offset);
        // Each case changes the port itself, so it gets fresh ones. The block below frees the box
        // before end_midi takes them away.
        start_midi({}, {"Synth", "Drums"}, "renumbered");
        {
            Network net("x: " + std::string(c.box));
            net.send("x", "100", 1);
            net.send("x", "60");
            EXPECT_EQ(midi->sent(), "Drums: 144 60 100");
            output("Drums")->abbrev = c.letter;
            output("Drums")->offset = c.offset;
            // Writing to the fields tells nobody. The box looks for its port again when it gets
            // this message.
            object_method(net["x"], gensym("outportupdate"), output("Drums"));
            EXPECT_EQ(midi->sent(), c.ended);
        }
        end_midi();
    }
    start_midi({}, {"Synth", "Drums"}, "undone");
    Network net("x: noteout");
    net.send("x", "100", 1);
    object_attr_setsym(net["x"], gensym("name"), gensym("Drums"));
    net.send("x", "60");
    midi->sent();
    // With all ports to choose from, channel 1 belongs to Synth, so the note on Drums has to end
    // before the box moves there.
    object_attr_setsym(net["x"], gensym("name"), gensym("all")); // as undo does
    EXPECT_EQ(midi->sent(), "Drums: 128 60 64");
}

TEST_F(MidiOutputs, EndTheirNotesBeforeTheirPortIsSwitchedOff) {
    start_midi({}, {"Synth"});
    Network net("x: noteout");
    net.send("x", "60 100");
    EXPECT_EQ(midi->sent(), "Synth: 144 60 100");
    // The end must be sent while the port is still on, or the device would never get it.
    sysmidi_doportenable(output("Synth"), 0);
    EXPECT_EQ(midi->sent(), "Synth: 128 60 64");
}

// It is switched on after the patcher was opened.
TEST_F(MidiOutputs, FindTheirChannelOnceItsDeviceIsThere) {
    start_midi({}, {"Synth"});
    Network net("x: noteout 17");
    // These boxes are in no patcher that would pass the news on, so the test sends the update
    // itself, with the new port.
    const auto plug_in = [&](const char* name) {
        object_method(net["x"], gensym("outportupdate"), midi->plug_in(name, VirtualMidi::OUTPUT));
    };
    net.send("x", "100", 1);
    net.send("x", "60");
    EXPECT_EQ(midi->sent(), "Synth: 159 60 100"); // the last one that there is
    plug_in("Drums");
    // The note had gone out on channel 16 of Synth, so its end is 128 + 15 = 143 there, although
    // channel 17 is to be found on Drums from now on. A third port then changes nothing.
    EXPECT_EQ(midi->sent(), "Synth: 143 60 64");
    net.send("x", "61");
    plug_in("Organ");
    net.send("x", "62");
    EXPECT_EQ(midi->sent(), "Drums: 144 61 100\nDrums: 144 62 100");
}

TEST_F(MidiOutputs, FollowTheChannelsOfTheirPorts) {
    start_midi({}, {"Synth", "Drums"});
    Network net("x: noteout 17");
    net.send("x", "60");
    // Drums makes room first, so that the two never have the same offset. Just Drums is named in
    // the update, but the box looks through the ports again and finds channel 17 on Synth.
    output("Drums")->offset = 32;
    output("Synth")->offset = 16;
    object_method(net["x"], gensym("outportupdate"), output("Drums"));
    net.send("x", "61");
    EXPECT_EQ(midi->sent(), "Drums: 144 60 0\nSynth: 144 61 0");
}

TEST_F(MidiOutputs, ParseBytes) {
    // The channel comes out first, then the value, and the whole message last. A release of 128 60
    // 64 is listed as 60 0, and its 64 is seen only at outlet 7. Data without a first byte takes
    // that of the message before, unless a clock or a bang came between.
    const struct {
        const char *bytes, *heard;
    } cases[] = {
        {"144; 60; 100; 62; 0", "6: int 1, 0: list 60 100, 7: midievent 144 60 100, "
                                "6: int 1, 0: list 62 0, 7: midievent 144 62 0"},
        {"128; 60; 64", "6: int 1, 0: list 60 0, 7: midievent 128 60 64"},
        {"161; 60; 5", "6: int 2, 1: list 60 5, 7: midievent 161 60 5"},
        {"177; 7; 5", "6: int 2, 2: list 7 5, 7: midievent 177 7 5"},
        {"192; 4; 5", "6: int 1, 3: int 4, 7: midievent 192 4, 6: int 1, 3: int 5, "
                      "7: midievent 192 5"},
        {"223; 9", "6: int 16, 4: int 9, 7: midievent 223 9"},
        {"224; 0; 64", "6: int 1, 5: int 64, 7: midievent 224 0 64"},
        {"144; 60; 248; 100; 61; 62", ""}, // a clock drops the message
        {"5; 6; 7", ""},
        {"144; 60; bang; 100", ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(answers("midiparse", c.bytes), c.heard) << c.bytes;
    // The two data bytes make one number, 96 * 128 + 0 = 12288. Less the middle of 8192 and
    // divided by 8192, that is 0.5.
    EXPECT_NE(answers("midiparse @hires 1", "224; 0; 96").find("5: float 0.5,"), std::string::npos);
    // As a whole number it is just 64 * 128 + 1 - 8192 = 1.
    EXPECT_NE(answers("midiparse @hires 2", "224; 1; 64").find("5: int 1,"), std::string::npos);
}

TEST_F(MidiOutputs, FormatBytes) {
    // A third number in a note is its release velocity and is used when the second is 0: that
    // makes 129 instead of 145. Channel 0 is taken as 1 in the box's text, but as 16 at the inlet,
    // hence 223. Bends beyond the range stop at its ends.
    const struct {
        const char *box, *messages, *bytes;
    } cases[] = {
        {"midiformat 2", "60 0 64", "129 60 64"},
        {"midiformat 2", "60 0", "145 60 0"},
        {"midiformat", "60 100 5", "144 60 100"},
        {"midiformat", "60", ""},
        {"midiformat", "1: 60 5", "160 60 5"},
        {"midiformat", "2: 7 5", "176 7 5"},
        {"midiformat", "3: 5", "192 5"},
        {"midiformat 0", "4: 5", "208 5"},
        {"midiformat", "6: 0; 4: 5", "223 5"},
        {"midiformat", "5: 127", "224 126 127"},
        {"midiformat", "5: 64", "224 0 64"},
        {"midiformat @hires 1", "5: 1.", "224 127 127"},
        {"midiformat @hires 1", "5: -1.", "224 0 0"},
        {"midiformat @hires 1", "5: 0.", "224 0 64"},
        {"midiformat @hires 2", "5: -9000", "224 0 0"},
        {"midiformat @hires 2", "5: 8191", "224 127 127"},
    };
    for (const auto& c : cases) {
        std::string bytes;
        std::istringstream all(answers(c.box, c.messages));
        // Picks each word that follows "int" and cuts the comma off, which leaves the bytes. The
        // whole message at the other outlet follows "midievent" and is passed over.
        for (std::string word, before; all >> word; before = word)
            if (before == "int")
                bytes += (bytes.empty() ? "" : " ") + word.substr(0, word.find(','));
        EXPECT_EQ(bytes, c.bytes) << c.box << " " << c.messages;
    }
}

// Each value comes back, through a port and through the two objects alone.
TEST_F(MidiOutputs, BringBackEveryNumberTheySend) {
    start_midi({"In"}, {"Out"});
    midi->loop("Out", "In");
    Network net("note: noteout\nnotein: notein\nformat: midiformat @hires 2\n"
                "parse: midiparse @hires 2\nformat 0 -> parse 0");
    net.listen("notein");
    heard();
    for (long n = 0; n < 128; ++n) {
        const std::string number = std::to_string(n), channel = std::to_string(n % 16 + 1);
        // Channel and velocity go in before the pitch, because the pitch at inlet 0 is what sends
        // the note.
        net.send("note", channel, 2);
        net.send("note", number, 1);
        net.send("note", std::to_string(127 - n));
        // Lets the scheduler run without moving time on, so that what went round the loop reaches
        // notein.
        pass_time(0);
        EXPECT_EQ(heard(), "notein 2: int " + channel + "\nnotein 1: int " + number +
                               "\nnotein 0: int " + std::to_string(127 - n));
    }
    net.listen("parse");
    // Cuts the text off where outlet 7 begins, as ParseBytes has looked at whole messages.
    const auto event = [](std::string text) { return text.substr(0, text.find("\nparse 7")); };
    // These are all 16384 values that two data bytes can hold. ASSERT ends the test at the first
    // wrong one instead of reporting thousands.
    for (long bend = -8192; bend < 8192; bend += 1) {
        net.send("format", std::to_string(bend), 5);
        ASSERT_EQ(event(heard()), "parse 6: int 1\nparse 5: int " + std::to_string(bend));
    }
    // These three inlets of midiformat have the same numbers as the outlets of midiparse that give
    // their lists back, so one number serves for both. The last list, 127 0, shows that a velocity
    // of 0 survives too.
    for (const long inlet : {0L, 1L, 2L})
        for (long n = 0; n < 128; ++n) {
            const std::string list = std::to_string(n) + " " + std::to_string(127 - n);
            net.send("format", list, inlet);
            ASSERT_EQ(event(heard()),
                      "parse 6: int 1\nparse " + std::to_string(inlet) + ": list " + list);
        }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
