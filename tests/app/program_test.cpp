// The whole program on a virtual display: starting, playing, editing by hand, and quitting.
#include "tests/app/support/program.h"
#include "tests/support/ports.h"

#include <gtest/gtest.h>
#include <juce_core/juce_core.h>

#include <csignal>
#include <fstream>
#include <unistd.h>

namespace fs = std::filesystem;

// Starts the built program as a process of its own and judges it from outside: by its windows, its
// log, its exit status and the files it leaves. A test mostly writes a patcher into the temporary
// folder, opens it in a Program, waits for output or a window, sends mouse and key actions to a
// window found by its title, and ends the program or sees it end. Restarts are tested by handing
// the folder of an earlier run to the next one as HOME, so that it finds the same settings.
// Positions in the actions belong to the rectangles in the patchers, so whoever moves a box has to
// move the clicks too.
class ProgramTest : public testing::Test {
protected:
    // A skip in SetUp keeps the test body from running, so a tree without the program reports
    // skipped tests instead of a failure for each attempt to start it.
    void SetUp() override {
        if (!Program::isBuilt())
            GTEST_SKIP() << "the program is not built";
    }

    // The path starts at the current directory, so the tests have to be run from the folder that
    // holds "examples". With "chord" it gives examples/chord.zubpat below that folder.
    static std::string example(const std::string& name) {
        return fs::current_path() / "examples" / (name + ".zubpat");
    }
};

TEST_F(ProgramTest, OpensItsArgumentsAndQuits) {
    // One file that doesn't exist, then something like options, then a second file name behind
    // them. The relative name is looked up in the program's own folder, as the expected message
    // shows.
    Program zub({"missing.zubpat", "-x", "/sms", "8080", "late.zubpat"});
    EXPECT_TRUE(zub.logs("Zub: unable to open " + (zub.folder / "missing.zubpat").string() + "\n"))
        << zub.log;
    // Titles are given as regular expressions: ".*" takes whatever stands before the file name,
    // and the dot in "isn.t" takes the apostrophe, whichever character it is. Return dismisses the
    // notice.
    EXPECT_TRUE(zub.play(".*missing.zubpat isn.t there\\.", "key Return sleep 0.2"));
    // An interrupt from the terminal counts as an orderly end, with status 0.
    EXPECT_EQ(zub.end(SIGINT), 0);
    // Looked up after the end, when the log can't grow any more. A name behind the options must
    // not be tried as a file, not even with an error.
    EXPECT_EQ(zub.log.find("late.zubpat"), std::string::npos) << zub.log;
}

// The desktop hands files to the program that runs: whoever clicks on one sees no terminal.
TEST_F(ProgramTest, TellsInAWindowWhatBecameOfFilesFromTheDesktop) {
    const fs::path folder = fs::temp_directory_path() / ("zub_desktop" + std::to_string(getpid()));
    fs::create_directories(folder / "Evening");
    // The three launches get the same runtime folder, which is how the later ones reach the first.
    // Being new and named after this process, it also keeps them away from a copy that somebody
    // really uses.
    const std::string runtime = "XDG_RUNTIME_DIR=" + folder.string();
    Program running({example("chord")}, {runtime});
    ASSERT_TRUE(running.shows("chord")) << running.log;
    {
        // The failure has to be told twice: in the log and the status of the second launch, for a
        // terminal, and in a window of the program that was already running, for the desktop.
        Program second({"--running", "/nowhere.zubpat"}, {runtime});
        EXPECT_EQ(second.end(0), 1);
        EXPECT_NE(second.log.find("unable to open /nowhere.zubpat: No such file"),
                  std::string::npos)
            << second.log;
        EXPECT_TRUE(running.play("/nowhere.zubpat isn.t there\\.", "key Return sleep 0.2"));
    }
    std::ofstream(folder / "Evening/package-info.json") << R"({"name": "Evening"})";
    // The shell changes into the folder first, so that the names in the archive begin with
    // "Evening/" and not with the path of the temporary folder.
    const std::string zip = "cd " + folder.string() + " && zip -qr Evening.zubpack Evening";
    ASSERT_EQ(std::system(zip.c_str()), 0);
    // The path exists this time, so the launch that hands it over ends with 0, where the one for
    // /nowhere.zubpat ended with 1.
    Program third({"--running", folder / "Evening.zubpack"}, {runtime});
    EXPECT_EQ(third.end(0), 0);
    EXPECT_TRUE(
        running.play("The package Evening.zubpack is installed\\.", "key Return sleep 0.2"));
    // Looked for in the folder of the first program, not of the third: the running one did the
    // installing, and the later launch merely passed the path on.
    EXPECT_TRUE(fs::exists(running.folder / "Documents/Zub 8/Packages/Evening/package-info.json"));
    EXPECT_EQ(running.end(SIGTERM), 0);
    fs::remove_all(folder);
}

TEST_F(ProgramTest, EndsWhenItCanShowNothing) {
    {
        // A display name that leads nowhere. The program has to give up by itself with status 1,
        // as no signal is passed to end it.
        Program blind({example("counter")}, {"DISPLAY=nowhere"});
        EXPECT_EQ(blind.end(0), 1);
        EXPECT_NE(blind.log.find("there is no display"), std::string::npos) << blind.log;
    }
    const fs::path cut =
        fs::temp_directory_path() / ("zub_cut" + std::to_string(getpid()) + ".zubpat");
    // The text breaks off inside a string, after "comm and before its closing quote, which is why
    // the expected message speaks of a missing quote.
    std::ofstream(cut) << R"({"patcher": {"boxes": [{"box": {"zubclass": "comm)";
    Program zub({cut});
    // The damaged file was the only thing to open, so no window is left to wait for, and the
    // program ends by itself with 1.
    EXPECT_EQ(zub.end(0), 1);
    EXPECT_NE(zub.log.find("error parsing patcher file " + cut.filename().string() +
                           "\nparsing string, possible missing quote"),
              std::string::npos)
        << zub.log;
    fs::remove(cut);
}

TEST_F(ProgramTest, NamesAMissingObjectOnce) {
    const fs::path file =
        fs::temp_directory_path() / ("zub_missing" + std::to_string(getpid()) + ".zubpat");
    // Two ways to name an unknown object: "smooth" is the text of an ordinary object box, while
    // "warpslider" is the class of the box itself. They are reported in different words, as the
    // comparison below shows.
    std::ofstream(file) << R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "text": "smooth 5"}}, {"box": {"zubclass": "warpslider"}}]}})";
    Program zub({file});
    // Waits for the later of the two messages, so that both are there before the program is ended.
    EXPECT_TRUE(zub.logs("warpslider: no such object\n")) << zub.log;
    EXPECT_EQ(zub.end(SIGTERM), 0);
    // Compared as a whole and not searched, so a message that came twice would fail here.
    EXPECT_EQ(zub.patcherLog(), "newobj: smooth: No such object\nwarpslider: no such object\n");
    fs::remove(file);
}

TEST_F(ProgramTest, PlaysTheExamples) {
    const struct {
        // The log is everything that the example prints when it is opened. In "harmony" the voice
        // 72 gives a bass of 72 - 12 = 60 and a fifth of 72 + 7 = 79.
        const char* name;
        const char* log;
    } examples[] = {
        {"counter", "count: 1\ncount: 2\ncount: 3\ncount: 4\n"
                    "count: 5\ncount: 6\ncount: 7\ncount: 8\n"},
        {"chord", "chord: 60 64 67\n"},
        {"melody", "note: 60\nnote: 62\nnote: 64\nnote: 60\nnote: 64\nnote: 60\nnote: 64\n"},
        {"channels", "other: 5 64 90\ndrums: 36 127\npiano: 60 100\n"},
        {"harmony", "bass: 60\nfifth: 79\nvoice: 72\n"},
    };
    for (const auto& each : examples) {
        SCOPED_TRACE(each.name);
        Program zub({example(each.name)});
        // Waits until the expected lines are there. This alone would let further lines pass, so
        // the whole output is compared after the end: a "count: 9" from the counter would fail
        // there.
        EXPECT_TRUE(zub.logs(each.log)) << zub.log;
        EXPECT_EQ(zub.end(SIGTERM), 0);
        EXPECT_EQ(zub.patcherLog(), each.log);
    }
}

TEST_F(ProgramTest, LetsPeoplePlayTheExamples) {
    const struct {
        // "begins" is output that shows the example has started, and "log" is what the actions
        // must add. In "chord" the number starts at 60: dragging it from 173 up to 168 adds 5, so
        // 65 69 72 follows, and typing 72 gives 72 76 79. In "harmony" the left end of the slider
        // is 0, hence 0 - 12 = -12 and 0 + 7 = 7.
        const char *name, *begins, *actions, *log;
    } examples[] = {
        {"counter", "count: 8\n", "mousemove 52 146 click 1", "count: 1\ncount: 2\n"}, // toggle
        {"chord", "chord: ", "mousemove 52 134 click 1", "chord: 60 64 67\n"},         // button
        {"chord", "chord: ", "mousemove 70 173 mousedown 1 mousemove 70 168 mouseup 1",
         "chord: 65 69 72\n"}, // a number is dragged
        {"chord", "chord: ", "mousemove 70 173 click 1 key 7 key 2 key Return",
         "chord: 72 76 79\n"},                                                         // and typed
        {"melody", "note: 60\nnote: 64\n", "mousemove 137 209 click 1", "note: 62\n"}, // message
        {"channels", "piano: ", "mousemove 200 183 click 1", "drums: 36 127\n"},
        {"harmony", "voice: ", "mousemove 50 132 click 1", // the left end of the slider
         "bass: -12\nfifth: 7\nvoice: 0\n"},
    };
    for (const auto& each : examples) {
        // The actions are part of the trace because "chord" stands in the table three times, and
        // its name alone wouldn't tell which row failed.
        SCOPED_TRACE(std::string(each.name) + ": " + each.actions);
        Program zub({example(each.name)});
        ASSERT_TRUE(zub.logs(each.begins)) << zub.log;
        // Without this, output from the start could pass for the answer: "chord: 60 64 67" is
        // printed on opening and is also what the click on the button must give.
        zub.log.clear();
        ASSERT_TRUE(zub.play(each.name, each.actions));
        EXPECT_TRUE(zub.logs(each.log)) << zub.log;
    }
}

// Reads the file as it is, line ends included. A file that can't be opened gives an empty string,
// so a search in it finds nothing and a test for some text fails instead of crashing.
static std::string contents_of(const fs::path& file) {
    std::ifstream in(file);
    return {std::istreambuf_iterator<char>(in), {}};
}

// A counter is built in an empty patcher with mouse and keys alone, played, taken apart by undo,
// put together again, saved and opened.
TEST_F(ProgramTest, IsWorkedWithByHand) {
    const fs::path file =
        fs::temp_directory_path() / ("zub_built" + std::to_string(getpid()) + ".zubpat");
    // The rectangle fixes the window's place and size, on which the positions below rely. There
    // are no boxes yet, so what is saved later was made by hand.
    std::ofstream(file) << R"({"patcher": {"fileversion": 1, "rect": [100, 100, 500, 400],
        "boxes": [], "lines": []}})";
    // Unsaved changes put an asterisk before the title. It is escaped because titles are matched
    // as regular expressions.
    const std::string window = file.stem(), changed = "\\*" + window;
    // Ctrl+E switches between editing and playing, so the same keys serve for both directions and
    // their order matters. The toggle is made at 60 60, and 72 72 lies inside it.
    const std::string lock = "key ctrl+e sleep 0.2 ", toggle = "mousemove 72 72 click 1 sleep 0.2 ";
    // A double click on an empty place opens a new box, the keys fill it, and Return finishes it.
    // The click goes 11 below y, the middle of a box 22 high: box(110, ...) clicks at 121 and
    // gives a box from 110 to 132, where the cords below expect its edges.
    const auto box = [](int y, const std::string& keys) {
        return "mousemove 300 300 sleep 0.5 mousemove 65 " + std::to_string(y + 11) +
               " sleep 0.1 click --repeat 2 --delay 50 1 sleep 0.3 key --delay 30 " + keys +
               " Return sleep 0.3 ";
    };
    // Drags from an outlet at the lower edge of one box to an inlet at the upper edge of another.
    // The stop at 200 200 makes it a real drag, with a move while the button is held, before the
    // pointer reaches its goal.
    const auto cord = [](const char* from, const char* to) {
        return std::string("mousemove ") + from + " sleep 0.1 mousedown 1 mousemove 200 200 " +
               "mousemove " + to + " sleep 0.1 mouseup 1 sleep 0.2 ";
    };
    // Strings the same action together n times, so that one call of play sends them all. Zero
    // gives an empty string.
    const auto times = [](int n, const std::string& action) {
        std::string all;
        for (int i = 0; i < n; ++i)
            all += action;
        return all;
    };
    std::string built;
    {
        Program zub({file});
        // A patcher from a file opens for playing, so the switch to editing comes first, and the
        // key t then makes a toggle at the pointer. From here on the title has its asterisk, which
        // is why the next calls look for the changed one.
        ASSERT_TRUE(zub.play(window, "mousemove 300 300 click 1 sleep 0.2 " + lock +
                                         "mousemove 60 60 sleep 0.1 key t sleep 0.3"));
        // From top to bottom: a clock of 50 milliseconds, a stored number that starts at 1, an
        // adder of 1, and the printer.
        ASSERT_TRUE(zub.play(changed, box(110, "m e t r o space 5 0") + box(160, "i n t space 1") +
                                          box(210, "plus space 1") +
                                          box(260, "p r i n t space c o u n t")));
        // The first four cords make a chain downwards. The last goes from the adder back to the
        // right inlet of the stored number, and this makes it count: the clock sends out 1, the
        // adder makes 2, which is printed and stored, and the next tick makes 3. So the log begins
        // with 2. Editing is switched off before the toggle is clicked, or the click wouldn't
        // start the clock.
        ASSERT_TRUE(zub.play(changed, cord("70 84", "70 110") + cord("70 132", "70 160") +
                                          cord("70 182", "70 210") + cord("70 232", "70 260") +
                                          cord("70 232", "92 160") + lock + toggle));
        EXPECT_TRUE(zub.logs("count: 2\ncount: 3\ncount: 4\n")) << zub.log;
        // The clock is stopped and editing switched on again before saving, because the undo steps
        // below work on a patcher that is being edited.
        ASSERT_TRUE(zub.play(changed, toggle + lock + "key ctrl+s sleep 0.5"));
        ASSERT_TRUE(zub.shows(window));
        // Kept to compare with what undoing and redoing everything leaves in the file.
        built = contents_of(file);

        // Five boxes and five cords were made, so twenty steps back are more than enough. The
        // surplus ones must do nothing.
        ASSERT_TRUE(zub.play(window, times(20, "key ctrl+z sleep 0.05 ") + "key ctrl+s sleep 0.5"));
        ASSERT_TRUE(zub.shows(window));
        // Each box in a file has a "zubclass", so none in the saved text means that no box is
        // left.
        EXPECT_EQ(contents_of(file).find("zubclass"), std::string::npos);
        ASSERT_TRUE(
            zub.play(window, times(20, "key ctrl+shift+z sleep 0.05 ") + "key ctrl+s sleep 0.5"));
        ASSERT_TRUE(zub.shows(window));
        // The same text to the last character: redo must bring back places, order and cords, and
        // not just something that plays alike.
        EXPECT_EQ(contents_of(file), built);
        // All is saved, so closing asks nothing, and the program ends with its last window.
        ASSERT_TRUE(zub.close(window));
        EXPECT_EQ(zub.end(0), 0);
    }
    Program again({file});
    // No switch to playing is needed here, as a file opens that way. The count starts at 2 again
    // because the stored number begins with the 1 written in its box, not with the value it had
    // reached.
    ASSERT_TRUE(again.play(window, toggle));
    EXPECT_TRUE(again.logs("count: 2\ncount: 3\n")) << again.log;
    fs::remove(file);
}

TEST_F(ProgramTest, TakesBoxesFromAnother) {
    // Stays alive until the end of the test: on X11 copied data is fetched from the program that
    // owns the selection, so the source must still run when the other one pastes.
    Program source({example("counter")});
    ASSERT_TRUE(source.logs("count: 8\n")) << source.log;
    // The click in an empty place gives the window the keys. Then editing is switched on,
    // everything selected and copied.
    ASSERT_TRUE(
        source.play("counter", "mousemove 350 10 click 1 key ctrl+e key ctrl+a key ctrl+c"));
    Program zub({});
    // A new patcher starts in editing, so pasting comes first, and Ctrl+E then switches to playing
    // for the click on the toggle.
    ASSERT_TRUE(zub.play("Untitled1", "mousemove 350 10 click 1 key ctrl+v key ctrl+e"));
    // The boxes keep their places when they are pasted: 52 146 is where the toggle of the example
    // itself is clicked.
    ASSERT_TRUE(zub.play("\\*Untitled1", "mousemove 52 146 click 1")); // the toggle
    EXPECT_TRUE(zub.logs("count: 1\n")) << zub.log;
}

TEST_F(ProgramTest, QuitsWithItsLastWindow) {
    Program untitled({});
    // The Preferences have no menus: nobody could open a patcher from there.
    ASSERT_TRUE(untitled.play("Untitled1", "mousemove 350 10 click 1 key ctrl+comma"));
    ASSERT_TRUE(untitled.shows("Preferences"));
    // The Preferences are still open at this point and must not keep the program running, so it
    // has to end without a signal.
    ASSERT_TRUE(untitled.close("Untitled1"));
    EXPECT_EQ(untitled.end(0), 0) << untitled.log;

    // With two patchers the first closing must not end anything, which the click in the second one
    // proves.
    Program zub({example("counter"), example("chord")});
    ASSERT_TRUE(zub.close("counter"));
    // The second patcher prints once when it opens. That line has to arrive before the log is
    // cleared, or it could come late and pass for the answer to the click.
    ASSERT_TRUE(zub.logs("chord: "));
    zub.log.clear();
    ASSERT_TRUE(zub.play("chord", "mousemove 52 134 click 1"));
    EXPECT_TRUE(zub.logs("chord: ")) << zub.log;
    ASSERT_TRUE(zub.close("chord"));
    EXPECT_EQ(zub.end(0), 0);
    EXPECT_NE(zub.log.find("Zub is quitting\n"), std::string::npos) << zub.log;
}

TEST_F(ProgramTest, QuitsWhenAPatcherTellsItTo) {
    const fs::path file =
        fs::temp_directory_path() / ("zub_quits" + std::to_string(getpid()) + ".txt");
    // A text file of messages, opened like a patcher. The second line tells the program to quit
    // while the counter has its window open.
    std::ofstream(file) << "zub v2;\nzub quit;\n";
    Program zub({example("counter"), file});
    // Nothing is sent here: the status 0 has to come from the message in the file.
    EXPECT_EQ(zub.end(0), 0);
    EXPECT_NE(zub.log.find("Zub is quitting\n"), std::string::npos) << zub.log;
    fs::remove(file);
}

TEST_F(ProgramTest, FreesItsPatchersWhenItEnds) {
    const fs::path folder = fs::temp_directory_path() / ("zub_ends" + std::to_string(getpid()));
    fs::create_directory(folder);
    // Writes a file into the folder and returns its path as a string, the form in which the list
    // of arguments below is built.
    const auto write = [&](const char* name, const char* text) {
        std::ofstream(folder / name) << text;
        return (folder / name).string();
    };
    // Both objects are connected to the same printer: one bangs when the patcher is loaded, the
    // other when it is freed. A run that frees its patcher therefore prints "banged: bang" twice.
    const std::string patcher = write("ends.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "obj-1", "text": "loadbang"}},
        {"box": {"zubclass": "newobj", "id": "obj-2", "text": "freebang"}},
        {"box": {"zubclass": "newobj", "id": "obj-3", "text": "print banged"}}],
        "lines": [{"patchline": {"source": ["obj-1", 0], "destination": ["obj-3", 0]}},
                  {"patchline": {"source": ["obj-2", 0], "destination": ["obj-3", 0]}}]}})");
    const std::string quit = write("quit.txt", "zub v2;\nzub quit;\n");
    // Once the message file makes the program quit, and once a signal does. Both ways have to free
    // the patchers.
    for (const bool asked : {true, false}) {
        SCOPED_TRACE(asked ? "asked" : "by a signal");
        Program zub(asked ? std::vector{patcher, quit} : std::vector{patcher});
        EXPECT_TRUE(zub.logs("banged: bang\n")) << zub.log;
        EXPECT_EQ(zub.end(asked ? 0 : SIGTERM), 0);
        // Looks for a second line behind the start of the first. If there is no first one, npos +
        // 1 wraps to 0, the search runs over the whole log, finds nothing again, and the check
        // fails as it should.
        EXPECT_NE(zub.log.find("banged: bang\n", zub.log.find("banged: bang\n") + 1),
                  std::string::npos)
            << zub.log;
    }
    fs::remove_all(folder);
}

TEST_F(ProgramTest, SearchesTheFoldersOfEarlierRuns) {
    const fs::path folder = fs::temp_directory_path() / ("zub_sounds" + std::to_string(getpid()));
    fs::create_directory(folder);
    // This patcher lies where the program has no reason to look. Its printed "found" is the sign
    // that another patcher got it by name.
    std::ofstream(folder / "ours.zubpat") << R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "obj-1", "text": "loadbang"}},
        {"box": {"zubclass": "newobj", "id": "obj-2", "text": "print found"}}],
        "lines": [{"patchline": {"source": ["obj-1", 0], "destination": ["obj-2", 0]}}]}})";
    const fs::path file = folder.string() + ".txt", user = folder.string() + ".zubpat";
    // The message adds the folder to the search path. It is given to the first run only, so the
    // second has to know the folder from its settings.
    std::ofstream(file) << "zub v2;\nzub setsearchpath 7 " + folder.string() + " Ours;\n";
    std::ofstream(user) << R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "text": "ours"}}]}})";
    Program first({example("chord"), file});
    ASSERT_TRUE(first.logs("chord: ")) << first.log;
    // The first run has to be over before the next one starts with the same home.
    EXPECT_EQ(first.end(SIGTERM), 0);
    // The patcher names "ours" without a path, and its own folder holds no such file, so the
    // object can come from nowhere but the remembered search path.
    Program next({user}, {"HOME=" + first.folder.string()});
    EXPECT_TRUE(next.logs("found: bang\n")) << next.log;
    for (const fs::path& each : {folder, file, user})
        fs::remove_all(each);
}

// And brings them back when it is started again.
TEST_F(ProgramTest, KeepsUnsavedEditsWhenItHasToEnd) {
    const fs::path file =
        fs::temp_directory_path() / ("zub_edited" + std::to_string(getpid()) + ".zubpat");
    // On loading, the message "dirty 1" goes to thispatcher, which marks the patcher as changed,
    // and to the printer, which tells the test so. An unsaved edit is there without a click or a
    // key.
    std::ofstream(file) << R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "obj-1", "text": "loadbang"}},
        {"box": {"zubclass": "message", "id": "obj-2", "text": "dirty 1"}},
        {"box": {"zubclass": "newobj", "id": "obj-3", "text": "thispatcher"}},
        {"box": {"zubclass": "newobj", "id": "obj-4", "text": "print edited"}}],
        "lines": [{"patchline": {"source": ["obj-1", 0], "destination": ["obj-2", 0]}},
                  {"patchline": {"source": ["obj-2", 0], "destination": ["obj-3", 0]}},
                  {"patchline": {"source": ["obj-2", 0], "destination": ["obj-4", 0]}}]}})";
    for (const bool lost : {true, false}) {
        SCOPED_TRACE(lost ? "the display is lost" : "a signal ends it");
        // A display for this run alone, so that ending it takes nothing from other tests. It is
        // declared before the program and so outlives it when the scope is left.
        TestDisplay display;
        Program zub({file}, {"DISPLAY=" + display.name});
        ASSERT_TRUE(zub.logs("edited: dirty 1\n")) << zub.log;
        if (lost)
            display.end();
        // When the display is lost, no signal is sent: the program has to notice by itself, and
        // still end in order with 0.
        EXPECT_EQ(zub.end(lost ? 0 : SIGTERM), 0);
        EXPECT_NE(zub.log.find("Zub is quitting\n"), std::string::npos) << zub.log;

        const fs::path kept = zub.folder / ".config/Velloc/Zub 8/Settings/Recovered Edits";
        ASSERT_TRUE(fs::is_directory(kept));
        // The texts of all kept files are joined, because the edits may be kept once and no more,
        // in whichever file. A second find behind the first one shows a copy too many.
        std::string texts;
        for (const auto& each : fs::directory_iterator(kept))
            texts += contents_of(each);
        const size_t box = texts.find("\"print edited\"");
        EXPECT_NE(box, std::string::npos);
        EXPECT_EQ(texts.find("\"print edited\"", box + 1), std::string::npos) << "kept twice";

        Program next({example("chord")}, {"HOME=" + zub.folder.string()});
        // The question mark is escaped, or it would make the letter before it optional and the
        // pattern would end without it.
        ASSERT_TRUE(next.play("Zub was closed before all was saved. Bring back what was open\\?",
                              "key Return sleep 0.2"));
        // Brought back with the asterisk: the edits are there again but still unsaved. The file
        // named at the start opens beside it.
        EXPECT_TRUE(next.shows("\\*" + file.stem().string())) << next.log;
        EXPECT_TRUE(next.shows("chord"));
    }
    fs::remove(file);
}

// But for files that are gone, and what comes with the program.
TEST_F(ProgramTest, OpensAgainWhatWasOpenWhenItQuit) {
    const fs::path folder = fs::temp_directory_path() / ("zub_again" + std::to_string(getpid()));
    fs::create_directory(folder);
    std::vector<std::string> files;
    // Each patcher prints its own name on loading, so the log tells which were opened and in what
    // order. emplace_back returns the stored path, which is the one written to.
    for (const char* const name : {"verse", "chorus", "gone"})
        std::ofstream(files.emplace_back(folder / (std::string(name) + ".zubpat")))
            << R"({"patcher": {"fileversion": 1, "rect": [100, 100, 300, 200], "boxes": [
                {"box": {"zubclass": "newobj", "id": "obj-1", "text": "loadbang"}},
                {"box": {"zubclass": "newobj", "id": "obj-2", "text": "print )"
            << name << R"("}}],
                "lines": [{"patchline": {"source": ["obj-1", 0], "destination": ["obj-2", 0]}}]}})";
    // The program lies in a folder beside the running test, found by the link to its own
    // executable, so this doesn't depend on the current directory.
    const fs::path program = fs::read_symlink("/proc/self/exe").parent_path() / "program";
    // Put in front, so that "gone" stays the last one: the file removed after the quit is
    // files.back().
    files.insert(files.begin(), program / "Zub 8.app/Contents/Resources/resources/packages/Zub/"
                                          "lessons/tune/tune-start.zubpat");
    Program first(files);
    const std::string home = "HOME=" + first.folder.string();
    const fs::path settings = first.folder / ".config/Velloc/Zub 8/Settings";
    ASSERT_TRUE(first.shows("tune-start")) << first.log;
    ASSERT_TRUE(first.play("gone", "mousemove 200 150 click 1 sleep 0.2 key ctrl+n"));
    // Makes a toggle in the new patcher, so that quitting has to ask about it.
    ASSERT_TRUE(first.play("Untitled1", "mousemove 60 60 sleep 0.2 key t sleep 0.3"));
    ASSERT_TRUE(first.play("\\*Untitled1", "key ctrl+q"));
    ASSERT_TRUE(first.play("Save changes to Untitled1 before closing\\?", "key Return"));
    // The patcher had no file until now. It gets its name while the program is already quitting,
    // and must still be remembered by it.
    ASSERT_TRUE(first.play("Save As", "key n e w Return"));
    EXPECT_EQ(first.end(0), 0);
    const std::string kept = contents_of(settings / "Recovered Edits/open.json");
    EXPECT_NE(kept.find("chorus.zubpat"), std::string::npos) << kept;
    // A lesson that comes with the program was open as well but isn't noted for the next start.
    EXPECT_EQ(kept.find("tune-start"), std::string::npos) << kept;
    // Removed after the quit, so the list still names it and the next start has to cope with that.
    fs::remove(files.back());
    {
        Program again({}, {home});
        ASSERT_TRUE(again.shows("chorus")) << again.log;
        EXPECT_TRUE(again.shows("new")) << again.log; // by the name that it got as Zub quit
        EXPECT_EQ(again.end(SIGTERM), 0);
        // Exactly these two lines, in the order in which they were opened: "gone" isn't there, and
        // nothing complains about it. The patcher "new" has just a toggle and prints nothing.
        EXPECT_EQ(again.patcherLog(), "verse: bang\nchorus: bang\n");
    }
    {
        Program other({example("chord")}, {home}); // only what it was told to open
        ASSERT_TRUE(other.logs("chord: ")) << other.log;
        EXPECT_EQ(other.end(SIGTERM), 0);
        EXPECT_EQ(other.patcherLog(), "chord: 60 64 67\n");
    }
    // Written between two runs, while no program can overwrite it. With "restorewindows" at 0 the
    // next start gives an empty patcher and loads none of the old ones.
    std::ofstream(settings / "zubpreferences.zubpref")
        << R"({"preferences": {"zubatstartup": 0, "startuptour": 0, "restorewindows": 0}})";
    Program unwanted({}, {home});
    EXPECT_TRUE(unwanted.shows("Untitled1")) << unwanted.log;
    EXPECT_EQ(unwanted.end(SIGTERM), 0);
    EXPECT_EQ(unwanted.patcherLog(), "");
    fs::remove_all(folder);
}

// Whatever it asked or did when it was killed. Nothing but its log holds a patcher without a file.
TEST_F(ProgramTest, OffersWhatWasOpenUntilSomebodyDecides) {
    const std::string question = "Zub ended unexpectedly. Bring back what was open\\?",
                      edited = "\\*Untitled1";
    Program zub({});
    const std::string home = "HOME=" + zub.folder.string();
    const fs::path kept = zub.folder / ".config/Velloc/Zub 8/Settings/Recovered Edits";
    // Whether some kept file of that kind contains the text. It reads the folder anew at each
    // call, as the program goes on writing there.
    const auto holds = [&](const char* suffix, const char* text) {
        for (const auto& each : fs::directory_iterator(kept))
            if (each.path().extension() == suffix &&
                contents_of(each.path()).find(text) != std::string::npos)
                return true;
        return false;
    };
    // Adds a toggle and asks to quit. The question about saving is left open, so the kill comes
    // while the program waits for an answer.
    ASSERT_TRUE(zub.play("Untitled1", "mousemove 100 100 click 1 sleep 0.2 key t sleep 0.2 "
                                      "key ctrl+q sleep 0.2"));
    ASSERT_TRUE(zub.shows("Save changes to Untitled1 before closing\\?"));
    // Up to 200 rounds of 0.1 seconds, 20 seconds in all, until both are on disk: the log with the
    // new toggle and the list that refers to a log. Killed earlier, the program would leave
    // nothing to bring back.
    for (int i = 0; i < 200 && !(holds(".log", "toggle") && holds(".list", "logfilename")); ++i)
        usleep(100'000);
    // SIGKILL can't be caught, so nothing is written at the end. What the next start finds was
    // stored while the program ran.
    zub.end(SIGKILL);
    {
        // Killed while its question is open: that is no answer, so the next start has to ask
        // again.
        Program killed({}, {home});
        ASSERT_TRUE(killed.shows(question)) << killed.log;
        killed.end(SIGKILL);
        Program postponed({}, {home});
        // Escape puts the decision off. An empty patcher opens, and what was kept must stay for
        // the starts below.
        ASSERT_TRUE(postponed.play(question, "key Escape sleep 0.2"));
        EXPECT_TRUE(postponed.shows("Untitled1"));
        postponed.end(SIGKILL);
    }
    // Gathered first and removed afterwards, since changing a folder during a walk through it
    // leaves open what the walk still shows. The logs stay and have to be enough.
    std::vector<fs::path> lists; // as when they couldn't be written
    for (const auto& each : fs::directory_iterator(kept))
        if (each.path().extension() == ".list")
            lists.push_back(each.path());
    for (const fs::path& each : lists)
        fs::remove(each);
    // Twice, because bringing the patcher back must not use up what is kept: after another kill it
    // is offered once more.
    for (int i = 0; i < 2; ++i) {
        Program next({}, {home});
        ASSERT_TRUE(next.play(question, "key Return sleep 0.2")) << i;
        EXPECT_TRUE(next.shows(edited)) << next.log;
        next.end(SIGKILL);
    }
}

// Waits for a file with that text.
static fs::path find_file(const fs::path& folder, const std::string& suffix,
                          const std::string& text) {
    // Looks through the folder and all below it up to 200 times, with 0.1 seconds after each
    // round, so it gives up after about 20 seconds. It returns the first match, or an empty path,
    // which callers have to check.
    for (int i = 0; i < 200; ++i, usleep(100'000))
        for (const auto& each : fs::recursive_directory_iterator(folder))
            if (each.path().extension() == suffix &&
                contents_of(each.path()).find(text) != std::string::npos)
                return each.path();
    return {};
}

// A patcher builds it by a message, and is gone then. Empty when that failed.
static fs::path build_collective(Program& zub, const fs::path& patcher) {
    // The click meets the message that write_builder puts at 10 10, 120 wide and 22 high. The
    // second step is tried only if the first one worked.
    const bool built = zub.play(patcher.stem(), "mousemove 40 20 click 1 sleep 0.2") &&
                       zub.play("Save As", "key s e t Return");
    // The text sought is that of the builder's own message, so a match shows that the patcher was
    // packed into the file, and not just that a file of this kind exists.
    const fs::path made = built ? find_file(zub.folder, ".zbf", "dependency build") : fs::path();
    EXPECT_EQ(zub.end(SIGTERM), 0);
    // With the patcher gone, whatever opens later under its name comes from the collective.
    fs::remove(patcher);
    return made;
}

static fs::path write_builder(const std::string& name, const std::string& boxes = "",
                              const std::string& cords = "") {
    // The process number ends the file's name and so becomes part of the window's title, which
    // callers get by stem().
    const fs::path file = fs::temp_directory_path() / (name + std::to_string(getpid()) + ".zubpat");
    // The extra boxes and cords are inserted behind the last entry of their lists, so each has to
    // begin with a comma. The empty defaults leave valid JSON with one message and one object.
    std::ofstream(file)
        << R"({"patcher": {"fileversion": 1, "rect": [100, 100, 300, 200], "boxes": [
        {"box": {"zubclass": "message", "id": "obj-1", "text": "dependency build",
                 "patching_rect": [10, 10, 120, 22]}},
        {"box": {"zubclass": "newobj", "id": "obj-2", "text": "thispatcher"}})"
        << boxes << R"(], "lines": [
        {"patchline": {"source": ["obj-1", 0], "destination": ["obj-2", 0]}})"
        << cords << "]}}";
    return file;
}

// One plays it, stores something there, and goes on with it each time after the program was killed.
TEST_F(ProgramTest, BringsCollectivesBack) {
    const fs::path file = write_builder("zub_packed", R"(,
        {"box": {"zubclass": "preset", "id": "obj-3", "patching_rect": [10, 50, 100, 40]}},
        {"box": {"zubclass": "toggle", "id": "obj-4", "patching_rect": [10, 100, 24, 24]}},
        {"box": {"zubclass": "newobj", "id": "obj-5", "text": "print slot"}},
        {"box": {"zubclass": "newobj", "id": "obj-6", "text": "print switch"}})",
                                        R"(,
        {"patchline": {"source": ["obj-3", 1], "destination": ["obj-5", 0]}},
        {"patchline": {"source": ["obj-4", 0], "destination": ["obj-6", 0]}})");
    const std::string name = file.stem();
    Program zub({file});
    const fs::path collective = build_collective(zub, file);
    ASSERT_FALSE(collective.empty()) << zub.log;

    const std::string home = "HOME=" + zub.folder.string();
    Program packed({collective}, {home});
    ASSERT_TRUE(packed.shows(name)) << packed.log;
    // Waits until the list names the collective. Before that, a kill would leave nothing to offer.
    EXPECT_FALSE(find_file(zub.folder, ".list", collective.filename()).empty());
    // The toggle lies at 10 100 and is 24 wide and high, so 22 112 is its middle. The two seconds
    // leave time to store the new state before the kill.
    ASSERT_TRUE(packed.play(name, "mousemove 22 112 click 1 sleep 2"));
    EXPECT_TRUE(packed.logs("switch: 1\n")) << packed.log;
    packed.end(SIGKILL);
    // A newer time makes the collective count as another one than that which was played. The
    // stored state must not be applied to it.
    fs::last_write_time(collective, fs::file_time_type::clock::now()); // as if built anew
    Program anew({}, {home});
    ASSERT_TRUE(anew.play("Zub ended unexpectedly. Bring back what was open\\?", "key Return"));
    ASSERT_TRUE(anew.play("^" + name, "mousemove 22 112 click 1 sleep 2")) << anew.log;
    // The toggle was left on, yet the click turns it on again: it started from 0, without the old
    // state. A "switch: 0" would mean that the state had been brought back.
    EXPECT_TRUE(anew.logs("switch: 1\n")) << anew.log;
    EXPECT_EQ(anew.log.find("switch: 0"), std::string::npos);
    anew.end(SIGKILL);
    Program played({}, {home});
    ASSERT_TRUE(played.play("Zub ended unexpectedly. Bring back what was open\\?", "key Return"));
    ASSERT_TRUE(played.play("^" + name, "mousemove 22 112 click 1 sleep 1")) << played.log;
    // This time the collective is unchanged, so the toggle comes back as on, and the same click
    // turns it off.
    EXPECT_TRUE(played.logs("switch: 0\n")) << played.log;
    // A click with Shift stores a preset. The point is 8 right of and 8 below the corner of the
    // preset box at 10 50, in its first slot.
    ASSERT_TRUE(played.play(name, "keydown shift mousemove 18 58 click 1 keyup shift sleep 2"));
    EXPECT_TRUE(played.shows("\\*" + name)) << played.log;
    played.end(SIGKILL);
    Program next({}, {home});
    ASSERT_TRUE(next.play("Zub ended unexpectedly. Bring back what was open\\?", "key Return"));
    EXPECT_TRUE(next.shows("\\*" + name)) << next.log;
    // The same slot as before, 26 lower because the notice takes room above the patcher. A plain
    // click recalls it, and "slot: 1" shows that the stored preset survived the kill.
    EXPECT_TRUE(next.play("\\*" + name, "mousemove 18 84 click 1")); // below the notice
    EXPECT_TRUE(next.logs("slot: 1\n")) << next.log;
    next.end(SIGTERM);
}

// A program of that name which holds it opens nothing else, and ends with its window.
TEST_F(ProgramTest, IsNothingButItsCollective) {
    const fs::path file = write_builder("zub_alone");
    const std::string name = file.stem();
    Program zub({file});
    const fs::path collective = build_collective(zub, file);
    ASSERT_FALSE(collective.empty()) << zub.log;

    // The executable lies in Contents/Linux of the bundle, so three steps up give the bundle. The
    // new folder is placed beside the bundle's own, which keeps it on the same file system, as
    // hard links need.
    const fs::path bundle = Program::getFile().parent_path().parent_path().parent_path(),
                   folder = bundle.parent_path().string() + "-" + std::to_string(getpid()),
                   copy = folder / "Evening.app/Contents";
    fs::create_directories(folder);
    // Links the files instead of copying them. They share their contents with the real bundle, so
    // nothing here may write into one that exists; adding files is fine. The closing quote is
    // added where the command is run.
    const std::string link = "cp -al '" + bundle.string() + "' '" + copy.parent_path().string();
    ASSERT_EQ(std::system((link + "'").c_str()), 0);
    // The collective has the name of the bundle, Evening, and lies in its resources. This is what
    // makes the program take it as its own.
    fs::copy_file(collective, copy / "Resources/Evening.zbf");
    {
        // Started from the copied bundle and without arguments. A further window, such as an empty
        // patcher, would keep it from ending when this one is closed.
        Program alone({}, {}, copy / "Linux/zub");
        ASSERT_TRUE(alone.close(name)) << alone.log;
        EXPECT_EQ(alone.end(0), 0) << alone.log;
    }
    fs::remove_all(folder);
}

// As on a disk that isn't connected at the next start.
TEST_F(ProgramTest, KeepsEditsUntilTheirFileIsThere) {
    const fs::path file =
        fs::temp_directory_path() / ("zub_away" + std::to_string(getpid()) + ".zubpat");
    const fs::path away = file.string() + ".away";
    std::ofstream(file) << R"({"patcher": {"fileversion": 1, "rect": [100, 100, 300, 200],
        "boxes": []}})";
    const std::string name = file.stem(), edited = "\\*" + name,
                      question = "Zub was closed before all was saved. Bring back what was open\\?";
    Program zub({file});
    ASSERT_TRUE(zub.play(name, "mousemove 200 150 click 1 sleep 0.2 key ctrl+e sleep 0.2 "
                               "mousemove 60 60 sleep 0.1 key t sleep 0.3"));
    ASSERT_TRUE(zub.shows(edited)) << zub.log;
    EXPECT_EQ(zub.end(SIGTERM), 0);

    const std::string home = "HOME=" + zub.folder.string();
    fs::rename(file, away);
    // Accepts the offer while the file is away. The other patcher has to open all the same, and
    // the edits must not be used up by an answer that couldn't be carried out.
    Program without({example("chord")}, {home});
    ASSERT_TRUE(without.play(question, "key Return sleep 0.2"));
    EXPECT_TRUE(without.shows("chord")) << without.log;
    EXPECT_EQ(without.end(SIGTERM), 0);

    fs::rename(away, file);
    Program with({}, {home});
    // The file is back under its old name, and the question must come again, with the edits behind
    // it.
    ASSERT_TRUE(with.play(question, "key Return sleep 0.2"));
    EXPECT_TRUE(with.shows(edited)) << with.log;
    with.end(SIGTERM);
    fs::remove(file);
}

TEST_F(ProgramTest, KeepsWhatIsTypedInABox) {
    const fs::path file =
        fs::temp_directory_path() / ("zub_comment" + std::to_string(getpid()) + ".zubpat");
    std::ofstream(file) << R"({"patcher": {"fileversion": 1, "rect": [100, 100, 300, 200],
        "boxes": [{"box": {"zubclass": "comment", "id": "obj-1", "text": "old",
            "patching_rect": [20, 20, 100, 22]}}]}})";
    Program zub({file});
    const std::string window = file.stem();
    // The double click opens the text of the comment, and Ctrl+A makes the typing replace "old".
    // No Return follows, so the signal arrives while the text is still being typed.
    ASSERT_TRUE(zub.play(window, "mousemove 200 150 click 1 sleep 0.2 key ctrl+e sleep 0.2 "
                                 "mousemove 60 30 click --repeat 2 --delay 50 1 sleep 0.3 "
                                 "key --delay 30 ctrl+a v e r s e sleep 0.2"));
    EXPECT_EQ(zub.end(SIGTERM), 0);
    // Nothing else was changed, so the one document is there because of the unfinished text.
    EXPECT_NE(zub.log.find("the unsaved edits of 1 document are kept"), std::string::npos)
        << zub.log;
    fs::remove(file);
}

// Of a file that holds the whole text of an object, which only its editor shows yet.
TEST_F(ProgramTest, KeepsWhatIsTypedInAnEditor) {
    const fs::path file =
        fs::temp_directory_path() / ("zub_typed" + std::to_string(getpid()) + ".zubpat");
    // The object's whole text belongs in the patcher's file, so saving the text means saving the
    // patcher.
    std::ofstream(file) << R"({"patcher": {"fileversion": 1, "rect": [100, 100, 300, 200],
        "boxes": [{"box": {"zubclass": "newobj", "id": "obj-1", "text": "text",
            "patching_rect": [20, 20, 100, 22]}}]}})";
    Program zub({file});
    const std::string window = file.stem(), editor = "\\*Text";
    // A double click on the object while playing opens its editor, a window of its own with the
    // title "Text".
    ASSERT_TRUE(zub.play(window, "mousemove 60 30 click --repeat 2 --delay 50 1 sleep 0.2"));
    ASSERT_TRUE(zub.play("Text", "key v e r s e"));
    ASSERT_TRUE(zub.shows(editor));
    EXPECT_EQ(zub.end(SIGTERM), 0);

    Program next({}, {"HOME=" + zub.folder.string()});
    ASSERT_TRUE(next.play("Zub was closed before all was saved. Bring back what was open\\?",
                          "key Return sleep 0.2"));
    // The editor comes back too, with its asterisk: the text is neither lost nor quietly handed to
    // the object.
    ASSERT_TRUE(next.shows(editor)) << next.log;
    ASSERT_TRUE(next.close(window)); // the object takes it, and the patcher has to be saved
    ASSERT_TRUE(next.play("Save changes to .* before closing\\?", "key Return sleep 0.2"));
    next.end(SIGTERM);
    // Read after the program has ended, when saving is over. The word can have come only from the
    // editor, as the file first held no such text.
    EXPECT_NE(contents_of(file).find("verse"), std::string::npos);
    fs::remove(file);
}

// Each of these patchers tries something else that the program mustn't do or end by.
TEST_F(ProgramTest, StandsWhatStrangersSend) {
    // Whatever lies in that folder is tried, so a new case needs just a new patcher there. It has
    // to print "alive: bang", which shows that the program got through it.
    for (const auto& each : fs::directory_iterator(fs::current_path() / "tests/app/strangers")) {
        SCOPED_TRACE(each.path().stem());
        Program zub({each.path()});
        EXPECT_TRUE(zub.logs("alive: bang\n")) << zub.log;
        EXPECT_EQ(zub.end(SIGTERM), 0) << zub.log;
        for (const auto& kept : fs::recursive_directory_iterator(zub.folder / ".config"))
            if (kept.path().extension() == ".zubpref") {
                // No preferences may have taken over the word in quotes. A patcher that tries to
                // store some has to use exactly this word, or the check won't notice it.
                EXPECT_EQ(contents_of(kept.path()).find("\"stranger\""), std::string::npos);
            }
    }
}

TEST_F(ProgramTest, OpensAPatcherOnceThatOpensItself) {
    const fs::path folder = fs::temp_directory_path() / ("zub_itself" + std::to_string(getpid()));
    fs::create_directory(folder);
    // Two patchers that load each other: "one" sends "load two.zubpat" as it opens, and the other
    // way round. Each also prints its name at once and "later" after 300 milliseconds.
    for (const auto& [name, other] : {std::pair("one", "two"), {"two", "one"}})
        std::ofstream(folder / (std::string(name) + ".zubpat"))
            << R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "obj-1", "text": "loadbang"}},
            {"box": {"zubclass": "message", "id": "obj-2", "text": "load )"
            << other << R"(.zubpat"}},
            {"box": {"zubclass": "newobj", "id": "obj-3", "text": "pcontrol"}},
            {"box": {"zubclass": "newobj", "id": "obj-4", "text": "print )"
            << name << R"("}},
            {"box": {"zubclass": "newobj", "id": "obj-5", "text": "delay 300"}},
            {"box": {"zubclass": "newobj", "id": "obj-6", "text": "print later"}}],
            "lines": [{"patchline": {"source": ["obj-1", 0], "destination": ["obj-2", 0]}},
                      {"patchline": {"source": ["obj-1", 0], "destination": ["obj-4", 0]}},
                      {"patchline": {"source": ["obj-1", 0], "destination": ["obj-5", 0]}},
                      {"patchline": {"source": ["obj-5", 0], "destination": ["obj-6", 0]}},
                      {"patchline": {"source": ["obj-2", 0], "destination": ["obj-3", 0]}}]}})";
    Program zub({folder / "one.zubpat"});
    // One "later" for each patcher. By then both have asked for the other, so a second opening
    // would have left its mark in the log.
    EXPECT_TRUE(zub.logs("later: bang\nlater: bang\n")) << zub.log;
    for (const char* const line : {"one: bang\n", "two: bang\n"}) {
        const size_t first = zub.log.find(line);
        EXPECT_NE(first, std::string::npos) << line;
        EXPECT_EQ(zub.log.find(line, first + 1), std::string::npos) << line;
    }
    fs::remove_all(folder);
}

// With Ctrl and the full stop, also when nothing but clocks runs.
TEST_F(ProgramTest, StopsItsClocksForWhoeverAsks) {
    const fs::path file =
        fs::temp_directory_path() / ("zub_ticks" + std::to_string(getpid()) + ".zubpat");
    // The clock starts by itself on loading and ticks every 20 milliseconds. The button is there
    // to show that clicks still work, and the last message to set the clocks going again.
    std::ofstream(file)
        << R"({"patcher": {"fileversion": 1, "rect": [100, 100, 300, 200], "boxes": [
        {"box": {"zubclass": "newobj", "id": "obj-1", "text": "loadbang"}},
        {"box": {"zubclass": "newobj", "id": "obj-2", "text": "metro 20"}},
        {"box": {"zubclass": "newobj", "id": "obj-3", "text": "print tick"}},
        {"box": {"zubclass": "toggle", "id": "obj-4", "patching_rect": [10, 100, 40, 40]}},
        {"box": {"zubclass": "button", "id": "obj-5", "patching_rect": [100, 100, 40, 40]}},
        {"box": {"zubclass": "newobj", "id": "obj-6", "text": "print pressed"}},
        {"box": {"zubclass": "message", "id": "obj-7", "text": "; zub resume",
                 "patching_rect": [160, 100, 90, 22]}}],
        "lines": [{"patchline": {"source": ["obj-1", 0], "destination": ["obj-2", 0]}},
                  {"patchline": {"source": ["obj-2", 0], "destination": ["obj-3", 0]}},
                  {"patchline": {"source": ["obj-4", 0], "destination": ["obj-2", 0]}},
                  {"patchline": {"source": ["obj-5", 0], "destination": ["obj-6", 0]}}]}})";
    Program zub({file});
    const std::string window = file.stem();
    ASSERT_TRUE(zub.logs("tick: bang\ntick: bang\n")) << zub.log;
    // The button gets a click first, so that this window has the keys when Ctrl and the full stop
    // are pressed.
    ASSERT_TRUE(zub.play(window, "mousemove 120 120 click 1 "
                                 "keydown ctrl keydown period sleep 0.1 keyup period keyup ctrl"));
    ASSERT_TRUE(zub.play("Choose Resume to restart the scheduler.", "key Return sleep 0.1"));
    // Drops the ticks and the line of the first click, so that what follows was printed with the
    // clocks stopped.
    zub.log.clear();
    for (int i = 0; i < 2; ++i)
        ASSERT_TRUE(zub.play(window, "mousemove 120 120 click 1 sleep 0.1"));
    // The two lines are expected next to each other. The clicks are 0.1 seconds apart, so a clock
    // still running at 20 milliseconds would have put ticks between them.
    EXPECT_TRUE(zub.logs("pressed: bang\npressed: bang\n")) << zub.log;
    zub.log.clear();
    // The first click sends the message to resume, the second turns the toggle on, which starts
    // the clock again.
    ASSERT_TRUE(zub.play(window, "mousemove 200 110 click 1 sleep 0.1 mousemove 30 120 click 1"));
    EXPECT_TRUE(zub.logs("tick: bang\n")) << zub.log;
    fs::remove(file);
}

// Boxes, and a page that asked for them.
TEST_F(ProgramTest, TellsEachEventOnce) {
    const fs::path folder = fs::temp_directory_path() / ("zub_events" + std::to_string(getpid()));
    fs::create_directories(folder);
    // The page listens to "hello" in two ways and answers each with a word of its own, so one
    // message has to give exactly one "handler 5" and one "inlet 5".
    std::ofstream(folder / "page.html") << R"(<title>Page</title><script>
        ZubAPI.addHandler('hello', number => zub.outlet('handler', number));
        zub.bindInlet('hello', number => zub.outlet('inlet', number));
        zub.onThemeChange(() => zub.outlet('theme'));
        </script>)";
    // The outlet counts from 0, and a row without one uses the first. 97 is the code of the letter
    // a, which is typed below.
    const struct {
        const char *box, *heard;
        int outlet = 0;
    } events[] = {
        {"loadbang", "loadbang: bang"},
        {"key", "key: 97"},
        {"keyup", "keyup: 97"},
        {"savebang", "savebang: bang"},
        {"closebang", "closebang: bang"},
        {"freebang", "freebang: bang"},
        {"themecolor", "themecolor: bang", 1},
    };
    std::string boxes, cords;
    // Adds a box, a printer named after it, and the cord between them, so each event is printed
    // with its source in front. Every entry ends with a comma, so the caller has to put one more
    // box and one more cord behind them.
    const auto add_printed = [&](const std::string& name, const std::string& box, int outlet) {
        boxes += R"({"box": {"id": ")" + name + "\", " + box +
                 R"(}}, {"box": {"zubclass": "newobj", "id": "print )" + name +
                 R"(", "text": "print )" + name + "\"}}, ";
        cords += R"({"patchline": {"source": [")" + name + "\", " + std::to_string(outlet) +
                 R"(], "destination": ["print )" + name + "\", 0]}}, ";
    };
    for (const auto& each : events)
        add_printed(each.box, R"("zubclass": "newobj", "text": ")" + std::string(each.box) + '"',
                    each.outlet);
    add_printed("page",
                R"("zubclass": "jweb", "patching_rect": [200, 10, 90, 90], "url": "file://)" +
                    (folder / "page.html").string() + '"',
                0);
    std::ofstream(folder / "events.zubpat")
        << R"({"patcher": {"fileversion": 1, "rect": [100, 100, 400, 200], "boxes": [)" << boxes
        << R"({"box": {"zubclass": "message", "id": "hello", "text": "hello 5",
                       "patching_rect": [10, 100, 80, 22]}},
              {"box": {"zubclass": "message", "id": "light", "text": "; zub colortheme light",
                       "patching_rect": [10, 150, 80, 22]}}], "lines": [)"
        << cords << R"({"patchline": {"source": ["hello", 0], "destination": ["page", 0]}}]}})";
    Program zub({folder / "events.zubpat"});
    // The page has to be loaded before the message is sent, or its handlers wouldn't be there yet.
    ASSERT_TRUE(zub.logs("page: onloadend")) << zub.log;
    ASSERT_TRUE(zub.play("events", "mousemove 30 110 click 1"));
    ASSERT_TRUE(zub.logs("page: handler 5")) << zub.log;
    ASSERT_TRUE(zub.play("events", "mousemove 30 160 click 1"));
    ASSERT_TRUE(zub.logs("page: theme")) << zub.log;
    // The click goes to an empty corner, so that the letter is a key for the patcher and not for a
    // box or the page.
    ASSERT_TRUE(zub.play("events", "mousemove 380 190 click 1 key a"));
    ASSERT_TRUE(zub.logs("keyup: 97")) << zub.log;
    ASSERT_TRUE(zub.play("events", "key ctrl+s"));
    ASSERT_TRUE(zub.logs("savebang: bang")) << zub.log;
    ASSERT_TRUE(zub.close("events"));
    ASSERT_TRUE(zub.logs("freebang: bang")) << zub.log;
    zub.end(SIGTERM);
    // Counts the lines that begin with the text. The line break in front rules out matches inside
    // a line, and the step by one after each match keeps the search from finding the same place
    // for ever.
    const auto told = [&](const std::string& line) {
        long count = 0;
        for (size_t at = 0; (at = zub.log.find("\n" + line, at)) != std::string::npos; ++at)
            ++count;
        return count;
    };
    // Counted after the window is closed and the program ended, so an event that came again at any
    // later moment is seen. The added line break asks for the whole line; the page's lines below
    // are matched by their beginnings.
    for (const auto& each : events)
        EXPECT_EQ(told(each.heard + std::string("\n")), 1) << each.heard << " in\n" << zub.log;
    for (const char* const each :
         {"onloadstart", "url ", "title Page", "onloadend 200", "handler 5", "inlet 5", "theme"})
        EXPECT_EQ(told(std::string("page: ") + each), 1) << each << " in\n" << zub.log;
    fs::remove_all(folder);
}

// As a double click in the desktop does.
TEST_F(ProgramTest, TakesFilesOfALaterLaunch) {
    // An array and not a pointer to a literal, because mkdtemp writes the real name over the six
    // X. From then on it holds the path of the new folder.
    char name[] = "/tmp/zub_runtime.XXXXXX";
    const std::string runtime = std::string("XDG_RUNTIME_DIR=") + mkdtemp(name);
    Program first({example("counter")}, {runtime});
    ASSERT_TRUE(first.shows("counter"));
    // The later launch hands over its file, ends with 0 and leaves an empty log, while the window
    // opens in the first program.
    Program second({"--running", example("octave")}, {runtime});
    EXPECT_EQ(second.end(0), 0);
    EXPECT_EQ(second.log, ""); // it didn't even start
    EXPECT_TRUE(first.shows("octave"));
    const fs::path cut = fs::path(name) / "cut.zubpat";
    std::ofstream(cut) << R"({"patcher": {"boxes": [{"box)";
    Program third({"--running", cut}, {runtime});
    // The damage is found by the program that reads the file, so the notice appears there. The
    // launch that handed it over still ends with 0, since the file was there to hand over.
    EXPECT_TRUE(first.play("cut.zubpat is damaged .*", "key Return sleep 0.1"));
    EXPECT_EQ(third.end(0), 0);
    EXPECT_EQ(first.end(SIGTERM), 0);
    // Nobody is left to take the file, so the same option now has to start the program as usual.
    Program alone({"--running", example("chord")}, {runtime});
    EXPECT_TRUE(alone.shows("chord"));
    alone.end(SIGTERM);
    fs::remove_all(name);
}

// Needs the small helper and a shell but no window, so it does without the fixture and makes its
// own check for the built program.
TEST(Program, IsOpenedAgainOnlyWhenItHasEnded) {
    const auto relaunch = std::filesystem::read_symlink("/proc/self/exe").parent_path() /
                          "program/Zub 8.app/Contents/Resources/relaunch";
    if (!std::filesystem::exists(relaunch))
        GTEST_SKIP() << "the program is not built";
    // Passed through the environment, so that the script can quote it: the path has a space in it.
    setenv("RELAUNCH", relaunch.c_str(), 1);
    // The first one ends once the helper waits for it, or has opened the program.
    FILE* run = popen(R"sh(
        cd "$(mktemp -d)"
        mkdir -p "a b.app/Contents/Linux"
        printf '#!/bin/sh\necho opened\ntouch opened\n' > "a b.app/Contents/Linux/zub"
        chmod +x "a b.app/Contents/Linux/zub"
        (until [ -e opened ] || grep -qs ^Pid: "/proc/$(cat helper)/fdinfo/"*; do sleep 0.01; done
         echo ended) 2> /dev/null &
        first=$!
        sh -c 'echo $$ > helper; exec "$RELAUNCH" "$PWD/a b.app" '$first
        wait
        "$RELAUNCH" "$PWD/a b.app" $first
        exec 2>&1
        chmod -x "a b.app/Contents/Linux/zub"
        for bundle in "a b.app" none.app; do
            "$RELAUNCH" "$bundle" $first; echo "ends with $?"
        done
        "$RELAUNCH" "a b.app"; echo "ends with $?"
        "$RELAUNCH" "a b.app" $first more; echo "ends with $?"
        chmod +x "a b.app/Contents/Linux/zub"
        rm opened
        sleep 60 &
        longer=$!
        "$RELAUNCH" "a b.app" $longer 0<&- & # with the lowest file number free
        until grep -qs ^Pid: /proc/$!/fdinfo/*; do sleep 0.01; done
        [ -e opened ] || echo waits
        kill $longer
        wait $!
        cp /bin/sh "a b.app/Contents/Linux/zub" # which knows by what name it was called
        echo 'echo "as ${0#"$PWD/"} with $#"' | "$RELAUNCH" "$PWD/a b.app" $first
        rm -r "$PWD"
    )sh",
                      "r");
    ASSERT_NE(run, nullptr);
    std::string output;
    // Reads until the script and everything that holds its output have closed it, so pclose comes
    // when there is nothing more to read.
    for (int c; (c = fgetc(run)) != EOF;)
        output += static_cast<char>(c);
    pclose(run);
    // "ended" before "opened" shows that the helper waited for the process; the next "opened" is
    // for one that was already gone. A bundle without an executable gives status 1, a wrong number
    // of arguments 2. "waits" is printed while the sleeping process lives, and "opened" follows
    // once it is killed. The last line shows that the program is called by its full path and gets
    // no arguments.
    EXPECT_EQ(output, "ended\nopened\nopened\n"
                      "relaunch: can't open a b.app\nends with 1\n"
                      "relaunch: can't open none.app\nends with 1\n"
                      "usage: relaunch BUNDLE PID\nends with 2\n"
                      "usage: relaunch BUNDLE PID\nends with 2\n"
                      "waits\nopened\n"
                      "as a b.app/Contents/Linux/zub with 0\n");
}

TEST_F(ProgramTest, AnswersOtherPrograms) {
    const fs::path patcher =
        fs::temp_directory_path() / ("zub_serving" + std::to_string(getpid()) + ".zubpat");
    // The patcher gets its port from here, so the number in the message and the one the test
    // connects to are the same.
    const OwnPorts ports;
    std::ofstream(patcher) << R"({"patcher": {"boxes": [
        {"box": {"id": "a", "zubclass": "newobj", "text": "loadbang"}},
        {"box": {"id": "b", "zubclass": "message", "text": "; zub startzubserver )"
                           << ports.first << R"("}}],
        "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}}]}})";
    Program zub({patcher});
    juce::StreamingSocket caller;
    // The server starts only when the patcher has been loaded, so connecting is tried again, a
    // millisecond after each failure, until it works or the tries run out.
    for (int i = 0; i < 30000 && !caller.connect("127.0.0.1", int(ports.first), 100); ++i)
        usleep(1000);
    const std::string request = "remote message object_get \"zub\"\r\n";
    ASSERT_EQ(caller.write(request.data(), int(request.size())), int(request.size()));
    std::string answer;
    // Takes one byte at a time up to the line break that ends the answer, because the connection
    // stays open and waiting for more would block. A read that fails ends the loop too.
    for (char byte; !answer.ends_with('\n') && caller.read(&byte, 1, true) == 1;)
        answer += byte;
    // The length is given because the answer holds a zero byte, at which a plain literal would
    // end: 38 characters, the zero, and the two of the line end make 41.
    EXPECT_EQ(answer, std::string("remote message object_get_response 0 1\0\r\n", 41));
    EXPECT_EQ(zub.end(SIGTERM), 0); // though the caller hasn't hung up
    fs::remove(patcher);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
