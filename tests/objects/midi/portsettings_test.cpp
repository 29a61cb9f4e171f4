#include "files/paths/writingthread.h"
#include "files/userfolders/preferencefolder.h"
#include "tests/objects/midi/support/virtualmidi.h"
#include "tests/support/failing.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/symbol.h"

#include <fstream>
#include <sstream>

using PortSettingsFile = MidiTest;

// One line for each port, in the order of the list: "Pads: 5 64 0 1" is letter 5, offset 64,
// disabled, mapped. The string travels through the void pointer because a lambda with captures
// cannot become a plain function pointer.
static std::string settings_of(long isinput) {
    std::string all;
    sysmidi_iterate(
        [](_midiportinfo* port, void* text) {
            char line[600];
            snprintf(line, sizeof line, "%s: %d %d %d %d\n", port->name->name, port->abbrev,
                     port->offset, port->enabled, port->mapping);
            *(std::string*)text += line;
        },
        &all, isinput);
    return all;
}

TEST_F(PortSettingsFile, OutlivesTheProgramAndAbsentDevices) {
    start_midi({"Piano", "Pads"}, {"Synth"}, "outliving");
    input("Piano")->abbrev = 0;
    input("Pads")->abbrev = 5;
    input("Pads")->offset = 64;
    tell_midi("portenable Pads 0");
    tell_midi("mappingenable Synth 1 1");
    // Made gets letter 1, which Piano gave up above, and offset 16, which Pads gave up.
    tell_midi("createinport Made outliving");
    end_midi(true);
    for (int absent = 0; absent < 2; ++absent) { // twice, as the file is written anew
        // Letter 1 and offset 16 are Made's and offset 0 is still Piano's, so Strings gets 2 and
        // 32.
        start_midi({"Strings"}, {}, "outliving");
        // The letter and the offset of those who may come back stay free.
        EXPECT_EQ(settings_of(1), "Strings: 2 32 1 1\nMade: 1 16 1 1\n");
        end_midi(true);
    }
    start_midi({"Piano", "Strings"}, {"Synth"}, "outliving");
    EXPECT_EQ(settings_of(0), "Synth: 1 0 1 1\n");
    EXPECT_TRUE(sysmidi_has_outgoing_mapping());
    // `plug_in` asks for an enabled port, yet Pads must come back disabled, as it was saved.
    midi->plug_in("Pads"); // while the program runs
    EXPECT_EQ(settings_of(1),
              "Piano: 0 0 1 1\nStrings: 2 32 1 1\nMade: 1 16 1 1\nPads: 5 64 0 1\n");
    midi->unplug("Pads");
    // Has to pass over Pads' 5 and 64 too: letters 0 to 2 and offsets 0 to 32 are in use, which
    // leaves 3 and 48.
    midi->plug_in("Other");
    midi->plug_in("Pads");
    EXPECT_EQ(settings_of(1), "Piano: 0 0 1 1\nStrings: 2 32 1 1\nMade: 1 16 1 1\n"
                              "Other: 3 48 1 1\nPads: 5 64 0 1\n");
    EXPECT_EQ(posted(), "");
}

// A mapping names its keyboard by the letter.
TEST_F(PortSettingsFile, OutlivesAProgramThatIsKilled) {
    start_midi({"Piano", "Pads"}, {}, "killed");
    // Frees letter 2, which Strings then takes.
    tell_midi("portabbrev innum Pads 7");
    midi->plug_in("Strings");
    sched_dequeue();
    writing_finish();
    // Without `quit` nothing is saved on the way out, so only what was written above can return.
    end_midi();
    start_midi({"Strings", "Pads", "Piano"}, {}, "killed");
    EXPECT_EQ(settings_of(1), "Strings: 2 32 1 1\nPads: 7 16 1 1\nPiano: 1 0 1 1\n");
}

TEST_F(PortSettingsFile, ReachesADiskThatWasFull) {
    start_midi({"Piano", "Pads"}, {}, "full");
    sched_dequeue();
    writing_finish();
    static const FullDisk* full; // as the thread that writes finds it
    // Queued on the writing thread, so the disk is full before the save that the next message
    // causes, and has room again only after it.
    writing_add([] { full = new FullDisk(1); });
    tell_midi("portabbrev innum Pads 7");
    sched_dequeue();
    writing_add([] { delete full; });
    writing_finish();
    EXPECT_NE(posted().find("midi@full.txt"), std::string::npos);
    // The change that could not be written is still in memory, and stopping the system writes it.
    end_midi(true);
    start_midi({"Piano", "Pads"}, {}, "full");
    EXPECT_EQ(settings_of(1), "Piano: 1 0 1 1\nPads: 7 16 1 1\n");
}

TEST_F(PortSettingsFile, KeepsWhatAnotherRunningProgramHasChanged) {
    start_midi({"Piano", "Pads"}, {}, "shared");
    sched_dequeue();
    writing_finish();
    t_pathid settings = 0;
    char place[PATH_NAME_SIZE] = "";
    preferences_path(nullptr, 1, &settings);
    path_toabsolutesystempath(settings, "midi@shared.txt", place);
    std::stringstream text;
    text << std::ifstream(place).rdbuf();
    std::string theirs = text.str();
    const std::string old = "portabbrev innum Piano 1;";
    ASSERT_NE(theirs.find(old), std::string::npos);
    theirs.replace(theirs.find(old), old.size(), "portabbrev innum Piano 9;");
    // The temporary stream closes at the end of the statement, so the file is complete before the
    // system saves again.
    std::ofstream(place) << theirs << "#SM portabbrev innum Strings 5;\n";
    tell_midi("portabbrev innum Pads 7");
    // Only Pads was changed here, so this save must leave the 9 of Piano and the line for Strings
    // alone.
    end_midi(true);
    start_midi({"Piano", "Pads", "Strings"}, {}, "shared");
    EXPECT_EQ(settings_of(1), "Piano: 9 0 1 1\nPads: 7 16 1 1\nStrings: 5 0 1 1\n");
}

// Which is written anew without what nobody could read.
TEST_F(PortSettingsFile, LeavesACopyOfADamagedFile) {
    start_midi({"Piano", "Pads"}, {}, "cut");
    end_midi(true);
    t_pathid settings = 0;
    char place[PATH_NAME_SIZE] = "";
    preferences_path(nullptr, 1, &settings);
    path_toabsolutesystempath(settings, "midi@cut.txt", place);
    const auto text_in = [](const std::string& file) {
        std::stringstream text;
        text << std::ifstream(file).rdbuf();
        return text.str();
    };
    const std::string whole = text_in(place), copy = std::string(place) + ".damaged";
    posted();
    start_midi({"Piano", "Pads"}, {}, "cut");
    end_midi(true);
    EXPECT_EQ(posted(), "");
    // A file that cannot be opened reads as empty: an intact settings file leaves no copy.
    EXPECT_EQ(text_in(copy), "");
    for (const std::string& damaged : {whole.substr(0, whole.size() / 2) + "#SM portab",
                                       whole.substr(0, 60) + std::string(100, '\0')}) {
        std::ofstream(place) << damaged;
        start_midi({"Piano", "Pads"}, {}, "cut");
        end_midi(true);
        const std::string said = posted();
        EXPECT_NE(said.find("\"midi@cut.txt.damaged\" is a copy"), std::string::npos) << said;
        EXPECT_TRUE(text_in(copy) == damaged);
        // Piano and Pads had the numbers they get by default, so the file is whole again although
        // part of it was lost.
        EXPECT_EQ(text_in(place), whole);
    }
}

TEST_F(PortSettingsFile, NumbersAbsentDevicesBehindTheOthers) {
    start_midi({"Piano", "Pads", "Strings"}, {}, "numbered");
    midi->unplug("Piano");
    // Pads and Strings get 1/0 and 2/16, then the absent Piano is given 3/32, which it finds on
    // its return.
    tell_midi("autosetup");
    midi->plug_in("Piano");
    EXPECT_EQ(settings_of(1), "Pads: 1 0 1 1\nStrings: 2 16 1 1\nPiano: 3 32 1 1\n");
}

TEST_F(PortSettingsFile, KeepsNamesThatLookLikeSomethingElse) {
    const std::vector<std::string> names = {
        "12",
        "1.5",
        "$1",
        "$1x",
        ";",
        ",",
        "a;b, c",
        "say \"hello\"",
        "\"",
        "'",
        "#1",
        "#1x",
        "\\",
        "a\\,b",
        "MPK mini 3:MPK mini 3 MIDI 1 28:0",
        "bang",
        "Größe",
        "@x",
        "-",
        "(a)",
        " blank",
        "blank ",
        "a  b",
        "$",
        "-5",
        "1e5",
    };
    start_midi(names, {}, "names");
    // The 26 names get 26 down to 1. By default the i-th would get i, which never equals 27 - i,
    // so fresh numbering cannot pass for restored settings.
    int16_t letter = 26;
    for (const std::string& name : names)
        input(name)->abbrev = letter--;
    const std::string before = settings_of(1);
    end_midi(true);
    start_midi(names, {}, "names");
    EXPECT_EQ(settings_of(1), before);
    EXPECT_EQ(posted(), "");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
