/*
 * Checks a MIDI file object from outside: bytes go in one at a time or whole files are read from
 * disk, and the resulting events are compared as text. Files come from hand-built byte strings or
 * from the object's own writer, and are then read into a second object or listed by the midicsv
 * program. The shared text form, rounded to whole milliseconds, lets one string check times, order
 * and message bytes together. The fixture's object holds the events and carries state from one
 * step to the next, so the order of calls within a test matters.
 */
#include "objects/midi/jmidifile.h"
#include "tests/support/failing.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "zub/object.h"

#include <cmath>
#include <random>
#include <sstream>

class MidiFiles : public ObjectTest, public TestFolder {
protected:
    void SetUp() override {
        ObjectTest::SetUp();
        x = jmidifile_new();
    }
    void TearDown() override {
        // Freed before the base fixture is torn down, the reverse of the order in SetUp.
        object_free(x);
        ObjectTest::TearDown();
    }

    void add(double time, std::vector<uint8_t> bytes) {
        for (const uint8_t byte : bytes) {
            // All bytes of one call carry the same time. The parser state stays in x between
            // calls, so a message left open by one call could be continued by the next.
            const _midifile_byte next = {time, byte};
            jmidifile_addbyte(x, &next);
        }
    }

    // "0 144 60 100, 500 128 60 0", with times in milliseconds
    static std::string events_of(const jmidifile* file) {
        std::string all;
        _midifile_event event;
        // The index runs until getevent returns nonzero, so an empty file gives an empty string.
        for (long i = 0; !jmidifile_getevent(file, i, &event); ++i) {
            all += (i ? ", " : "") + std::to_string(std::lround(event.time));
            for (long n = 0; n < event.size; ++n)
                all += " " + std::to_string(event.data[n]);
        }
        return all;
    }

    // Reads into a second object, so x stays as it was and can be compared with the result. EXPECT
    // is used because ASSERT needs a function that returns void.
    std::string read_back(const char* name) {
        jmidifile* const other = jmidifile_new();
        EXPECT_EQ(jmidifile_read(other, name, id()), 0);
        const std::string all = events_of(other);
        object_free(other);
        return all;
    }

    // What the program midicsv lists of a file, in the form of events_of, in the order of the file.
    std::vector<std::string> csv_of(const std::string& name) const;

    // Owned by the fixture. A test may exchange it, but must leave an object here for TearDown to
    // free.
    jmidifile* x;
};

TEST_F(MidiFiles, MakeMessagesFromBytes) {
    // Each case feeds raw bytes at time 1. Data bytes without a status are dropped, as is the 3
    // after 0xf2, which sets no running status. The clock 0xf8 may come inside a note: it is
    // listed first, and the note is still completed by the byte after it. 0xff and a lone 0xf7
    // give no event.
    const struct {
        std::vector<uint8_t> bytes;
        const char* events;
    } cases[] = {
        {{0x90, 60, 64, 61, 0}, "1 144 60 64, 1 144 61 0"}, // running status
        {{0xc5, 7, 8}, "1 197 7, 1 197 8"},
        {{0xf0, 1, 2, 0xf7}, "1 240 1 2 247"},
        {{0xf0, 1, 0x90, 60, 1}, "1 144 60 1"}, // never ended
        {{5, 0x90, 60, 1}, "1 144 60 1"},
        {{0x90, 60, 0xb0, 7, 1}, "1 176 7 1"}, // a stale byte
        {{0x90, 60, 0xf8, 1}, "1 248, 1 144 60 1"},
        {{0xf2, 1, 2, 3}, "1 242 1 2"},
        {{0xff, 0xf7, 0xf6}, "1 246"},
    };
    for (const auto& c : cases) {
        // A new object for each case keeps running status and earlier events from leaking into the
        // next one.
        object_free(std::exchange(x, jmidifile_new()));
        add(1, c.bytes);
        EXPECT_EQ(events_of(x), c.events);
    }
}

TEST_F(MidiFiles, MoveEvents) {
    // There is no first event yet to move, so this is refused.
    EXPECT_EQ(jmidifile_setinitialdelay(x, 1), -1);
    add(500, {0x90, 60, 1});
    add(600, {0x90, 61, 1});
    // Would put the first event at -500 ms; a refused call must leave the times alone.
    EXPECT_EQ(jmidifile_delayevents(x, -1000), -1);
    EXPECT_EQ(jmidifile_delayevents(x, 500), 0);
    // 500 and 600 were delayed to 1000 and 1100, and become 500 and 550. The infinite factor after
    // it must change nothing.
    jmidifile_scaleevents(x, 0.5);
    jmidifile_scaleevents(x, INFINITY);
    EXPECT_EQ(jmidifile_delayevents(x, NAN), -1);
    EXPECT_EQ(jmidifile_setinitialdelay(x, NAN), -1);
    EXPECT_EQ(events_of(x), "500 144 60 1, 550 144 61 1");
    EXPECT_EQ(jmidifile_setinitialdelay(x, -1), -1);
    EXPECT_EQ(jmidifile_setinitialdelay(x, 600), 0);
    // Only the first event moves, even past the second, so the list may be out of order in time.
    EXPECT_EQ(events_of(x), "600 144 60 1, 550 144 61 1");
}

// A file of several tracks, with a change of the tempo inside a rest.
static std::string two_tempos() {
    // The size is written as a single byte, so a track must stay below 256 bytes. Explicit lengths
    // are needed because the literals contain zero bytes.
    const auto track = [](const std::string& events) {
        const std::string whole = events + std::string("\0\xff\x2f\0", 4);
        return std::string("MTrk\0\0\0", 7) + (char)whole.size() + whole;
    };
    return std::string("MThd\0\0\0\6\0\1\0\2\0\x60", 14) +
           track(std::string("\0\xff\x51\3\x07\xa1\x20", 7) +    // 500 ms a quarter
                 std::string("\x60\xff\x51\3\x0f\x42\x40", 7)) + // then 1000 ms
           track(std::string("\0\x90\x3c\x40", 4) + std::string("\x81\x40\x3c\0", 4) + // 2 quarters
                 std::string("\x60\x91\x3d\x40\x60\x81\x3d\0", 8));
}

TEST_F(MidiFiles, KeepTracksTemposAndTimes) {
    write("two.mid", two_tempos());
    ASSERT_EQ(jmidifile_read(x, "two.mid", id()), 0);
    const std::string events = "0 144 60 64, 1500 144 60 0, 2500 145 61 64, 3500 129 61 0";
    EXPECT_EQ(events_of(x), events);
    add(4000, {0x91, 62, 1});
    add(4100, {0x95, 63, 1, 0xf0, 1, 0xf7});
    ASSERT_EQ(jmidifile_write(x, "again.mid", id(), 1), 0);
    // With a track for each channel, the exclusive message, which has no channel, comes back ahead
    // of the note of the same time. A single track keeps the order in which they were added.
    EXPECT_EQ(read_back("again.mid"), events + ", 4000 145 62 1, 4100 240 1 247, 4100 149 63 1");
    ASSERT_EQ(jmidifile_write(x, "one.mid", id(), 0), 0);
    EXPECT_EQ(read_back("one.mid"), events + ", 4000 145 62 1, 4100 149 63 1, 4100 240 1 247");

    // Tracks keep what was done to the times of their events.
    ASSERT_EQ(jmidifile_read(x, "two.mid", id()), 0);
    ASSERT_EQ(jmidifile_delayevents(x, 1000), 0);
    ASSERT_EQ(jmidifile_write(x, "late.mid", id(), 1), 0);
    EXPECT_EQ(read_back("late.mid"), events_of(x));
    ASSERT_EQ(jmidifile_setinitialdelay(x, 500), 0);
    ASSERT_EQ(jmidifile_write(x, "first.mid", id(), 1), 0);
    EXPECT_EQ(read_back("first.mid"), events_of(x));
    // Reading replaces all that x held, including the moved times.
    ASSERT_EQ(jmidifile_read(x, "two.mid", id()), 0);
    ASSERT_EQ(jmidifile_setinitialdelay(x, 2000), 0); // behind the second
    ASSERT_EQ(jmidifile_write(x, "behind.mid", id(), 1), 0);
    // Writing puts events in order of time: the first, moved to 2000, now follows the one at 1500.
    EXPECT_EQ(read_back("behind.mid"),
              "1500 144 60 0, 2000 144 60 64, 2500 145 61 64, 3500 129 61 0");

    // A file of one track, too, is split by channel, and nothing is lost.
    ASSERT_EQ(jmidifile_read(x, "one.mid", id()), 0);
    ASSERT_EQ(jmidifile_write(x, "split.mid", id(), 1), 0);
    // Bytes 10 and 11 of the header count the tracks: one for each of the channels 0, 1 and 5, and
    // one for what has no channel.
    EXPECT_EQ(read("split.mid").substr(10, 2), std::string("\0\4", 2)); // tracks
    EXPECT_EQ(read_back("split.mid"), events + ", 4000 145 62 1, 4100 240 1 247, 4100 149 63 1");
}

// Other programs care less for the sizes and numbers in a file.
TEST_F(MidiFiles, AreReadAlsoWhenTheirHeadersAreOdd) {
    const std::string whole = two_tempos(), header = whole.substr(0, 14), tracks = whole.substr(14);
    const std::string chunk("XFIH\0\0\0\3abc", 11);
    const std::string events = "0 144 60 64, 1500 144 60 0, 2500 145 61 64, 3500 129 61 0";
    const auto changed = [&](size_t at, char to) {
        std::string file = whole;
        file[at] = to;
        return file;
    };
    const std::string cases[] = {
        whole,
        header + chunk + tracks,
        whole + chunk,
        whole + "\r\n",
        whole + std::string(100, '\0'),
        std::string("MThd\0\0\0\x8", 8) + header.substr(8) + "ab" + tracks,
        changed(11, 1),                     // one track
        changed(11, 9),                     // nine
        changed(9, 0),                      // the format that has only one
        whole.substr(0, whole.size() - 4),  // cut off behind the last event
        changed(whole.size() - 24 + 3, 99), // a track that is too long
        std::string("RIFF\0\0\0\0RMIDdata\0\0\0\0", 20) + whole,
    };
    for (const std::string& file : cases) {
        SCOPED_TRACE(&file - cases);
        write("odd.mid", file);
        ASSERT_EQ(jmidifile_read(x, "odd.mid", id()), 0);
        EXPECT_EQ(events_of(x), events);
    }
    // Without a single track, or without a header, reading has to fail.
    for (const std::string& none : {header, std::string("no song"), std::string()}) {
        write("none.mid", none);
        EXPECT_EQ(jmidifile_read(x, "none.mid", id()), -1);
    }
}

TEST_F(MidiFiles, KeepExclusiveMessagesInPacketsAndWhatStandsBetweenMessages) {
    const std::string track("\0\xf0\2\1\2"     // begins
                            "\x60\xf7\2\3\xf7" // goes on, and ends
                            "\0\xf7\1\xf8"     // a clock
                            "\0\x90\x3c\x40"
                            "\0\xff\x2f\0",
                            22);
    write("packets.mid", std::string("MThd\0\0\0\6\0\0\0\1\0\x60MTrk\0\0\0\x16", 22) + track);
    ASSERT_EQ(jmidifile_read(x, "packets.mid", id()), 0);
    // Both packets become one message with the time of its end: 96 ticks at the default tempo are
    // 500 ms.
    const std::string events = "500 240 1 2 3 247, 500 248, 500 144 60 64";
    EXPECT_EQ(events_of(x), events);
    ASSERT_EQ(jmidifile_write(x, "again.mid", id(), 0), 0);
    EXPECT_EQ(read_back("again.mid"), events);
    // csv_of lists channel messages only, so the exclusive message and the clock don't appear.
    EXPECT_EQ(csv_of("again.mid"), std::vector<std::string>{"500 144 60 64"}); // read to its end
}

TEST_F(MidiFiles, FollowTheFramesOfFilms) {
    // A negative first byte of the division means frames per second. 960 ticks are 24 frames,
    // which last 960 ms at 25 a second. 29 stands for 29.97, hence 801 and not 828.
    for (const auto& [frames, time] : {std::pair(24, 1000), {25, 960}, {29, 801}, {30, 800}}) {
        const std::string track("\0\x90\x3c\x40\x87\x40\x3c\0", 8); // 960 ticks, 40 a frame
        write("film.mid", std::string("MThd\0\0\0\6\0\0\0\1", 12) + (char)-frames +
                              std::string("\x28MTrk\0\0\0\x8", 9) + track);
        ASSERT_EQ(jmidifile_read(x, "film.mid", id()), 0);
        EXPECT_EQ(events_of(x), "0 144 60 64, " + std::to_string(time) + " 144 60 0");
    }
}

// Damaged files have such times.
TEST_F(MidiFiles, KeepEventsOfTimesThatNoFileHolds) {
    add(0, {0x90, 60, 1});
    // This pause and the next exceed 0x0fffffff ticks, the most a delta time can hold. Each is cut
    // to that, so the last event lands at twice the longest pause.
    add(1e15, {0x90, 61, 1});
    add(1e300, {0x90, 62, 1});
    ASSERT_EQ(jmidifile_write(x, "late.mid", id(), 0), 0);
    const double longest_pause = 0x0fffffff / 1.92; // at 960 ticks in half a second
    EXPECT_EQ(read_back("late.mid"),
              "0 144 60 1, " + std::to_string(std::lround(longest_pause)) + " 144 61 1, " +
                  std::to_string(std::lround(2 * longest_pause)) + " 144 62 1");
}

TEST_F(MidiFiles, KeepTheOldFileWhenTheDiskIsFull) {
    add(0, {0x90, 60, 1});
    write("song.mid", "old");
    for_each_full_disk([&](const FullDisk& full) {
        const long result = jmidifile_write(x, "song.mid", id(), 0);
        // The old content must survive exactly when the write reports failure.
        EXPECT_EQ(result, full.happened() ? -1 : 0);
        EXPECT_EQ(read("song.mid") == "old", full.happened());
    });
    EXPECT_EQ(read_back("song.mid"), "0 144 60 1");
    // No temporary file may be left behind by the failed writes.
    EXPECT_EQ(listing(), "song.mid");
}

TEST_F(MidiFiles, AreRefusedOrReadWhenDamaged) {
    const std::string whole = two_tempos();
    std::minstd_rand random(5);
    for (size_t i = 0; i < 400; ++i) {
        // The first rounds cut the file at every length from zero up; later ones keep it whole and
        // overwrite three random bytes. The fixed seed makes a failure repeatable.
        std::string damaged = whole.substr(0, i < whole.size() ? i : whole.size());
        for (int n = 0; i >= whole.size() && n < 3; ++n)
            damaged[random() % damaged.size()] = (char)random();
        write("damaged.mid", damaged);
        // The result is not checked, as some damaged files can still be read.
        jmidifile_read(x, "damaged.mid", id());
        if (i % 100 == 0)
            jmidifile_write(x, "out.mid", id(), 1);
    }
    EXPECT_EQ(jmidifile_read(x, "none.mid", id()), -1);
}

std::vector<std::string> MidiFiles::csv_of(const std::string& name) const {
    const std::string command = "midicsv '" + (folder / name).string() + "'";
    FILE* const run = popen(command.c_str(), "r");
    std::string text;
    for (int c; (c = fgetc(run)) != EOF;)
        text += (char)c;
    EXPECT_EQ(pclose(run), 0) << command;
    const std::pair<const char*, int> kinds[] = {
        {"Note_on_c", 0x90},        {"Note_off_c", 0x80},   {"Control_c", 0xb0},
        {"Program_c", 0xc0},        {"Pitch_bend_c", 0xe0}, {"Channel_aftertouch_c", 0xd0},
        {"Poly_aftertouch_c", 0xa0}};
    std::vector<std::string> all;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        std::istringstream fields(line);
        std::vector<std::string> field;
        // Skipping white space drops the blank after each comma. The fields are track, time, kind,
        // channel and then the data.
        for (std::string each; std::getline(fields >> std::ws, each, ',');)
            field.push_back(each);
        for (const auto& [kind, status] : kinds)
            if (field.size() > 4 && field[2] == kind) {
                // 960 ticks are a quarter of 500 ms.
                std::string event = std::to_string(std::lround(std::stol(field[1]) / 1.92)) + " " +
                                    std::to_string(status | std::stoi(field[3]));
                // midicsv gives a pitch bend as one number of 14 bits; the message holds the low
                // seven first, so 8192 becomes 0 64.
                if (status == 0xe0)
                    event += " " + std::to_string(std::stoi(field[4]) & 127) + " " +
                             std::to_string(std::stoi(field[4]) >> 7);
                else
                    for (size_t i = 4; i < field.size(); ++i)
                        event += " " + field[i];
                all.push_back(event);
            }
    }
    return all;
}

// As another program reads them.
TEST_F(MidiFiles, AgreeWithAnIndependentListing) {
    std::minstd_rand random(7);
    double time = 0;
    std::vector<std::string> sent;
    for (int i = 0; i < 500; ++i) {
        // Statuses run from 0x80 to 0xef, so channel messages only. The mask below matches 0xc0
        // and 0xd0, the two kinds with one data byte.
        const auto status = (uint8_t)(0x80 + random() % 0x70);
        std::vector<uint8_t> bytes = {status, (uint8_t)(random() % 128)};
        if ((status & 0xe0) != 0xc0)
            bytes.push_back((uint8_t)(random() % 128));
        // 25 ms are 48 ticks, so rounding loses nothing. A step of zero also occurs, which tests
        // the order of events at the same time.
        time += (double)(random() % 10) * 25; // whole ticks
        add(time, bytes);
    }
    std::istringstream all(events_of(x));
    for (std::string event; std::getline(all >> std::ws, event, ',');)
        sent.push_back(event);
    for (const long tracks : {0L, 1L}) {
        ASSERT_EQ(jmidifile_write(x, "random.mid", id(), tracks), 0);
        std::vector<std::string> listed = csv_of("random.mid");
        std::vector<std::string> expected = sent;
        if (tracks) { // each channel has its own
            // midicsv lists track after track, not by time, so both lists are sorted as text
            // before they are compared.
            std::sort(listed.begin(), listed.end());
            std::sort(expected.begin(), expected.end());
        }
        ASSERT_EQ(listed.size(), expected.size());
        for (size_t i = 0; i < listed.size(); ++i)
            ASSERT_EQ(listed[i], expected[i]) << tracks << " " << i;
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
