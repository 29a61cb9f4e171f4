// MIDI ports of the operating system, as they come, go and carry messages.
#include "objects/midi/sysmidi.h"
#include "tests/externals/support/externals.h"
#include "tests/externals/support/sequencer.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "tests/support/soon.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

// Runs the MIDI driver against a sequencer that plays the other programs: the tests add and remove
// clients and ports there, and read back the bytes that reach them. SetUp makes the sysmidi
// instance, and start_driver() ties a driver to it, after which ports can be found by name and
// Network patches can use them. Ports that come or go later are noticed with a delay, so tests
// wait with soon() before they rely on them.
class MidiDevices : public ObjectTest, public TestFolder {
protected:
    void SetUp() override {
        ObjectTest::SetUp();
        sysmidi_initclass();
        load_external("coremidi");
        sysmidi_createinstance();
        gensym("zub")->thing = application = receiver_new("zub");
    }
    void TearDown() override {
        // Undoes SetUp backwards: sysmidi stops before its instance is freed, and the symbol lets
        // go of the application before that is freed, so that it does not point to a dead object.
        // Reading posted() drops leftover messages.
        sysmidi_stop();
        object_free(sysmidi_getinstance());
        gensym("zub")->thing = nullptr;
        freeobject(application);
        posted();
        ObjectTest::TearDown();
    }

    void* application = nullptr;

    static void* start_driver() {
        symbol* const being_made = gensym("#SM_DI");
        // The driver can be made just while this symbol holds the sysmidi instance; without it
        // object_new_typed gives null, as the last test shows. It is cleared at once, so that
        // later objects do not find it.
        being_made->thing = sysmidi_getinstance();
        void* const driver = object_new_typed(common_sym(box), gensym("coremidi"), 0, nullptr);
        being_made->thing = nullptr;
        object_method(driver, gensym("mididriverinfo"));
        object_method(sysmidi_getinstance(), gensym("adddriver"), driver);
        return driver;
    }

    static std::string names(long isinput) {
        std::string all;
        // The index runs from 0 until there is no name left, so the text also shows the order of
        // the ports.
        for (long i = 0; symbol* name = sysmidi_indextoname(i, isinput); ++i)
            all += std::string(name->name) + "; ";
        return all;
    }

    static bool there(const char* name, long isinput) {
        return sysmidi_nametoport(gensym(name), isinput);
    }
};

TEST_F(MidiDevices, ComeAndGoWhileTheProgramRuns) {
    const int synth = sequencer::add_client("Synth");
    // The first flag makes a port that sends, the second one that receives. The latter is an
    // output for the program, so it appears in names(0).
    sequencer::add_port(synth, "Synth MIDI 1", false, true);
    start_driver();
    EXPECT_EQ(names(1), "Zub In; ");
    EXPECT_EQ(names(0), "Synth MIDI 1; Zub Out; ");

    Network net("in: notein\nout: noteout Synth\nin 2 -> out 2\nin 1 -> out 1\nin 0 -> out 0");
    for (int turn = 0; turn < 2; ++turn) { // it is heard again, too
        const int piano = sequencer::add_client("Piano");
        const int keys = sequencer::add_port(piano, "keys", true, false);
        // The port "keys" of "Piano" is listed under both names, while "Synth MIDI 1" above, which
        // already begins with its client's name, stays as it is.
        ASSERT_TRUE(soon(*this, [] { return there("Piano keys", 1); }));
        sequencer::play(piano, keys, {0x90, 60, 100});
        sequencer::play(piano, keys, {0x91, 61, 100});
        std::string heard;
        // Messages may arrive in several portions, so they are gathered. One takes 17 characters
        // and two take 34: more than 30 means that both are there. Line breaks depend on the
        // portions and are removed before comparing.
        ASSERT_TRUE(soon(*this, [&] { return (heard += sequencer::received()).size() > 30; }))
            << posted();
        std::erase(heard, '\n');
        EXPECT_EQ(heard, "Synth: 144 60 100Synth: 145 61 100");
        sequencer::remove_client(piano); // with both keys held
        ASSERT_TRUE(soon(*this, [] { return !there("Piano keys", 1); }));
        // A vanished input releases its held notes on their own channels, as note-ons with
        // velocity 0. They are out by the time the port is gone, so no waiting is needed.
        EXPECT_EQ(sequencer::received(), "Synth: 144 60 0\nSynth: 145 61 0");
    }
    sequencer::remove_client(synth);
}

TEST_F(MidiDevices, GetWholeMessagesFromSingleBytes) {
    const int synth = sequencer::add_client("Synth");
    sequencer::add_port(synth, "one", false, true);
    sequencer::add_port(synth, "two", false, true);
    start_driver();
    Network net("one: midiout \"Synth one\"\ntwo: midiout \"Synth two\"");
    // The two objects are fed in turns, so each must keep its own unfinished message. After 144 60
    // 100, the bytes 61 0 reuse the status 144; 248 goes out at once in the middle of the 240
    // message, which is sent whole when 247 ends it.
    net.send("one", "144 60");
    net.send("two", "176");
    net.send("one", "100 61 0 240 1 2"); // with running status
    net.send("two", "7 5");
    net.send("one", "248 3 247"); // a clock inside
    EXPECT_EQ(sequencer::received(), "Synth: 144 60 100\nSynth: 144 61 0\nSynth: 176 7 5\n"
                                     "Synth: 248\nSynth: 240 1 2 3 247");
    sequencer::remove_client(synth);
}

TEST_F(MidiDevices, GetNothingWhileTheyAreSwitchedOff) {
    const int synth = sequencer::add_client("Synth");
    sequencer::add_port(synth, "one", false, true);
    start_driver();
    Network net("out: noteout \"Synth one\"");
    _midiportinfo* const port = sysmidi_nametoport(gensym("Synth one"), 0);
    net.send("out", "60");
    sysmidi_doportenable(port, 0);
    const std::string sent = sequencer::received();
    // Switching off first lets go of the pedal (controller 64) and of all notes (123). The text
    // just has to begin like this; more may follow.
    EXPECT_EQ(sent.find("Synth: 144 60 0\nSynth: 176 64 0\nSynth: 176 123 0\n"), 0u) << sent;
    net.send("out", "61");
    EXPECT_EQ(sequencer::received(), "");
    sysmidi_doportenable(port, 1);
    net.send("out", "62");
    // Note 61 was dropped, not kept for later: after switching on again, 62 is all that arrives.
    EXPECT_EQ(sequencer::received(), "Synth: 144 62 0");
    sequencer::remove_client(synth);
}

TEST_F(MidiDevices, OfferPortsToOtherPrograms) {
    void* const driver = start_driver();
    atom name = {ATYPE_SYM, {.as_sym = gensym("Extra")}};
    object_method_typed(sysmidi_getinstance(), gensym("createinport"), 1, &name, nullptr);
    // The second request for the same name leaves one port and posts a message. As the text is
    // compared whole, the first request must have posted nothing.
    object_method_typed(sysmidi_getinstance(), gensym("createinport"), 1, &name, nullptr);
    EXPECT_EQ(posted(), "sysmidi: createinport: port Extra already exists");
    EXPECT_EQ(names(1), "Zub In; Extra; ");
    object_method_typed(sysmidi_getinstance(), gensym("deleteinport"), 1, &name, nullptr);
    EXPECT_EQ(names(1), "Zub In; ");
    EXPECT_EQ(object_new_typed(common_sym(box), gensym("coremidi"), 0, nullptr), nullptr); // no box
    EXPECT_TRUE(driver);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
