// What the MIDI input objects take, by port and channel.
#include "kernel/object/owned.h"
#include "parameters/mapping.h"
#include "tests/objects/midi/support/virtualmidi.h"
#include "tests/objects/support/popups.h"
#include "tests/withoutwindows.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"

#include <cstring>
#include <iterator>
#include <utility>

extern "C" void midicommon_ui_initclasses();

using MidiInputs = MidiTest;

// "0: 60 1: 100" of one box, in the order of sending.
static std::string short_form(std::string text) {
    // The messages of a box named x lose their name and type, so "x 1: int 100" becomes "1: 100".
    // Boxes with other names keep theirs.
    for (const std::string word : {"x ", "int "})
        for (size_t at; (at = text.find(word)) != std::string::npos;)
            text.erase(at, word.size());
    std::replace(text.begin(), text.end(), '\n', ' ');
    return text;
}

// The bytes arrive at Piano. Outlets send from right to left, so the channel comes first, and it
// counts from 1: 0x91 is channel 2. What the text of a box fixes is not sent, so "notein 1" has
// just velocity and key. A release counts as velocity 0 whatever its own was, programs count from
// 1, and bendin gives the second data byte. For ctlin, 128 takes controller 0, while -1 leaves the
// controller open and sends its number.
TEST_F(MidiInputs, SendTheNumbersOfTheirMessages) {
    start_midi({"Piano", "Pads"});
    const struct {
        const char* box;
        std::vector<uint8_t> bytes;
        const char* heard;
    } cases[] = {
        {"notein", {0x91, 60, 100}, "2: 2 1: 100 0: 60"},
        {"notein", {0x80, 60, 64}, "2: 1 1: 0 0: 60"},
        {"notein 1", {0x90, 60, 100}, "1: 100 0: 60"},
        {"notein 1", {0x91, 60, 100}, ""},
        {"notein", {0x90, 60}, ""}, // cut short
        {"polyin", {0xa0, 60, 9}, "2: 1 1: 60 0: 9"},
        {"polyin 60", {0xa0, 60, 9}, "1: 1 0: 9"},
        {"polyin 61 1", {0xa0, 60, 9}, ""},
        {"polyin Piano 1", {0xa0, 60, 9}, "1: 60 0: 9"}, // a channel behind a port
        {"ctlin", {0xb2, 7, 99}, "2: 3 1: 7 0: 99"},
        {"ctlin 7 3", {0xb2, 7, 99}, "0: 99"},
        {"ctlin 7 2", {0xb2, 7, 99}, ""},
        {"ctlin 8", {0xb2, 7, 99}, ""},
        {"ctlin 128 1", {0xb0, 0, 5}, "0: 5"},
        {"ctlin -1 1", {0xb0, 0, 5}, "1: 0 0: 5"},
        {"pgmin", {0xc0, 0}, "1: 1 0: 1"},
        {"touchin 1", {0xd0, 33}, "0: 33"},
        {"bendin 1", {0xe0, 1, 64}, "0: 64"},
        {"midiin", {0x80, 60, 64}, "0: 128 0: 60 0: 64"},
        {"midiin", {0xf8}, ""},
        {"rtin", {0xf8}, "0: 248"},
        {"rtin", {0x90, 1, 2}, ""},
        {"sysexin", {0xf0, 1, 0xf7}, "0: 240 0: 1 0: 247"},
        {"sysexin", {0x90, 1, 2}, ""},
        {"notein @matchport 1", {0x90, 60, 100}, ""},
        {"notein none", {0x90, 60, 100}, ""},
        {"ctlin none 7 1", {0xb0, 7, 5}, ""},
        {"ctlin x 7 1 @matchport 1", {0xb0, 7, 5}, ""},
        {"ctlin ab 7 1 @matchport 1", {0xb0, 7, 5}, ""}, // no letter
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.box);
        Network net(std::string("x:") + c.box);
        net.listen("x");
        heard();
        play("Piano", c.bytes);
        EXPECT_EQ(short_form(heard()), c.heard);
    }
    // No row may complain, not even those that ask for a port that isn't there, such as "ctlin x 7
    // 1".
    EXPECT_EQ(posted(), "");
    // Here no box comes about: the result is null and the reason is posted.
    for (const char* box : {"notein 1.5", "midiin b x"})
        EXPECT_EQ(object_from_text(box), nullptr);
    EXPECT_EQ(posted(), "notein: bad argument\nmidiin: bad argument");
}

// A double-click asks, and the answer counts.
TEST_F(MidiInputs, OfferTheirPortsInAMenu) {
    start_midi({"Piano", "Two Pads"});
    midicommon_ui_initclasses();
    // Each item is its number and title, with a star behind the current one. Answer 0 chooses
    // nothing. midiin has no item 2, but the others keep their numbers, so 3 is still Piano.
    const struct {
        const char* box;
        int chosen;
        const char *offered, *then; // and what it offers afterwards
    } cases[] = {
        {"notein", 0, "1 None|2 All Devices by Channel*|3 Piano|4 Two Pads|", nullptr},
        {"notein", 4, "1 None|2 All Devices by Channel*|3 Piano|4 Two Pads|",
         "1 None|2 All Devices by Channel|3 Piano|4 Two Pads*|"},
        {"ctlin Piano", 1, "1 None|2 All Devices by Channel|3 Piano*|4 Two Pads|",
         "1 None*|2 All Devices by Channel|3 Piano|4 Two Pads|"},
        {"ctlin Piano", 2, "1 None|2 All Devices by Channel|3 Piano*|4 Two Pads|",
         "1 None|2 All Devices by Channel*|3 Piano|4 Two Pads|"},
        {"midiin b", 3, "1 None|3 Piano|4 Two Pads*|", "1 None|3 Piano*|4 Two Pads|"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.box << " " << c.chosen);
        Network net(std::string("x:") + c.box);
        // Opens the menu by a double-click, lets it give the answer and returns what it offered.
        // The answer goes back to 0 so that a later menu chooses nothing.
        const auto ask = [&](int answer) {
            g_popupmenus.clear();
            g_chosenitem = answer;
            object_method(net["x"], gensym("dblclick"));
            g_chosenitem = 0;
            return g_popupmenus;
        };
        EXPECT_EQ(ask(c.chosen), c.offered + std::string("\n"));
        EXPECT_EQ(ask(0), (c.then ? c.then : c.offered) + std::string("\n"));
    }
}

// Each port has 16 channels: channel 3 of the second is 16 + 3 = 19 over all ports, and that of
// the third 32 + 3 = 35. Behind the letter b, 3 and 19 mean the same channel.
TEST_F(MidiInputs, CountChannelsWithinTheirPortOrOverAllPorts) {
    start_midi({"Piano", "Pads", "Knobs"});
    const struct {
        const char* box;
        const char* heard; // from channel 3 of each port in turn
    } cases[] = {
        {"notein 3", "60"}, // the port at offset 0
        {"notein 19", "61"},      {"notein b 3", "61"},    {"notein b 19", "61"},
        {"notein Knobs 3", "62"}, {"notein all 35", "62"}, {"notein Knobs 4", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.box);
        Network net(std::string("x:") + c.box);
        net.listen("x");
        heard();
        play("Piano", {0x92, 60, 0});
        play("Pads", {0x92, 61, 0});
        play("Knobs", {0x92, 62, 0});
        // The notes have velocity 0, which the right outlet sends first. An empty field means that
        // nothing at all may be heard.
        const std::string pitch = *c.heard ? "1: 0 0: " + std::string(c.heard) : "";
        EXPECT_EQ(short_form(heard()), pitch);
    }
    // The number asks for a channel, too.
    Network net("x: ctlin b 7 3\ny: midiin 2\nz: sysexin c");
    net.listen("x");
    heard();
    play("Piano", {0xb2, 7, 1});
    play("Pads", {0xb2, 7, 2});
    EXPECT_EQ(short_form(heard()), "0: 2");
    net.listen("y");
    net.listen("z");
    // midiin counts ports from 0, so its 2 is Knobs, like the letter c. This note at Pads
    // therefore reaches neither box.
    play("Pads", {0x90, 1, 2});
    play("Knobs", {0xf0, 3});
    // The message comes in two pieces. This one has no status byte at its start and still has to
    // reach sysexin as a part of it.
    play("Knobs", {4, 0xf7});
    EXPECT_EQ(heard(), "y 0: int 240\ny 0: int 3\nz 0: int 240\nz 0: int 3\n"
                       "y 0: int 4\ny 0: int 247\nz 0: int 4\nz 0: int 247");
}

TEST_F(MidiInputs, KeepTheRunningStatusOfEachPort) {
    start_midi({"Piano", "Pads"});
    Network net("x: notein 1");
    net.listen("x");
    heard();
    play("Piano", {0x90, 60, 100});
    play("Piano", {0xf8});
    play("Pads", {0xb0, 1, 1});
    // There is no status byte here: Piano's 0x90 still holds, as neither the clock 0xf8 nor the
    // controller at Pads ends it. So this is key 62 with velocity 0.
    play("Piano", {62, 0});
    EXPECT_EQ(short_form(heard()), "1: 100 0: 60 1: 0 0: 62");
}

// In overdrive, the clocks' thread delivers.
TEST_F(MidiInputs, HearTheirPortsOnAnyThread) {
    start_midi({"Piano"});
    Network net("x: notein 1\ny: midiin");
    net.listen("x");
    net.listen("y");
    heard();
    const uint8_t note[] = {0x90, 60, 100};
    // Queued here, but taken from the queue by the poll on the other thread.
    sysmidi_enqbigpacket(input("Piano"), note, std::size(note), 1, 0);
    elsewhere([this] {
        double time = now();
        sched_takepoll(0, &time);
    });
    EXPECT_EQ(heard(), "y 0: int 144\ny 0: int 60\ny 0: int 100\nx 1: int 100\nx 0: int 60");
}

TEST_F(MidiInputs, FollowLettersAndNames) {
    start_midi({"Piano", "Pads"});
    Network net("x: notein b");
    const auto port = [&] {
        return std::string(object_attr_getsym(net["x"], gensym("name"))->name);
    };
    const auto tell = [&](const char* news, const char* name) {
        object_method(net["x"], gensym(news), input(name));
    };
    EXPECT_EQ(port(), "Pads");
    // Letters are numbers here, with 2 for b. The box hears of the change by the message that
    // follows.
    input("Pads")->abbrev = 3;
    tell("inportupdate", "Pads");
    EXPECT_EQ(port(), "Piano"); // until somebody takes the letter
    input("Pads")->abbrev = 2;
    tell("inportupdate", "Pads");
    EXPECT_EQ(port(), "Pads");

    // Each row goes on from the port that the last one left. A part of a name will do, as "ian"
    // finds Piano, and a name that fits nothing changes nothing: Pads stays after "port nobody",
    // and all after "name zzz".
    const struct {
        const char *message, *port;
    } cases[] = {
        {"port a", "Piano"}, {"Pads", "Pads"},      {"port nobody", "Pads"}, {"none", "none"},
        {"all", "all"},      {"name ian", "Piano"}, {"name all", "all"},     {"name zzz", "all"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.message);
        send_text(net["x"], 0, c.message);
        EXPECT_EQ(port(), c.port);
    }
    // Ports without a letter don't take objects from each other.
    input("Piano")->abbrev = input("Pads")->abbrev = 0;
    send_text(net["x"], 0, "port Pads");
    tell("inportupdate", "Pads");
    EXPECT_EQ(port(), "Pads");
}

TEST_F(MidiInputs, WaitForDevicesThatComeLater) {
    start_midi();
    // No port is there yet, so the boxes have to remember what they ask for: the first port, the
    // second by its number, the one with the letter b, and channel 1 over all ports.
    Network net("bytes: midiin\nsecond: midiin 1\nletter: notein b 1\nall: notein 1\nout: midiout");
    for (const char* name : {"bytes", "second", "letter", "all"})
        net.listen(name);
    midi->plug_in("Piano");
    midi->plug_in("Pads");
    midi->plug_in("Synth", VirtualMidi::OUTPUT);
    for (const char* name : {"bytes", "second", "letter", "all"}) // as in a patcher
        for (const char* port : {"Piano", "Pads"})
            object_method(net[name], gensym("inportupdate"), input(port));
    object_method(net["out"], gensym("outportupdate"), output("Synth"));
    heard();
    play("Piano", {0xd0, 1});
    EXPECT_EQ(heard(), "bytes 0: int 208\nbytes 0: int 1");
    play("Piano", {0x90, 60, 1});
    EXPECT_EQ(heard(), "bytes 0: int 144\nbytes 0: int 60\nbytes 0: int 1\n"
                       "all 1: int 1\nall 0: int 60");
    play("Pads", {0x90, 61, 1});
    // "all" stays silent, since channel 1 at Pads is channel 17 over all ports.
    EXPECT_EQ(heard(), "second 0: int 144\nsecond 0: int 61\nsecond 0: int 1\n"
                       "letter 1: int 1\nletter 0: int 61");
    net.send("out", "1");
    EXPECT_EQ(midi->sent(), "Synth: 1");
}

TEST_F(MidiInputs, TakeLettersOnlyForLetters) {
    start_midi();
    // A single letter means the port that has it, so a takes Piano. "ab" can just be a name, and
    // with matchport no other port takes its place.
    Network net("letter: notein a 1 @matchport 1\nname: notein ab 1 @matchport 1");
    const _midiportinfo* const piano = midi->plug_in("Piano");
    for (const char* const name : {"letter", "name"}) {
        net.listen(name);
        object_method(net[name], gensym("inportupdate"), piano);
    }
    heard();
    play("Piano", {0x90, 60, 1});
    EXPECT_EQ(heard(), "letter 1: int 1\nletter 0: int 60");
}

TEST_F(MidiInputs, TakeOneChannelOnceItsDeviceIsThere) {
    start_midi({"Piano"});
    // Channel 17 belongs to a second port. While there is none, the box still hears Piano, and a
    // third outlet tells the channel.
    Network net("x: notein 17");
    net.listen("x");
    heard();
    play("Piano", {0x90, 60, 1});
    EXPECT_EQ(short_form(heard()), "2: 1 1: 1 0: 60");
    // From here on 17 is channel 1 of Pads, so the key at Piano no longer counts. The third outlet
    // stays.
    object_method(net["x"], gensym("inportupdate"), midi->plug_in("Pads"));
    play("Piano", {0x90, 61, 1});
    play("Pads", {0x90, 62, 1});
    EXPECT_EQ(short_form(heard()), "2: 17 1: 1 0: 62");
}

// The port that a box has or waits for, while devices come ("+Piano") and go ("-Piano").
TEST_F(MidiInputs, ComeBackToTheirPort) {
    const struct {
        const char *box, *ports;
    } cases[] = {
        {"midiin", "Piano; Pads; Piano"},
        {"midiin b", "Piano; Pads; Pads"},
        {"midiin Pads", "Piano; Pads; Pads"},
        {"notein", "all; all; all"},
        {"notein b", "all; Pads; Pads"},
        {"notein Pads", "all; Pads; Pads"},
        {"notein Pads @matchport 1", "none; Pads; Pads"},
        {"notein Piano @matchport 1", "Piano; none; Piano"},
        {"notein a @matchport 1", "Piano; none; Piano"},
    };
    // The name is read three times: at first, with Pads there and Piano gone, and with Piano back.
    // A midiin without an argument then returns to Piano, while "midiin b" stays with Pads.
    for (const auto& c : cases) {
        start_midi({"Piano"}, {}, "comeback");
        void* const x = object_from_text(c.box);
        const auto tell = [&](const char* news, _midiportinfo* port) {
            object_method(x, gensym(news), port);
        };
        const auto port = [&] { return std::string(object_attr_getsym(x, gensym("name"))->name); };
        std::string ports = port();
        tell("inportupdate", midi->plug_in("Pads"));
        // Looked up before it goes, since the message afterwards needs it and the name no longer
        // leads to it.
        _midiportinfo* const piano = input("Piano");
        midi->unplug("Piano");
        tell("inportdeleted", piano);
        ports += "; " + port();
        tell("inportupdate", midi->plug_in("Piano"));
        EXPECT_EQ(ports + "; " + port(), c.ports) << c.box;
        freeobject(x);
        end_midi();
    }
}

// An edit makes the box anew while its device is missing, or the device comes or goes in between.
TEST_F(MidiInputs, WaitForTheirPortInAnotherBox) {
    const struct {
        const char *box, *message, *port;
        bool alone = false; // no other port is there
    } cases[] = {
        {"notein Piano", nullptr, "Piano"}, {"notein a", nullptr, "Piano"},
        {"notein", "port Piano", "Piano"},  {"notein b", "port Piano", "Piano"},
        {"midiin Piano", nullptr, "Piano"}, {"midiin b", "port Piano", "Piano"},
        {"notein", "none", "none"},         {"notein Piano @matchport 1", nullptr, "Piano"},
        {"notein", nullptr, "all"},         {"notein Piano", "port Pads", "Pads"},
        {"midiin", nullptr, "Piano"},       {"midiin", nullptr, "Piano", true},
        {"sysexin", nullptr, "Piano"},      {"rtin", nullptr, "Piano", true},
        {"midiin", "none", "none"},
    };
    for (const auto& c : cases)
        for (const char* const there : {"ynny", "ynyy", "yyny", "nnyy"}) {
            // Piano: at first, when the old box goes, when the next one comes, and then.
            SCOPED_TRACE(std::string(c.box) + " " + (c.message ? c.message : "") + " " + there);
            if (*there == 'n' && c.message && strstr(c.message, "Piano"))
                continue; // no message chooses what is missing
            start_midi({"Piano", "Pads"}, {}, "waits");
            if (c.alone)
                midi->unplug("Pads");
            void* x = nullptr;
            // Brings Piano to the wanted state, y for there and n for missing, and does nothing if
            // it is so already. Otherwise the box, if there is one, hears of the change; for a
            // port that goes, it gets the one looked up before.
            const auto set = [&](char on) {
                _midiportinfo* const piano = input("Piano");
                if (!piano == (on == 'n'))
                    return;
                if (piano)
                    midi->unplug("Piano");
                _midiportinfo* const changed = piano ? piano : midi->plug_in("Piano");
                if (x)
                    object_method(x, gensym(piano ? "inportdeleted" : "inportupdate"), changed);
            };
            set(there[0]);
            x = object_from_text(c.box);
            if (c.message)
                send_text(x, 0, c.message);
            set(there[1]);
            // Carries the choice from the old box to the next, which is made from the same text
            // and never gets the message that the old one got.
            const Owned<_dictionary> d(dictionary_new());
            object_method(x, gensym("appendprogress"), d.get());
            // With x null, a change between the two boxes is told to nobody, so the next box has
            // to cope with it when it takes the state.
            freeobject(std::exchange(x, nullptr));
            set(there[2]);
            x = object_from_text(c.box);
            object_method(x, gensym("takeprogress"), d.get());
            set(there[3]);
            // Piano is there at the end of all four courses, so the result must not depend on when
            // it was missing.
            EXPECT_STREQ(object_attr_getsym(x, gensym("name"))->name, c.port);
            freeobject(x);
            end_midi();
        }
}

// The port that somebody has chosen, and that files hold: on the next evening its device may come
// later, or not at all.
TEST_F(MidiInputs, KeepAChosenPortWhileItIsAbsent) {
    const struct {
        const char *box, *ports; // without it, and with it
    } cases[] = {
        {"notein a", "all; Pads"},
        {"notein a @matchport 1", "none; Pads"},
        {"midiin", "Piano; Pads"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.box);
        start_midi({"Piano"}, {}, "absent");
        void* const x = object_from_text(c.box);
        const auto text = [&](const char* name) {
            return std::string(object_attr_getsym(x, gensym(name))->name);
        };
        const std::string typed = text("name");
        // Pads is not there yet. The box keeps the choice and meanwhile shows what it makes do
        // with: all, none with matchport, or Piano for midiin.
        object_attr_setsym(x, gensym("chosenport"), gensym("Pads"));
        std::string ports = text("name");
        _midiportinfo* const piano = input("Piano");
        object_method(x, gensym("inportupdate"), piano); // whose letter is in the text
        EXPECT_EQ(text("chosenport"), "Pads");
        object_method(x, gensym("inportupdate"), midi->plug_in("Pads"));
        EXPECT_EQ(ports + "; " + text("name"), c.ports);
        object_attr_setsym(x, gensym("name"), gensym(typed.c_str())); // undone
        EXPECT_EQ(text("chosenport"), "");
        freeobject(x);
        end_midi();
    }
}

// The first one was plugged in again, so that it comes behind the other.
TEST_F(MidiInputs, TellDevicesOfOneKindApart) {
    // "Keys 2" comes first and has "Keys" in it, so a search for parts of names alone would stop
    // at the wrong one. A whole name has to win.
    start_midi({"Keys 2", "Keys", "Pads"});
    void* const x = object_from_text("notein");
    const auto name = [&](const char* set) {
        object_attr_setsym(x, gensym("name"), gensym(set));
        return std::string(object_attr_getsym(x, gensym("name"))->name);
    };
    EXPECT_EQ(name("Keys"), "Keys");
    EXPECT_EQ(name("Pads"), "Pads");
    EXPECT_EQ(name("Keys"), "Keys"); // undone
    // No port is called so, but a part of its name is enough. An empty name, below, is a part of
    // any name and must leave the port alone.
    EXPECT_EQ(name("ads"), "Pads");
    EXPECT_EQ(name(""), "Pads");
    freeobject(x);
}

// Undo sets the name that a box showed: it finds its port as before, also one that comes later. A
// clock may set it, too.
TEST_F(MidiInputs, FindTheirPortAsBeforeAfterUndo) {
    const struct {
        const char *box, *ports; // after undo, and with Piano and Knobs there
    } cases[] = {
        {"midiin", "none; Piano"},      {"notein a", "all; Piano"},
        {"notein Knobs", "all; Knobs"}, {"notein Knobs @matchport 1", "none; Knobs"},
        {"notein", "all; all"},
    };
    for (const bool early : {false, true}) // they come before undo
        for (const auto& c : cases) {
            SCOPED_TRACE(c.box);
            start_midi({"Piano"}, {}, "undone");
            void* const x = object_from_text(c.box);
            const auto text = [&](const char* name) {
                return std::string(object_attr_getsym(x, gensym(name))->name);
            };
            const auto plug_in = [&](const char* name) {
                object_method(x, gensym("inportupdate"), midi->plug_in(name));
            };
            _midiportinfo* const piano = input("Piano");
            midi->unplug("Piano");
            object_method(x, gensym("inportdeleted"), piano);
            // What the box shows without Piano, "none" or "all", is set again later, as undo would
            // do.
            const std::string shown = text("name");
            plug_in("Pads");
            object_attr_setsym(x, gensym("name"), gensym("Pads"));
            EXPECT_EQ(text("chosenport"), "Pads");
            if (early) {
                plug_in("Piano");
                plug_in("Knobs");
            }
            // Here "none" and "all" are not choices of their own: they take back the choice of
            // Pads, and the box returns to what its text asks for.
            elsewhere([&] { object_attr_setsym(x, gensym("name"), gensym(shown.c_str())); });
            EXPECT_EQ(text("chosenport"), "");
            // With early, the name is already final after undo, so the first half is filled in to
            // fit the same row.
            std::string ports = early ? shown : text("name");
            if (!early) {
                plug_in("Piano");
                plug_in("Knobs");
            }
            EXPECT_EQ(ports + "; " + text("name"), c.ports);
            freeobject(x);
            end_midi();
        }
    // Outputs follow their channel again.
    start_midi({}, {"Synth", "Drums"}, "channel");
    Network net("x: noteout 1");
    net.send("x", "60");
    for (const char* name : {"Drums", "Synth"})
        object_attr_setsym(net["x"], gensym("name"), gensym(name));
    // Drums now has the channels from 17 on. Going back to Synth has undone the choice of Drums,
    // so the channel decides again: 17 leads to Drums, where it is channel 1, hence 144.
    output("Drums")->offset = 16;
    send_text(net["x"], 2, "17");
    net.send("x", "61");
    EXPECT_EQ(midi->sent(), "Synth: 144 60 0\nDrums: 144 61 0");
}

TEST_F(MidiInputs, OfferPortsInTheMenuOfTheirBox) {
    start_midi({"Piano", "Pads"}, {"Synth"});
    tell_midi("portenable Pads 0");
    const struct {
        const char* box;
        const char* items;
    } cases[] = {
        {"notein", "- !All Devices by Channel - Piano Pads (disabled) "},
        {"notein b", "- All Devices by Channel - Piano !Pads (disabled) "},
        {"midiin", "- !Piano Pads (disabled) "},
        {"noteout", "- All Devices by Channel - !Synth "},
    };
    for (const auto& c : cases) {
        void* const x = object_from_text(c.box);
        long count = 0;
        symbol** items = nullptr;
        // The box makes the array and the caller frees it. An exclamation mark stands before the
        // current item.
        object_method(x, gensym("objectspecific_enumerate"), &count, &items);
        std::string all;
        for (long i = 0; i < count; ++i)
            all += std::string(items[i]->name) + " ";
        EXPECT_EQ(all, c.items) << c.box;
        sysmem_freeptr(items);
        object_method(x, gensym("objectspecific_itemchosen"), 1L);
        EXPECT_NE(object_attr_getsym(x, gensym("name")), gensym("all")) << c.box;
        object_method(x, gensym("objectspecific_itemchosen"), 0L);
        EXPECT_EQ(object_attr_getlong(x, gensym("matchport")), 0);
        freeobject(x);
    }
}

TEST_F(MidiInputs, LetGoOfTheKeysOfAVanishedKeyboard) {
    start_midi({"Piano"}, {"Synth"});
    Network net("in: notein\nout: noteout\npedal: ctlin\npedalout: ctlout\n"
                "in 2 -> out 2\nin 1 -> out 1\nin 0 -> out 0\n"
                "pedal 2 -> pedalout 2\npedal 1 -> pedalout 1\npedal 0 -> pedalout 0");
    play("Piano", {0x90, 60, 100});
    play("Piano", {61, 100});
    play("Piano", {0x92, 62, 100});
    play("Piano", {0x90, 61, 0});
    // Controller 64 is the sustain pedal, which would hold notes in the synth if it stayed down.
    play("Piano", {0xb0, 64, 127});
    midi->sent();
    midi->unplug("Piano");
    // Nothing for 61, whose release came. The channels are done one by one: key 60 and the pedal
    // on the first, with 176 for a controller, then key 62 on the third, with 146.
    EXPECT_EQ(midi->sent(), "Synth: 144 60 0\nSynth: 176 64 0\nSynth: 146 62 0");
    midi->plug_in("Piano"); // and is heard again
    play("Piano", {0x90, 60, 100});
    EXPECT_EQ(midi->sent(), "Synth: 144 60 100");
}

// Else all that its port sends next would pass for the rest of it.
TEST_F(MidiInputs, ForgetALongMessageWhosePortIsSwitchedOff) {
    start_midi({"Piano"});
    Network net("x:sysexin");
    net.listen("x");
    play("Piano", {0x90, 60, 100}); // a key that is let go then
    heard();
    // There is no 247 at its end, so the message is still open when the port is switched off.
    play("Piano", {0xf0, 1});
    EXPECT_EQ(short_form(heard()), "0: 240 0: 1");
    sysmidi_doportenable(input("Piano"), 0);
    sysmidi_doportenable(input("Piano"), 1);
    // If the old message were still open, sysexin would pass these bytes on.
    play("Piano", {0x90, 62, 100});
    EXPECT_EQ(heard(), "");
}

// A host that brings a port of its own.
static _midiportinfo s_hostport;
static std::string s_announced;

TEST_F(MidiInputs, TakeThePortOfTheHostThatRunsTheirPatcher) {
    // Made once, at the first call. The eight bytes behind the object header hold plugcontext,
    // which is why its offset is sizeof(object).
    static zubclass* const c = [] {
        zubclass* made = class_new("testhost", nullptr, nullptr, sizeof(object) + 8, nullptr, 0);
        class_addattr(made, attr_offset_new("plugcontext", gensym("long"), 0, nullptr, nullptr,
                                            sizeof(object)));
        class_addmethod(
            made, (method) + [](void*) { s_announced += "in "; }, "announcemidiin", ATYPE_CANT, 0);
        class_addmethod(
            made, (method) + [](void*) { s_announced += "out "; }, "announcemidiout", ATYPE_CANT,
            0);
        for (const char* name : {"midiinport", "midioutport"})
            class_addmethod(
                made, (method) + [](void*) { return &s_hostport; }, name, ATYPE_CANT, 0);
        return made;
    }();
    start_midi({"Piano"});
    void* const host = object_alloc(c);
    object_attr_setlong(host, gensym("plugcontext"), 1);
    void* const patcher = new_receiver();
    // The boxes get to the host through their patcher, under this key. It is stored as a
    // reference, and the test frees the host itself.
    object_obex_storeflags(patcher, gensym("##pluginterface##"), host, KFLAG_REF);
    // Bound while the boxes are made, which is when they look for their patcher.
    gensym("#P")->thing = patcher;
    void* const x = object_from_text("notein 1");
    void* const y = object_from_text("noteout");
    gensym("#P")->thing = nullptr;
    EXPECT_EQ(s_announced, "in out ");
    EXPECT_EQ(midi->told(), ""); // the program's own ports stay closed
    // Named after the boxes were made: they read the name from the host's port when they are
    // asked.
    s_hostport.name = gensym("Host");
    EXPECT_EQ(object_attr_getsym(x, gensym("name")), gensym("Host"));
    send_text(x, 0, "port Piano");
    EXPECT_EQ(object_attr_getsym(x, gensym("name")), gensym("Host"));
    object_method(y, gensym("outportdeleted"), &s_hostport);
    EXPECT_EQ(object_attr_getsym(y, gensym("name")), gensym("all"));
    elsewhere([=] { send_text(y, 0, "60"); }); // a clock's note asks the host again
    EXPECT_EQ(object_attr_getsym(y, gensym("name")), gensym("Host"));
    // The boxes go first, then the patcher that refers to the host, and the host last.
    for (void* each : {x, y, patcher, host})
        freeobject(each);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
