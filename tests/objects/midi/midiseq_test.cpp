// The sequencer and the score follower.
#include "files/types/filetype.h"
#include "kernel/object/owned.h"
#include "platform/desktop.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/goingon.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/objects.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <regex>
#include <sstream>

// Feeds seq and follow boxes with messages, text files and MIDI files, and compares what they
// send, print and write. A test sets the default path to its folder while names are looked up and
// restores it afterwards. Then it either steps the scheduler with pass_time and takes what a
// listener heard, or lets played() hook receivers to both outlets and write the bytes and gaps
// into one string. Reading heard() or posted() also empties it, so calls whose result is dropped
// mark where the next check begins.
class Sequences : public ObjectTest, public TestFolder {
protected:
    // " 144 60 100, +100: 144 60 0 bang": what the box sends, with the scheduler's time between the
    // events. `first` is that from the start to the first one, or more.
    std::string played(Network& net, const std::string& start, double length) {
        // The reaction runs once for each message. Bytes of one event come within half a
        // millisecond and are joined by spaces; a longer pause is written as a gap before the next
        // byte. The text after the last space is the value itself, or the word bang.
        std::string all;
        double last = 0, begin;
        const auto note = [&] {
            double time;
            clock_getftime(&time);
            if (all.empty())
                first = time - begin;
            else if (time - last > 0.5)
                all += ", +" + std::to_string(std::lround(time - last)) + ":";
            last = time;
            const std::string what = heard();
            all += " " + what.substr(what.rfind(' ') + 1);
        };
        receiver* listeners[2];
        for (long i = 0; i < 2; ++i) {
            listeners[i] = receiver_new("x");
            receiver_react(listeners[i], note);
            outlet_add(outlet_nth(net["x"], i), listeners[i]);
        }
        heard();
        // The start is taken right before the message, after the receivers are in place, so that
        // `first` has none of the time of hooking them up.
        clock_getftime(&begin);
        net.send("x", start);
        for (const double end = now() + length; now() < end;)
            pass_time(1);
        // The receivers leave their outlets before they are freed, as the box lives on and may be
        // played again.
        for (long i = 0; i < 2; ++i) {
            outlet_rm(outlet_nth(net["x"], i), listeners[i]);
            freeobject(listeners[i]);
        }
        return all;
    }
    double first = 0;

    // The machine may rest between two polls, and the next event comes late: it is played again.
    void expect_played(Network& net, const std::string& start, const std::string& expected) {
        // It stops at the first run that matches. After twenty that don't, the check shows the
        // last one, so a real fault still fails, only later.
        std::string all;
        for (int i = 0; i < 20 && all != expected; ++i)
            all = played(net, start, 500);
        EXPECT_EQ(all, expected) << start;
    }

    // Each time is the wait since the entry before, not since the start: {100, ...}, {100, ...}
    // gives events at about 100 and 200. The bytes go in one by one, as a MIDI input would send
    // them.
    void record(Network& net, const std::string& box,
                const std::vector<std::pair<double, std::string>>& notes) {
        net.send(box, "record");
        for (const auto& [time, bytes] : notes) {
            pass_time(time);
            std::istringstream each(bytes);
            for (std::string byte; each >> byte;)
                net.send(box, byte);
        }
        net.send(box, "stop");
    }
};

// What was recorded may be nowhere else.
TEST_F(Sequences, GoOnInAnotherBox) {
    path_setdefault(id(), 0);
    write("two.txt", "100 144 60 100; 200 144 60 0;");
    Network net("x: seq");
    net.send("x", "read two.txt");
    path_restoredefault(0);
    posted();
    net.send("x", "start");
    // After 150 steps the event at 100 has been played and the one at 200 has not, so the first
    // box hands over a sequence that is half done.
    for (int i = 0; i < 150; ++i)
        pass_time(1);
    Network other("x: seq");
    go_on(net["x"], other["x"]);
    // A factor of 1 changes no times; the message is just something to send that doesn't start the
    // sequence again. The note's end is due about 50 ms later, so a wait of 100 or more would mean
    // that the other box had begun its gap anew.
    EXPECT_EQ(played(other, "hook 1.", 500), " 144 60 0 bang");
    EXPECT_LT(first, 100);
    expect_played(other, "bang", " 144 60 100, +100: 144 60 0 bang");
}

// A file that was read keeps its tracks and its tempos there: it is written as it was.
TEST_F(Sequences, KeepTheTracksOfAFileInAnotherBox) {
    path_setdefault(id(), 0);
    // The lengths are spelled out because the strings hold zero bytes, at which a plain literal
    // would end. The last byte of a track's head is the size of its events, here 12, and has to
    // change with them.
    const std::string events("\0\x90\x3c\x40\x60\x80\x3c\0\0\xff\x2f\0", 12);
    const std::string track = std::string("MTrk\0\0\0\x0c", 8) + events;
    const std::string tempo("MTrk\0\0\0\x0b\0\xff\x51\3\x0f\x42\x40\0\xff\x2f\0", 19);
    write("three.mid", std::string("MThd\0\0\0\6\0\1\0\3\0\x60", 14) + tempo + track + track);
    for (const char* const name : {"seq", "follow"}) {
        SCOPED_TRACE(name);
        Network net(std::string("x: ") + name), other(std::string("x: ") + name);
        net.send("x", "read three.mid");
        net.send("x", "write before.mid 1");
        go_on(net["x"], other["x"]);
        other.send("x", "write after.mid 1");
        // Bytes 10 and 11 of a MIDI file hold its number of tracks. Without this check two files
        // that were both merged into one track would compare as equal.
        EXPECT_EQ(read("before.mid").substr(10, 2), std::string("\0\3", 2));
        EXPECT_EQ(read("after.mid"), read("before.mid"));
    }
    path_restoredefault(0);
}

// A message goes on in the middle, and so do those that leave out their first byte.
TEST_F(Sequences, RecordOnInAnotherBox) {
    // The move comes after 62, when that note still lacks its velocity. The other box needs the
    // half message to make 144 62 90 of it, and the 144 as well to complete 64 80.
    Network net("x: seq"), other("x: seq");
    net.send("x", "record");
    for (const char* const byte : {"144", "60", "100", "62"})
        net.send("x", byte);
    go_on(net["x"], other["x"]);
    for (const char* const byte : {"90", "64", "80"})
        other.send("x", byte);
    posted();
    other.send("x", "print");
    // The times depend on how fast the machine ran, so they are cut out before the comparison.
    const std::regex time(R"(\(\d+\) )");
    EXPECT_EQ(std::regex_replace(posted(), time, ""), "midiseq:\n144 60 100\n144 62 90\n144 64 80");
}

// Neither message in the file has its closing 247, yet both are printed with one. The note lies 96
// ticks after the start; with 96 ticks to a quarter note and no tempo in the file, a quarter lasts
// 500 ms, hence (500).
TEST_F(Sequences, EndExclusiveMessagesThatTheirFileLeavesOpen) {
    path_setdefault(id(), 0);
    const std::string events("\0\xf0\2\x43\x10\x60\x90\x3c\x40\0\xf0\1\x44\0\xff\x2f\0", 17);
    const std::string track = std::string("MTrk\0\0\0\x11", 8) + events;
    write("open.mid", std::string("MThd\0\0\0\6\0\0\0\1\0\x60", 14) + track);
    Network net("x: seq");
    net.send("x", "read open.mid");
    path_restoredefault(0);
    posted();
    net.send("x", "print");
    EXPECT_EQ(posted(), "midiseq:\n(0) -> sysex start\n -> 240 67 16 247 \n(500) 144 60 64\n"
                        "(500) -> sysex start\n -> 240 68 247 ");
}

// After 50 steps note 60 on the first channel, note 62 on the second and the pedal are still down,
// while 64 has been released. So three ends are expected, channel by channel, and none for 64.
TEST_F(Sequences, EndTheNotesThatTheyLeave) {
    path_setdefault(id(), 0);
    write("held.txt", "0 144 60 100; 0 145 62 100; 0 144 64 100; 10 144 64 0; 10 176 64 127;"
                      "1000 144 60 0;");
    Network net("x: seq held.txt");
    path_restoredefault(0);
    posted();
    net.listen("x");
    // The default path has been restored by now, so the file is named in full.
    const std::string again = "read " + (folder / "held.txt").string();
    for (const std::string& message :
         {std::string("stop"), std::string("start"), std::string("record"), std::string("append"),
          again, std::string("clear")}) {
        SCOPED_TRACE(message);
        net.send("x", "start");
        for (int i = 0; i < 50; ++i)
            pass_time(1);
        heard();
        net.send("x", message);
        std::string bytes = heard();
        // Takes the nine characters of "x 0: int " off each line, and then turns line ends into
        // spaces, so that the bytes can be read as one row.
        for (size_t at = 0; (at = bytes.find("x 0: int ")) != std::string::npos;)
            bytes.erase(at, 9);
        std::replace(bytes.begin(), bytes.end(), '\n', ' ');
        EXPECT_EQ(bytes, "128 60 64 176 64 0 129 62 64");
        net.send("x", "stop");
        EXPECT_EQ(heard(), "");  // once
        if (message == "record") // which has cleared it
            net.send("x", again);
    }
}

// Another thread may do so, too.
TEST_F(Sequences, EndANoteThatIsStoppedWhileItIsSent) {
    path_setdefault(id(), 0);
    write("held.txt", "0 144 60 100; 1000 144 60 0;");
    Network net("x: seq held.txt");
    path_restoredefault(0);
    posted();
    // The listener sits on the first outlet alone, which sends bytes; the bang comes from the
    // second, and stol couldn't read it.
    std::vector<long> bytes;
    receiver* const listener = receiver_new("x");
    receiver_react(listener, [&] {
        const std::string what = heard();
        bytes.push_back(std::stol(what.substr(what.rfind(' ') + 1)));
        // The stop arrives from inside the sending, after 144 60 and before the velocity. An end
        // sent at that moment would be followed by the rest of the note, which would then sound
        // on.
        if (bytes.size() == 2)
            net.send("x", "stop");
    });
    outlet_add(outlet_nth(net["x"], 0), listener);
    net.send("x", "start");
    for (int i = 0; i < 50; ++i)
        pass_time(1);
    outlet_rm(outlet_nth(net["x"], 0), listener);
    freeobject(listener);
    // The min keeps the range inside the vector if fewer than three bytes came.
    const std::vector<long> last(bytes.end() - std::min<size_t>(bytes.size(), 3), bytes.end());
    EXPECT_EQ(last, (std::vector<long>{128, 60, 64}));
    // The note and a single end would be six bytes. More are expected, and what counts is that an
    // end comes last.
    EXPECT_GT(bytes.size(), 6u);
}

// A start of 1024 would be the speed of the file: 512 stretches the gap of 100 to 200, and 2048
// shrinks it to 50. With 0 it plays as it was recorded.
TEST_F(Sequences, PlayWhatWasRecordedAtAnySpeed) {
    path_setdefault(id(), 0);
    write("two.txt", "100 144 60 100; 200 144 60 0;");
    Network net("x: seq two.txt");
    path_restoredefault(0);
    posted();
    const struct {
        const char* start;
        int gap;
    } cases[] = {
        {"bang", 100}, {"start", 100}, {"start 512", 200}, {"start 2048", 50}, {"start 0", 100}};
    for (const auto& c : cases) {
        expect_played(net, c.start, " 144 60 100, +" + std::to_string(c.gap) + ": 144 60 0 bang");
        // The first event is at 100 in the file, just as long as the gap, so it is scaled to the
        // same number. The 1 allows for rounding to the scheduler's steps.
        EXPECT_GE(first, c.gap - 1) << c.start;
    }
    // 100 and 200 are doubled to 200 and 400 and then moved back by 100, which gives the 100 and
    // 300 printed below. The NaNs that follow must leave both as they are.
    net.send("x", "hook 2.");
    net.send("x", "addeventdelay -100.");
    for (const char* const change : {"hook", "addeventdelay"}) { // nothing would lead back
        atom none = float_atom(NAN);
        typedmess(net["x"], gensym(change), 1, &none);
    }
    posted();
    net.send("x", "print");
    EXPECT_EQ(posted(), "midiseq:\n(100) 144 60 100\n(300) 144 60 0");
    net.send("x", "addeventdelay -500.");
    net.send("x", "clear");
    net.send("x", "delay 5");
    net.send("x", "print");
    EXPECT_EQ(posted(), "first event delayed before time 0\nempty\nno sequence");
}

// Each change is made between the two events. The first must not be played again and the second
// must come once, wherever it has moved: to 10 with a factor of 0.1, to 110 with 1.1, to 130 with
// the delay. All of these lie within the 200 steps.
TEST_F(Sequences, PlayOnWhenTheirTimesChange) {
    path_setdefault(id(), 0);
    write("two.txt", "0 192 1; 100 192 2;");
    for (const char* change : {"hook 0.1", "hook 0.3", "hook 0.4", "hook 0.9", // most aren't exact
                               "hook 1.1", "addeventdelay 30."}) {
        Network net("x: seq two.txt");
        net.listen("x");
        net.send("x", "start");
        pass_time(1);
        net.send("x", change);
        heard();
        for (int i = 0; i < 200; ++i)
            pass_time(1);
        EXPECT_EQ(heard(), "x 0: int 192\nx 0: int 2\nx 1: bang") << change;
    }
    path_restoredefault(0);
}

TEST_F(Sequences, RecordBytesAndAppendOthers) {
    Network net("x: seq");
    // The 254 may come at any moment and is not kept. It must not disturb the 144 either, which
    // still holds for the 60 0 that follows without a first byte.
    record(net, "x", {{100, "144 60 100 254"}, {100, "60 0"}});
    net.send("x", "append");
    pass_time(50);
    for (const char* byte : {"144", "61", "1", "stop"})
        net.send("x", byte);
    net.send("x", "62"); // no more
    std::string all = played(net, "start", 1000);
    // Each gap is erased from its comma up to and including its colon, so " 100, +52: 144" becomes
    // " 100 144".
    for (size_t at; (at = all.find(", +")) != std::string::npos;) // as long as the machine took
        all.erase(at, all.find(':', at) + 1 - at);
    EXPECT_EQ(all, " 144 60 100 144 60 0 144 61 1 128 61 64 bang"); // it was still down
}

TEST_F(Sequences, GoOnByTicks) {
    path_setdefault(id(), 0);
    write("three.txt", "0 192 1; 10 192 2; 40 192 3;");
    Network net("x: seq three.txt");
    path_restoredefault(0);
    net.listen("x");
    const auto tick = [&] { // how many bytes come before the next one
        net.send("x", "tick");
        std::string all;
        for (int i = 0; i < 100; ++i) {
            pass_time(1);
            all += heard();
        }
        // Each message heard has one colon, after the outlet's number, so counting colons counts
        // messages. The bang is among them.
        return std::count(all.begin(), all.end(), ':');
    };
    net.send("x", "start"); // nothing of it is left to play
    net.send("x", "start -1");
    for (int i = 0; i < 5; ++i)
        pass_time(1);
    EXPECT_EQ(heard(), "");
    EXPECT_EQ(tick(), 0); // the first one only counts
    // A tick is a 24th of a quarter note, and 500 / 24 gives the 20.8. The events at 0 and 10 lie
    // before that, with two bytes each. The next tick reaches 41.7 and so takes in the one at 40.
    EXPECT_EQ(tick(), 4); // 20.8 ms of the sequence
    EXPECT_EQ(tick(), 3); // the last event, and its bang
}

// Receivers may do anything with the sequence that sends to them.
TEST_F(Sequences, BearReceiversThatInterfere) {
    for (const char* message : {"stop", "clear", "start", "record", "bang"}) {
        Network net("x: seq");
        // Program changes leave nothing sounding, so a stop adds no bytes of its own and the turns
        // can be counted exactly.
        record(net, "x", {{0, "192 1"}, {10, "192 2"}, {10, "192 3"}});
        receiver* const meddler = receiver_new("meddler");
        int turns = 0;
        receiver_react(meddler, [&] {
            // The message is sent once, from within the last byte of the first event. Turns go on
            // counting after it, so a sequence that starts again doesn't do so forever.
            if (++turns == 2)
                net.send("x", message);
        });
        outlet_add(outlet_nth(net["x"], 0), meddler);
        heard();
        net.send("x", "start");
        for (int i = 0; i < 100; ++i)
            pass_time(1);
        const bool restarts = !strcmp(message, "start") || !strcmp(message, "bang");
        // A restart plays three events of two bytes after the two that were heard: 2 + 6 = 8. The
        // other messages end it there.
        EXPECT_EQ(turns, restarts ? 8 : 2) << message;
        outlet_rm(outlet_nth(net["x"], 0), meddler);
        freeobject(meddler);
    }
}

// A recording that stops inside such a message is closed with 247, and says so. One of 5000 bytes
// must come through both kinds of file; print shortens it, and the 247 after the dots shows that
// its end was kept.
TEST_F(Sequences, KeepSystemExclusiveMessagesWhole) {
    Network net("x: seq");
    record(net, "x", {{0, "240 1 2"}});
    net.send("x", "print");
    EXPECT_EQ(posted(), "incomplete sysex\nmidiseq:\n(0) -> sysex start\n -> 240 1 2 247 ");
    std::string many = "240";
    for (int i = 0; i < 5000; ++i)
        many += " 5";
    record(net, "x", {{0, many + " 247"}});
    path_setdefault(id(), 0);
    net.send("x", "write long.txt");
    net.send("x", "write long");
    // Cleared first, so that what is printed can't be left over from the recording.
    net.send("x", "clear");
    for (const char* name : {"long.txt", "long.mid"}) {
        posted();
        net.send("x", std::string("read ") + name);
        net.send("x", "print");
        const std::string lines = posted();
        EXPECT_NE(lines.find("5 5 ... 247"), std::string::npos) << lines;
    }
    path_restoredefault(0);
}

TEST_F(Sequences, ReadAndWriteFiles) {
    path_setdefault(id(), 0);
    Network net("x: seq");
    // The last event has no semicolon. That is reported as truncated, but the event is kept, as
    // the file written next shows.
    write("list.txt", "100 144 60 90; 200 192 5;\n250 128 60 0");
    net.send("x", "read list.txt");
    EXPECT_EQ(posted(), "reading list.txt\nbad MIDI file (truncated)");
    net.send("x", "write out.TXT");
    EXPECT_EQ(read("out.TXT"), "100 144 60 90;\n200 192 5;\n250 128 60 0;\n");
    net.send("x", "write song.MID");
    net.send("x", "write song 1");
    // A text ending counts in capitals too, but .MID doesn't count as an ending and gets .mid
    // after it.
    EXPECT_EQ(listing(), "list.txt out.TXT song.MID.mid song.mid");
    posted();
    net.send("x", "read nothing");
    EXPECT_EQ(posted(), "could not locate nothing");
    write("damaged.mid", "MThd");
    net.send("x", "read damaged.mid");
    EXPECT_EQ(posted(), "damaged.mid: can't open");
    Network other("y: seq song.mid");
    other.send("y", "print");
    EXPECT_EQ(posted(), "midiseq:\n(100) 144 60 90\n(200) 192 5\n(250) 128 60 0");

    // Messages of one byte and of many; of a file's own events a text has none.
    const std::string events("\0\xff\x51\3\x0f\x42\x40\x60\xf0\3\1\2\xf7\0\xc3\7\0\xff\x2f\0", 20);
    write("more.mid", std::string("MThd\0\0\0\6\0\0\0\1\0\x60MTrk\0\0\0\x14", 22) + events);
    write("ones.txt", "5 248; 30 250; 30 144 61 7; 77 252;");
    for (const char* const name : {"more.mid", "ones.txt"}) {
        net.send("x", std::string("read ") + name);
        net.send("x", "write again.txt");
        EXPECT_EQ(read("again.txt"), name[0] == 'm' ? "1000 240 1 2 247;\n1000 195 7;\n"
                                                    : "5 248;\n30 250;\n30 144 61 7;\n77 252;\n");
    }
    path_restoredefault(0);
}

// Without a name the user is asked.
TEST_F(Sequences, AskForTheirFiles) {
    const KeptDesktop desktop;
    // A lambda that captures can't become a plain function pointer, so the answers of the two
    // dialogs are static. `place` is set apart from its declaration, as an initializer would run
    // just once per process.
    static t_pathid place;
    static const char* chosen;
    static uint32_t kind;
    place = id();
    g_desktop.getfile = [](char* name, short* path, uint32_t* type, const uint32_t*, long, short,
                           const char*, const char*) {
        strcpy(name, chosen);
        *path = place;
        *type = kind;
        return 0L;
    };
    g_desktop.savefile = [](char* name, short* path, uint32_t* type, const uint32_t*, long, short,
                            const char*, const char*, const char*, long) {
        strcpy(name, chosen);
        *path = place;
        *type = kind;
        return 0L;
    };
    Network net("x: seq");
    write("song.txt", "100 144 60 90; 200 192 5;\n");
    chosen = "song.txt";
    kind = filetype("TEXT");
    net.send("x", "read");
    EXPECT_EQ(posted(), "reading song.txt");
    chosen = "copy.txt";
    net.send("x", "write");
    EXPECT_EQ(read("copy.txt"), "100 144 60 90;\n200 192 5;\n");
    // The name has no ending here. The kind picked in the dialog decides both the format and the
    // .mid that is added.
    chosen = "copy";
    kind = filetype("Midi");
    net.send("x", "write");
    EXPECT_EQ(read("copy.mid").substr(0, 4), "MThd");
    posted();
    chosen = "copy.mid";
    net.send("x", "read");
    net.send("x", "print");
    const char* const events = "midiseq:\n(100) 144 60 90\n(200) 192 5";
    EXPECT_EQ(posted(), events);

    // Nobody is asked again when the patcher opens the next time.
    const Owned<_dictionary> saved(dictionary_new());
    object_method(net["x"], "appendtodictionary"_sym, saved.get());
    // A box that is being made finds its saved state at #D. The old value is put back right after,
    // or boxes made later would load this sequence too.
    void* const before = std::exchange("#D"_sym->thing, saved.get());
    Network again("x: seq");
    "#D"_sym->thing = before;
    again.send("x", "print");
    EXPECT_EQ(posted(), events);
    again.send("x", "clear");
    const Owned<_dictionary> cleared(dictionary_new());
    object_method(again["x"], "appendtodictionary"_sym, cleared.get());
    // An empty sequence must leave no entry at all in what is saved.
    EXPECT_EQ(dictionary_getentrycount(cleared.get()), 0);
}

TEST_F(Sequences, ReplaceNoFileThatOthersHaveChanged) {
    path_setdefault(id(), 0);
    Network net("x: seq");
    for (const char* const name : {"song.txt", "song.mid"}) {
        SCOPED_TRACE(name);
        const std::string file = folder / name;
        write("one.txt", "100 144 60 90;");
        net.send("x", "read one.txt");
        net.send("x", "write " + file);
        // Writing twice leaves the box's own file behind, which must not be taken for somebody
        // else's change.
        net.send("x", "write " + file); // again
        const std::string own = read(name);
        EXPECT_NE(own, "");
        write(name, "200 144 62 90;");
        posted();
        net.send("x", "write " + file);
        EXPECT_NE(posted().find("is kept in"), std::string::npos);
        // `name + 4` skips "song" and leaves the ending, so the kept copy is "song (replaced).txt"
        // or "song (replaced).mid". It holds the other's text, while the box's own content is at
        // the old name.
        EXPECT_EQ(read(std::string("song (replaced)").append(name + 4).c_str()), "200 144 62 90;");
        EXPECT_EQ(read(name), own);
    }
    // Somebody has made the one that it lacked.
    Network lacking("x: seq take.txt");
    write("take.txt", "200 144 62 90;");
    lacking.send("x", "write take.txt");
    EXPECT_EQ(read("take (replaced).txt"), "200 144 62 90;");
    posted();
    // Writing elsewhere in between must not make the box forget that take.txt is its own by now.
    for (const char* const own : {"write other.txt", "write take.txt"})
        lacking.send("x", own);
    EXPECT_EQ(posted().find("is kept in"), std::string::npos);
    path_restoredefault(0);
}

// --- follow

class ScoreFollower : public Sequences {
protected:
    // Sends the pitches one at a time and gives the last word of each line heard, followed by a
    // space. No match gives an empty string.
    std::string after(Network& net, const std::string& pitches) {
        heard();
        std::istringstream each(pitches);
        for (std::string pitch; each >> pitch;)
            net.send("x", pitch);
        std::string all;
        std::istringstream lines(heard());
        for (std::string line; std::getline(lines, line);)
            all += line.substr(line.rfind(' ') + 1) + " ";
        return all;
    }

    // Seven notes count, numbered from 1; the entry at 150 has velocity 0 and only ends 62. So 65
    // is the fourth, though it is in the fifth entry.
    static constexpr const char* score = "0 144 60 1; 100 144 62 1; 150 144 62 0; 200 144 64 1; "
                                         "300 144 65 1; 400 144 67 1; 500 144 69 1; 600 144 71 1;";
};

TEST_F(ScoreFollower, SkipsMissedNotes) {
    path_setdefault(id(), 0);
    write("score.txt", score);
    Network net("x: follow score.txt");
    posted();
    net.listen("x");
    net.send("x", "next");
    EXPECT_EQ(posted(), "next: need to turn on follow");
    net.send("x", "follow 0");
    // One box goes through these in order and keeps its place between them, so a case can't be
    // moved or left out alone. After 60, a 65 reports 2 and 3 as well as its own 4.
    const struct {
        const char *pitches, *numbers;
    } cases[] = {
        {"60", "1 "}, {"65", "2 3 4 "}, // two notes were missed
        {"64", ""},                     // one of them comes late
        {"64", ""},                     // nowhere near
        {"67", "5 "}, {"99", ""},       {"69", "6 "},
    };
    for (const auto& c : cases)
        EXPECT_EQ(after(net, c.pitches), c.numbers) << c.pitches;
    // The score has just seven notes, so this place lies behind its end, and the 60 that follows
    // finds nothing to match.
    net.send("x", "follow 100");
    EXPECT_EQ(posted(), "still end of score");
    EXPECT_EQ(after(net, "60"), "");

    Network octaves("x: follow -o score.txt 0 50");
    octaves.listen("x");
    octaves.send("x", "follow 0");
    // With -o the octave is ignored: 72, 50 and 76 stand for 60, 62 and 64.
    EXPECT_EQ(after(octaves, "72 50 76"), "1 2 3 ");
    octaves.send("x", "follow 1");
    heard();
    octaves.send("x", "next");
    // The place given is that of a note already played, so after 1 comes the second. Its pitch
    // leaves the right outlet before its number leaves the left one.
    EXPECT_EQ(heard(), "x 1: int 62\nx 0: int 2");
    path_restoredefault(0);
}

// Here a recording is made of single pitches, not of whole MIDI messages. Only the first is
// compared, as the gap after it varies.
TEST_F(ScoreFollower, RecordsAndPlaysPitches) {
    Network net("x: follow");
    net.listen("x");
    record(net, "x", {{10, "60"}, {10, "61"}});
    EXPECT_EQ(played(net, "start", 500).substr(0, 3), " 60");
    // The arguments are counted with the box's name as the first, so x is the third and y the
    // fourth. A bad one is reported in addition to the file that can't be read.
    const char* const wrong[] = {"follow 5", "follow nobody x", "follow nobody 1 y"};
    for (const char* box : wrong)
        freeobject(object_from_text(box));
    EXPECT_EQ(posted(), "bad filename\ncouldn't read nobody\nthird arg needs an integer\n"
                        "couldn't read nobody\nfourth arg needs an integer");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
