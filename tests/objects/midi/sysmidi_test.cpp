/*
 * Exercises the MIDI system through the virtual driver: first how ports are numbered, found,
 * created, deleted, enabled and mapped, then how packets pass through the ring between drivers and
 * the scheduler. Requests go in as text through `tell_midi` or as direct calls, and results are
 * read from the port list, from `posted()`, from `heard()` and from what the driver noted in
 * `told()`. Those readers empty what they return, so each check sees only what happened since the
 * one before. The packet tests skip the scheduler and take packets out themselves with `Packet`.
 */
#include "objects/midi/sysmidi.h"
#include "tests/objects/midi/support/virtualmidi.h"
#include "tests/support/scheduler.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/timerthread.h"

#include <array>
#include <cstring>
#include <thread>

using MidiSystem = MidiTest;

// Gives "Piano 1/0 " for letter 1 and offset 0. The blank at the end lets the texts for inputs and
// outputs be joined with +.
static std::string numbering(long isinput) {
    std::string all;
    sysmidi_iterate(
        [](_midiportinfo* port, void* text) {
            *(std::string*)text += std::string(port->name->name) + " " +
                                   std::to_string(port->abbrev) + "/" +
                                   std::to_string(port->offset) + " ";
        },
        &all, isinput);
    return all;
}

// Without a system, and with a driver that has no ports, the counts still answer 1 port and 16
// channels, while a lookup or a read answers -1.
TEST_F(MidiSystem, AnswersNothingWithoutDrivers) {
    EXPECT_EQ(sysmidi_numinports(), 1);
    EXPECT_EQ(sysmidi_inchans(), 16);
    EXPECT_FALSE(sysmidi_usingdriver());
    EXPECT_EQ(sysmidi_rcvpacket(nullptr, nullptr), -1);
    start_midi();
    EXPECT_EQ(sysmidi_numoutports(), 1);
    EXPECT_TRUE(sysmidi_usingdriver());
    int16_t letter;
    int8_t found;
    EXPECT_EQ(sysmidi_parseport(gensym("Piano"), 1, &letter, &found), -1);
}

TEST_F(MidiSystem, NumbersPortsAndKeepsLettersUnique) {
    start_midi({"Piano", "Pads", "Knobs"}, {"Synth"});
    EXPECT_EQ(numbering(1), "Piano 1/0 Pads 2/16 Knobs 3/32 ");
    // Pads holds letter 2, so Knobs stays at 3. Letter 1 is granted further down only because
    // Piano has moved to 0 by then.
    tell_midi("portabbrev innum Knobs 2"); // taken
    tell_midi("portabbrev innum Piano 0");
    tell_midi("portabbrev innum Knobs 1");
    // `abbrev` and `offset` name the port by its place from 0, so this one is Pads; `portabbrev`
    // and `portoffset` name it by its name.
    tell_midi("abbrev innum 1 7");
    tell_midi("offset innum 0 160");
    tell_midi("portoffset outnum Synth 48");
    EXPECT_EQ(numbering(1), "Piano 0/160 Pads 7/16 Knobs 1/32 ");
    EXPECT_EQ(numbering(0), "Synth 1/48 ");
    tell_midi("autosetup");
    EXPECT_EQ(numbering(1) + numbering(0), "Piano 1/0 Pads 2/16 Knobs 3/32 Synth 1/0 ");
    EXPECT_EQ(posted(), "");
}

TEST_F(MidiSystem, HasLettersForAsManyPortsAsThereAre) {
    std::vector<std::string> names;
    for (int i = 1; i <= 28; ++i)
        names.push_back("p" + std::to_string(i));
    start_midi(names);
    EXPECT_EQ(input("p26")->abbrev, 26);
    // Letters end at 26, and 0 means none, which several ports may share. Offsets go on in steps
    // of 16, up to 432 for the 28th port.
    EXPECT_EQ(input("p27")->abbrev, 0);
    EXPECT_EQ(input("p28")->abbrev, 0);
    EXPECT_EQ(input("p28")->offset, 27 * 16);
}

TEST_F(MidiSystem, LeavesALetterToWhoHasTakenItMeanwhile) {
    start_midi({"Piano", "Pads", "Knobs"});
    tell_midi("portabbrev innum Piano 5");
    tell_midi("portabbrev innum Knobs 7");
    midi->unplug("Piano");
    midi->unplug("Knobs");
    // Set directly, as if Pads had taken the letter while Piano was away. Piano then returns with
    // its old offset but with letter 0, while Knobs finds its 7 still free.
    input("Pads")->abbrev = 5;
    midi->plug_in("Piano");
    midi->plug_in("Knobs");
    EXPECT_EQ(numbering(1), "Pads 5/16 Piano 0/0 Knobs 7/32 ");
}

TEST_F(MidiSystem, KnowsWhetherAnythingThatLeavesIsMapped) {
    start_midi({"Piano"}, {"Synth", "Drums"});
    sysmidi_domappingenable(input("Piano"), 1, 1);
    EXPECT_FALSE(sysmidi_has_outgoing_mapping());
    // Any value but 0 is on, and turning on what is on counts once. The outputs mapped go 1, 1, 2,
    // 1 through these calls; the input Piano is not counted, so turning it off leaves Drums' 1.
    for (const long on : {5, 1}) // once
        sysmidi_domappingenable(output("Synth"), on, 0);
    sysmidi_domappingenable(output("Drums"), 1, 0);
    sysmidi_domappingenable(output("Synth"), 0, 0);
    sysmidi_domappingenable(input("Piano"), 0, 1);
    EXPECT_TRUE(sysmidi_has_outgoing_mapping());
    sysmidi_domappingenable(output("Drums"), 0, 0);
    EXPECT_FALSE(sysmidi_has_outgoing_mapping());
}

TEST_F(MidiSystem, FindsPortsByNameLetterAndPlace) {
    start_midi({"Piano", "b", "Knobs"});
    // A name or a letter finds its port. The unknown "x" falls back on the first port, with letter
    // and `found` at 0, whereas "none" and "all" give id 0.
    const struct {
        const char* text;
        const char* port; // null: none is meant
        int letter, found;
    } cases[] = {
        {"Piano", "Piano", 1, 1}, {"c", "Knobs", 3, 1},   {"b", "b", 2, 1},    {"x", "Piano", 0, 0},
        {"none", nullptr, 0, 0},  {"all", nullptr, 0, 0}, {"", "Piano", 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        int16_t letter = -1;
        int8_t found = -1;
        EXPECT_EQ(sysmidi_parseport(gensym(c.text), 1, &letter, &found),
                  c.port ? input(c.port)->id : 0);
        EXPECT_EQ(letter, c.letter);
        EXPECT_EQ(found, c.found);
    }
    // With 1 as the last argument a part of the name is enough: "ian" finds Piano. With 0 the
    // whole name has to match.
    EXPECT_EQ(sysmidi_nametoport_flags(gensym("ian"), 1, 1), input("Piano"));
    EXPECT_EQ(sysmidi_nametoport_flags(gensym("ian"), 1, 0), nullptr);
    EXPECT_EQ(sysmidi_offsettoport(32, 1), input("Knobs"));
    EXPECT_EQ(sysmidi_idtooffset(input("b")->id, 1), 16);

    input("Piano")->deleted = 1; // marked ports keep their place in the list only
    // Places are counted without the marked Piano, so b moves to 0 and Knobs to 1, but
    // `sysmidi_indextoname` still counts it.
    EXPECT_EQ(sysmidi_indextoport(0, 1), input("b"));
    EXPECT_EQ(sysmidi_porttoindex(input("Knobs"), 1), 1);
    EXPECT_EQ(sysmidi_porttoindex(input("Piano"), 1), -1);
    EXPECT_STREQ(sysmidi_indextoname(0, 1)->name, "Piano");
    // The array ends with a null after the two ports, and the caller has to free it.
    _midiportinfo** ports = nullptr;
    EXPECT_EQ(sysmidi_getindexedports(1, &ports), 2);
    EXPECT_EQ(ports[1], input("Knobs"));
    EXPECT_EQ(ports[2], nullptr);
    sysmem_freeptr(ports);
}

TEST_F(MidiSystem, MakesAndDeletesPortsOnRequest) {
    start_midi({"Piano"}, {}, "coremidi");
    // The rows build on each other: Out cannot be deleted before a later row has made it. That row
    // also shows that the driver "coremidi" is found whatever the case of its name.
    const struct {
        const char *message, *posted;
    } cases[] = {
        {"createinport", "sysmidi: createinport: missing arguments"},
        {"createinport 5", "sysmidi: createinport: bad arguments"},
        {"createinport Piano", "sysmidi: createinport: port Piano already exists"},
        {"createoutport Out other", "sysmidi: createoutport: no driver other"},
        {"deleteoutport Out", "sysmidi: deleteoutport: no port Out"},
        {"createoutport Out CoreMIDI", ""},
        {"createinport New", ""},
        {"deleteoutport Out", ""},
        {"inportinfo None x", "sysmidi: inportinfo: no port None"},
        {"driver 5", "sysmidi_driver: bad message"},
        {"driver hello 3", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.message);
        tell_midi(c.message);
        EXPECT_EQ(posted(), c.posted);
    }
    EXPECT_EQ(output("Out"), nullptr);
    EXPECT_TRUE(input("New")->dynamic);
    // The answer goes to whatever object is bound to the symbol named in the request. `heard()`
    // then drops earlier messages, so that only the `infolist` remains.
    receiver* const asking = receiver_new("asking");
    gensym("asking")->thing = asking;
    heard();
    tell_midi("inportinfo New asking");
    const std::string id = std::to_string(input("New")->id);
    // New was made after Piano had 1 and 0, hence letter 2 and offset 16.
    EXPECT_EQ(heard(), "asking: infolist New coremidi " + id + " 2 16 1 1 1");
    freeobject(asking);
    gensym("asking")->thing = nullptr;
    EXPECT_EQ(midi->told(), "openports\nhello 3");
    // The driver now refuses, so the system has to report this and keep the port.
    midi->deletes = false;
    tell_midi("deleteinport New");
    EXPECT_EQ(posted(), "sysmidi: deleteinport: port New cannot be deleted");
    EXPECT_TRUE(input("New"));
}

// In overdrive, clocks send them from the timer thread.
TEST_F(MidiSystem, ObeysOtherThreadsOnTheMainOne) {
    start_midi({"Piano", "Pads"}, {"Synth", "Drums"}, "coremidi");
    elsewhere([] {
        for (const char* const message :
             {"portabbrev innum Piano 0", "abbrev innum 1 7", "offset innum 0 160",
              "portoffset outnum Drums 48", "portenable Pads 0", "enable 0 0", "outenable 0 0",
              "mappingenable Synth 1 1", "createinport New", "deleteoutport Synth",
              "driver hello 3"})
            tell_midi(message);
    });
    // Nothing has changed yet: messages from another thread wait until the main one runs its
    // queue.
    EXPECT_EQ(numbering(1) + numbering(0), "Piano 1/0 Pads 2/16 Synth 1/0 Drums 2/16 ");
    EXPECT_EQ(midi->told(), "");
    sched_dequeue();
    // The messages ran in the order they were sent. New gets letter 1 and offset 0 because Piano
    // had already moved to 0 and 160, and Synth is gone.
    EXPECT_EQ(numbering(1) + numbering(0), "Piano 0/160 Pads 7/16 New 1/0 Drums 2/48 ");
    EXPECT_EQ(midi->told(), "portenable Pads 1\nportenable Piano 1\nportenable Synth 1\n"
                            "openports\nhello 3");
}

TEST_F(MidiSystem, OpensPortsOnceAndCountsThoseWithFeedback) {
    start_midi({"Piano"}, {"Synth"});
    // Given an object, the call opens nothing. With null it does, and a second call does not reach
    // the driver.
    sysmidi_openports(midi->object); // a patcher of a host that has ports of its own
    EXPECT_EQ(midi->told(), "");
    sysmidi_openports(nullptr);
    sysmidi_openports(nullptr);
    EXPECT_EQ(midi->told(), "openports");
    EXPECT_FALSE(sysmidi_has_outgoing_mapping());
    tell_midi("mappingenable Synth 1 1");
    tell_midi("mappingenable Synth 1 1");
    EXPECT_TRUE(sysmidi_has_outgoing_mapping());
    // One message turns off what two have turned on: a port counts as mapped or not, not by the
    // number of requests.
    tell_midi("mappingenable Synth 0 1");
    EXPECT_FALSE(sysmidi_has_outgoing_mapping());
    tell_midi("outenable 0 0");
    EXPECT_FALSE(output("Synth")->enabled);
    EXPECT_EQ(midi->told(), "portenable Synth 1");
}

// --- Packets

struct Packet {
    // Members are initialised in the order they are declared, so `header` and `buffer` have to
    // stand before `result`, whose call fills them.
    midipacketheader header = {};
    midipacketbuffer buffer = {};
    long result = sysmidi_rcvpacket(&header, &buffer);

    // `block` stays null for up to 16 bytes, which lie in `buffer.bytes`; a longer packet comes in
    // a block that the reader has to free.
    ~Packet() { sysmem_freeptr(buffer.block); }
    const uint8_t* bytes() const { return buffer.block ? buffer.block : buffer.bytes; }
};

TEST_F(MidiSystem, HandsPacketsOverInOrder) {
    start_midi({"Piano", "Off"});
    tell_midi("enable 1 0");
    uint8_t bytes[17];
    for (uint8_t i = 0; i < sizeof bytes; ++i)
        bytes[i] = i;
    // Of these five, the one for the disabled port and the one with length -1 are dropped. An
    // empty packet is kept, and 16 and 17 bytes lie on either side of what fits without a block.
    sysmidi_enqbigpacket(input("Piano"), bytes, 0, 0, 1);
    sysmidi_enqbigpacket(input("Off"), bytes, 3, 0, 2);
    sysmidi_enqbigpacket(input("Piano"), bytes, -1, 0, 3);
    sysmidi_enqbigpacket(input("Piano"), bytes, 16, 0, 4);
    sysmidi_enqbigpacket(input("Piano"), bytes, 17, 1, 5);
    for (const long length : {0L, 16L, 17L}) {
        const Packet packet;
        ASSERT_EQ(packet.result, 0);
        EXPECT_EQ(packet.header.port, input("Piano"));
        EXPECT_EQ(packet.header.length, length);
        EXPECT_EQ(packet.buffer.block != nullptr, length > 16);
        EXPECT_EQ(memcmp(packet.bytes(), bytes, length), 0);
        double scheduler;
        clock_getftime(&scheduler);
        // The packet of 17 bytes was sent with 1 as its fourth argument, so it bears the
        // scheduler's time instead of the 5. The others keep the time they were given.
        if (length == 17)
            EXPECT_NEAR(packet.header.time, scheduler, 1000);
        else
            EXPECT_EQ(packet.header.time, length ? 4 : 1);
    }
    EXPECT_FALSE(sysmidi_haspacket());
    EXPECT_EQ(Packet().result, -1);
}

TEST_F(MidiSystem, SkipsWhatAVanishedPortLeftInTheRing) {
    start_midi({"Piano", "Pads"});
    const uint8_t note[] = {0x90, 60, 100}, longer[40] = {0xf0};
    // Longer than the rest, so the reader has to step over the full length of a packet whose port
    // is gone to find the next one. The second packet of Piano is passed over too, which leaves
    // the ring empty.
    sysmidi_enqbigpacket(input("Piano"), longer, sizeof longer, 0, 0);
    sysmidi_enqbigpacket(input("Pads"), note, sizeof note, 0, 0);
    sysmidi_enqbigpacket(input("Piano"), note, sizeof note, 0, 0);
    midi->unplug("Piano");
    const Packet packet;
    EXPECT_EQ(packet.header.port, input("Pads"));
    EXPECT_EQ(packet.bytes()[1], 60);
    EXPECT_EQ(Packet().result, -1);
}

TEST_F(MidiSystem, LosesNothingWhileItsRingGrows) {
    constexpr int threads = 4;
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    constexpr long each = 25'000; // they take their time
#else
    // A million packets from the four threads together.
    constexpr long each = 250'000;
#endif
    start_midi({"0", "1", "2", "3"});
    std::array<_midiportinfo*, threads> ports;
    for (int i = 0; i < threads; ++i)
        ports[i] = input(std::to_string(i));
    std::array<long, threads> next = {};
    long wrong = 0;
    std::atomic<int> running{threads};
    // Gives 9 to 300 bytes, the size of the buffer below: 9 for n = 0, 44 for n = 5. Every fifth
    // packet uses it and the others have 1 to 8, so short and long ones mix: n = 6 has 7.
    const auto length_of = [](long n) { return 9 + n * 7 % 292; };
    std::vector<std::thread> drivers;
    for (int i = 0; i < threads; ++i)
        drivers.emplace_back([&, i] {
            uint8_t bytes[300];
            for (long n = 0; n < each; ++n) {
                const long length = n % 5 ? 1 + n % 8 : length_of(n);
                memset(bytes, (int)(n & 127), length);
                // A packet of more than 8 bytes begins with its own number. Its last byte lies
                // behind that number and keeps the fill value, which the reader checks.
                if (length > 8)
                    memcpy(bytes, &n, sizeof n);
                sysmidi_enqbigpacket(ports[i], bytes, length, 0, (double)n);
            }
            // Comes after the last packet, so once `running` is 0 there is nothing more to wait
            // for.
            --running;
        });
    // Takes one packet and compares it with what its thread must have sent next. Threads may mix
    // in the ring, but the packets of one port have to arrive in order, without gaps or repeats.
    const auto read = [&] {
        const Packet packet;
        if (packet.result)
            return false;
        // The ports are named "0" to "3", so the first character gives the index of the sender.
        const int from = packet.header.port->name->name[0] - '0';
        const long n = next[from]++;
        long number = n;
        if (packet.header.length > 8)
            memcpy(&number, packet.bytes(), sizeof number);
        // Adds at most 1 for each packet, however many of the comparisons fail.
        wrong += packet.header.time != (double)n || number != n ||
                 packet.header.length != (n % 5 ? 1 + n % 8 : length_of(n)) ||
                 packet.bytes()[packet.header.length - 1] != (n & 127);
        return true;
    };
    // Reads while the threads write, so that the ring is emptied and grows at the same time.
    while (running || sysmidi_haspacket())
        read();
    for (std::thread& driver : drivers)
        driver.join();
    // Takes out what may be left now that no thread can add more.
    while (read())
        ;
    EXPECT_EQ(wrong, 0);
    // A packet lost at the very end would leave `wrong` at 0, so the totals are checked as well.
    for (const long count : next)
        EXPECT_EQ(count, each);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
