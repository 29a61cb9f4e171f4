// What people saved, in the whole program after it was started again: it opens, shows, sends and
// sounds as it was.
#include "tests/app/support/program.h"
#include "tests/support/texts.h"

#include <gtest/gtest.h>

#include <csignal>
#include <fstream>
#include <iterator>
#include <sstream>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

// The tests here run the real program several times over one private folder. That folder is also
// the program's HOME, so settings, documents and recovered edits written by one run() are what the
// next run() starts from. A test is therefore a sequence of runs whose order matters, while
// separate tests share nothing.
class Restart : public testing::Test {
protected:
    void SetUp() override {
        if (!Program::isBuilt())
            GTEST_SKIP() << "the program is not built";
        // mkdtemp fills in the X's in place, so the name has to be a writable array. The canonical
        // form follows links, so that the folder has one spelling wherever it is put into steps.
        char name[] = "/tmp/zub_restart.XXXXXX";
        folder = fs::canonical(mkdtemp(name));
        // With these settings a run needs no answers: KeepsAnEveningsWork expects edits to come
        // back after a kill without anything being pressed.
        write("home/.config/Velloc/Zub 8/Settings/zubpreferences.zubpref",
              R"({"preferences": {"zubatstartup": 0, "newpatchershowsdrawer": 0, "startuptour": 0,
                  "crashrecovery": "Always"}})");
        // The stage object lies beside the test binary, which /proc/self/exe finds whatever the
        // working directory is.
        fs::copy(fs::read_symlink("/proc/self/exe").parent_path() / "restart/stage.zbo",
                 folder / "stage.zbo", fs::copy_options::recursive);
        // This patcher holds nothing but the stage object and is what run() opens the program
        // with. It lies beside the copied stage.zbo.
        write("stage.zubpat", R"({"patcher": {"fileversion": 1, "rect": [700, 100, 200, 100],
            "workspacedisabled": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "obj-1", "text": "stage"}}]}})");
    }
    void TearDown() override {
        // gtest calls TearDown even after SetUp has skipped, and then the folder is still empty.
        // After a failure the folder stays, so that its files can be looked at.
        std::error_code ignored;
        if (!folder.empty() && !HasFailure())
            fs::remove_all(folder, ignored);
    }

    void write(const fs::path& name, const std::string& text) const {
        // The name is relative to the test's folder, and missing parents are made first because
        // ofstream makes none. The stream is a temporary, so the file is closed and complete
        // before the next statement, which may start the program.
        fs::create_directories((folder / name).parent_path());
        std::ofstream(folder / name) << text;
    }
    std::string read(const fs::path& name) const {
        // A file that cannot be opened reads as empty text.
        std::ifstream file(folder / name);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    // Waits until the edits are kept for after a crash: they stand in a log, and that in the list
    // of what was open.
    bool keeps(const std::string& text) const {
        const fs::path kept = folder / "home/.config/Velloc/Zub 8/Settings/Recovered Edits";
        // Gives the name of a file with this suffix that contains the text, or an empty string.
        // The error code turns a folder that doesn't exist yet into an empty listing instead of an
        // exception.
        const auto holds = [&](const std::string& wanted, const std::string& suffix) {
            std::error_code missing;
            for (const auto& each : fs::directory_iterator(kept, missing))
                if (each.path().extension() == suffix &&
                    read(each.path()).find(wanted) != std::string::npos)
                    return each.path().filename().string();
            return std::string();
        };
        // Looks up to 200 times with a tenth of a second between, so it gives up after some 20
        // seconds. Both conditions count: a log that holds the text isn't enough until a .list
        // file holds the name of that log.
        for (int i = 0; i < 200; ++i, usleep(100'000))
            if (const std::string log = holds(text, ".log");
                !log.empty() && !holds(log, ".list").empty())
                return true;
        return false;
    }

    enum End { quits, killed };

    // Starts the program, which takes these steps (see tests/restart/stage.cpp) with "~" for the
    // folder, and ends it: one that is killed has to keep "last words" before. Answers other than
    // "good", a line each. `question` is what it asks before it quits, which is answered with
    // Return.
    std::string run(std::string steps, End end, const std::string& question = "") {
        // The sign is replaced wherever it stands in the steps, so they can't name objects such as
        // dac~. Those belong in the patcher files.
        steps = replaced(steps, "~", folder.string());
        // The quit step is appended as it is, so steps have to end with a line break or it would
        // run into the last of them.
        write("steps", steps + (end == quits ? "quit\n" : ""));
        Program zub({folder / "stage.zubpat"},
                    {"HOME=" + (folder / "home").string(), "STAGE=" + folder.string()});
        // A quitting program is done when it has logged its answer to "quit", a killed one when it
        // has come to the end of its steps.
        const bool done = zub.logs(end == quits ? "stage: quit: good\n" : "stage: end\n");
        EXPECT_TRUE(done) << zub.log;
        // The kill may come only after the edits are on disk, otherwise the next run would have
        // nothing to restore.
        EXPECT_TRUE(end == quits || keeps("last words"));
        EXPECT_TRUE(question.empty() || zub.play(question, "key Return sleep 0.2"));
        const int code = zub.end(end == quits ? 0 : SIGKILL); // a question would hold it up
        EXPECT_TRUE(end == killed || code == 0) << zub.log;
        std::istringstream log(zub.log);
        std::string answers;
        const std::string good = ": good", mark = "stage: ";
        // Other output of the program is passed over. "stage: open x: good" gives nothing, while
        // "stage: look x: star" becomes the line "look x: star", so an empty result means that
        // every answer was good.
        for (std::string line; std::getline(log, line);)
            if (line.starts_with(mark) && !line.ends_with(good) && line != "stage: end")
                answers += line.substr(mark.size()) + "\n";
        return answers;
    }

    fs::path folder;
};

} // namespace

// All patchers that ship, and some of whatever boxes there are.
TEST_F(Restart, PlaysEachPatcherAsBefore) {
    // The first run plays each patcher and writes a copy into "once", the second plays those
    // copies into "twice". If saving and opening lose nothing, the two folders hold the same.
    std::string first, second;
    long count = 0;
    fs::create_directories(folder / "once");
    fs::create_directories(folder / "twice");
    // The number taken here names the copy in both folders. For count 0 the steps are "play
    // ~/shipped0.zubpat ~/once/0.zubpat" and "play ~/once/0.zubpat ~/twice/0.zubpat".
    const auto add = [&](const std::string& file) {
        const std::string copy = std::to_string(count++) + ".zubpat";
        first += "play " + file + " ~/once/" + copy + "\n";
        second += "play ~/once/" + copy + " ~/twice/" + copy + "\n";
    };
    for (const char* const root : {"resources/packages", "examples"})
        for (const auto& each : fs::recursive_directory_iterator(root))
            if (each.path().extension() == ".zubpat") {
                // The name uses the count before add() raises it, and substr(2) drops the "~/" for
                // copying.
                const std::string name = "~/shipped" + std::to_string(count) + ".zubpat";
                fs::copy(each.path(), folder / name.substr(2));
                add(name);
            }
    // Without this, folders that were moved or emptied would let the comparison below pass with
    // hardly anything compared.
    EXPECT_GT(count, 40);
    for (int seed = 1; seed <= 200; ++seed) {
        const std::string name = "~/made" + std::to_string(seed) + ".zubpat";
        first += "make " + std::to_string(seed) + " " + name + "\n";
        add(name);
    }
    // This run has to be over before the next, whose input it writes.
    EXPECT_EQ(run(first, quits), "");
    EXPECT_EQ(run(second, quits), "");
    long sounding = 0;
    for (long i = 0; i < count; ++i) {
        const std::string name = std::to_string(i) + ".zubpat";
        SCOPED_TRACE(name);
        EXPECT_EQ(read("twice/" + name), read("once/" + name));
        EXPECT_EQ(read("twice/" + name + ".played"), read("once/" + name + ".played"));
        // Sounds that come from files begin when the disk has them.
        const double before = std::stod(read("once/" + name + ".heard"));
        // Loudness may differ by a factor of three either way: 2 before allows from about 0.67 to
        // 6 after. Silence against sound still fails, as three times 0 is 0.
        const double after = std::stod(read("twice/" + name + ".heard"));
        EXPECT_LE(before, after * 3);
        EXPECT_LE(after, before * 3);
        sounding += after > 0;
    }
    // Two silent runs would agree as well, so some patchers have to be heard.
    EXPECT_GT(sounding, 10);
}

// An evening: nothing is missing, lost, or asked about, whatever ends the program in between.
TEST_F(Restart, KeepsAnEveningsWork) {
    std::string steps, boxes;
    for (const std::string name : {"voice1", "voice2", "voice3", "voice4", "voice5"}) {
        write("home/Documents/" + name + ".zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "inlet", "id": "in"}},
            {"box": {"zubclass": "newobj", "id": "heard", "text": "text"}},
            {"box": {"zubclass": "slider", "id": "level"}}]}})");
        steps += "open ~/home/Documents/" + name + ".zubpat\nsave " + name + "\n";
        // Each box ends with a comma, so the text has to stand in front of other boxes in the
        // list.
        boxes +=
            R"({"box": {"zubclass": "newobj", "id": ")" + name + R"(", "text": ")" + name + "\"}},";
    }
    write("set/mixer.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "preset", "id": "scenes", "patching_rect": [10, 10, 100, 40]}},
        {"box": {"zubclass": "slider", "id": "level", "patching_rect": [10, 60, 20, 100]}}]}})");
    // The voices lie in Documents and not beside the song, which has only their names to find them
    // by. "words" and "facts" each stand in two boxes, so that shared data is covered too.
    write("set/song.zubpat", R"({"patcher": {"fileversion": 1, "rect": [100, 100, 600, 400],
        "boxes": [)" + boxes + R"(
        {"box": {"zubclass": "newobj", "id": "words", "text": "coll words"}},
        {"box": {"zubclass": "newobj", "id": "wordsagain", "text": "coll words"}},
        {"box": {"zubclass": "newobj", "id": "facts", "text": "dict facts @embed 1"}},
        {"box": {"zubclass": "newobj", "id": "factsagain", "text": "dict facts"}},
        {"box": {"zubclass": "newobj", "id": "curve", "text": "table curve"}},
        {"box": {"zubclass": "newobj", "id": "ears", "text": "dac~"}},
        {"box": {"zubclass": "slider", "id": "volume", "varname": "volume", "parameter_enable": 1}},
        {"box": {"zubclass": "bpatcher", "id": "mixer", "name": "mixer.zubpat",
                 "patching_rect": [260, 50, 150, 170]}}]}})");
    write("set/table.zubpat", R"({"patcher": {"fileversion": 1}})"); // isn't the object
    // The order makes the sources distinguishable: the level is 50 when scene 2 is stored and 0
    // when the mixer is saved, so a 50 in its file can only come from the preset.
    EXPECT_EQ(run(steps + "open ~/set/song.zubpat\n"
                          "look song\n"
                          "send song words store 1 la\n"
                          "send song facts set a 1\n"
                          "send song curve 3 40\n"
                          "send song volume 99\n"
                          "snapshot song\n"
                          "send song mixer/level 50\n"
                          "store song mixer/scenes 2\n"
                          "send song mixer/level 0\n"
                          "save song\n"
                          "save song mixer\n"
                          "look song\n",
                  quits),
              "");

    const std::string song = read("set/song.zubpat"), mixer = read("set/mixer.zubpat");
    // "store 1 la" has to be found as the row 1, 1, "la", and "3 40" as the value 40 at index 3,
    // after three zeros.
    for (const char* const kept : {R"("rows" : [ 1, 1, "la" ])", R"("numbers" : [ 0, 0, 0, 40 ])",
                                   R"("value" : 99)", R"("snapshotlist")"})
        EXPECT_NE(song.find(kept), song.npos) << kept;
    EXPECT_NE(mixer.find(R"("data" : [ 5, "level", "slider", "int", 50 ])"), mixer.npos);
    // The edits come after the last save and never reach the files, so both must still equal what
    // the first run wrote. Saving unchanged documents must also give the same bytes.
    EXPECT_EQ(run("open ~/set/song.zubpat\n"
                  "look song\n"
                  "save song\n"
                  "save song mixer\n"
                  "look song\n"
                  "send song ears 1\n"
                  "send song facts set a 2345\n"
                  "send song words store 2 \"last words\"\n",
                  killed),
              "");
    EXPECT_EQ(read("set/song.zubpat"), song);
    EXPECT_EQ(read("set/mixer.zubpat"), mixer);

    // Nothing is opened here: the song is there because the killed run had it open, and audio was
    // on at the time. The two notes are the only answers that aren't "good".
    EXPECT_EQ(run("look song\nsave song\nsend song ears 1\nawait song\n", quits),
              "look song: star (Audio is off now. \"Audio On\" starts it again.) "
              "(Unsaved changes were restored! \"Undo\" takes them back.)\n");
    const std::string later = read("set/song.zubpat");
    EXPECT_NE(later.find(R"("rows" : [ 1, 1, "la", 2, 1, "last words" ])"), later.npos);
    EXPECT_NE(later.find(R"("a" : 2345)"), later.npos);

    // What belongs into another file is asked about, too.
    EXPECT_EQ(run("open ~/set/song.zubpat\n"
                  "send song voice1/heard append la\n" // which isn't
                  "store song mixer/scenes 3\n",
                  quits, "Save changes to mixer.zubpat before closing.*"),
              "");
    // No step saved the mixer, so scene 3 is in its file only because Return accepted the
    // question.
    EXPECT_NE(read("set/mixer.zubpat").find(R"("number" : 3)"), std::string::npos);

    fs::create_directories(folder / "stage");
    fs::rename(folder / "set", folder / "stage/tonight");
    write("new.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "v", "text": "voice3"}}]}})");
    // The voices were only parts of the song, so none may be open as a document of its own after
    // the start.
    EXPECT_EQ(run("look voice1\n"
                  "open ~/stage/tonight/song.zubpat\n"
                  "look song\n"
                  "save song\n"
                  "look song\n"
                  "open ~/new.zubpat\n"
                  "look new\n",
                  quits),
              "look voice1: no such document\n");
    // The folder has moved since the song was saved, so equal bytes also show that its place isn't
    // written into it.
    EXPECT_EQ(read("stage/tonight/song.zubpat"), later);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
