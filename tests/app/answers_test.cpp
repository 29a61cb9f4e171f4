// The object "zub" is asked all that it understands, and its answers are those that stand in
// answers.txt. With ZUB_STORE_ANEW in the environment they are written anew; new questions are
// written there by hand.
#include "app/menustate.h"
#include "files/paths/pathobject.h"
#include "files/userfolders/dialogfolders.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "platform/desktop.h"
#include "platform/launch.h"
#include "tests/app/support/application.h"
#include "tests/support/atoms.h"
#include "tests/support/fakeopener.h"
#include "tests/support/receiver.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"
#include "tests/support/toldstory.h"
#include "tests/ui/support/interface.h"
#include "ui/console/zubwindow.h"
#include "ui/menus/jmenu.h"
#include "ui/menus/jmenubar.h"
#include "view/keptwindows.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/format.h"
#include "zub/legacy.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/retired.h"
#include "zub/sysmem.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <map>
#include <optional>
#include <unistd.h>

namespace {

using State = std::map<std::string, std::string>;

// Emptied by each drain, so an answer has only the windows of its own question.
std::string s_made; // windows that were asked for

// Stands for a window that shows something: tells with what it was made, and what it is told.
struct shown {
    object ob;
};

// Serves each class that stand_for registers: the name that was asked for goes into the notes and
// also finds the class to allocate from.
void* shown_new(symbol* name, long count, atom* atoms) {
    s_made += std::string("opens ") + name->name + " " + describe(count, atoms) + "\n";
    return object_alloc(class_findbyname("nobox"_sym, name));
}

void shown_showcategory(shown*, symbol* name) {
    s_made += std::string("shows ") + name->name + "\n";
}

void stand_for(const char* name) {
    zubclass* const c =
        class_new(name, (method)shown_new, nullptr, sizeof(shown), nullptr, ATYPE_GIMME, 0);
    class_addmethod(c, (method)shown_showcategory, "showcategory", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
}

class SettingAnswers : public ApplicationTest {
protected:
    void SetUp() override {
        ApplicationTest::SetUp();
        read_interface();
        for (const char* const name : {"unibrowser", "singleinspector"})
            stand_for(name);
        "answers"_sym->thing = answers = receiver_new("answers");
        // The script writes "part" in its own folder and then renames it to "opened". So drain,
        // which polls for "opened", never reads a half-written file.
        opener.emplace(
            *this,
            "#!/bin/sh\necho \"$@\" > \"${0%/*}/part\"\nmv \"${0%/*}/part\" \"${0%/*}/opened\"\n");
        "##zidozozev_docs##"_sym->thing = answers; // there is documentation
        g_zub_testing_dialogsuppress = 1;
        write("verse.txt", "a verse");
        write("verse.zubref.xml", "<zubobject name=\"verse\"/>");
        path_setdefault(id(), 1);
        // What the setup itself caused is thrown away, and the state is noted after that, so the
        // first answer tells only of the first question.
        drain();
        before = state();
    }
    void TearDown() override {
        g_zub_testing_dialogsuppress = 0;
        opener.reset();
        "answers"_sym->thing = "##zidozozev_docs##"_sym->thing = nullptr;
        // Freed only after both symbols have let go of it, so nobody finds a dead object by name.
        freeobject(answers);
        ApplicationTest::TearDown();
    }

    // Gathers what was left behind since the last call, in a fixed order: heard, posted, asked,
    // windows, and last what the desktop opens. Every line gets two blanks in front; by these the
    // stored files tell answers from questions.
    std::string drain() {
        for (int i = 0; i < 3; ++i) { // what one puts off may put off more
            sched_dequeue();
            sysqelem_dequeue();
        }
        std::string all;
        for (const std::string& text :
             {heard(), posted(), asked(), std::exchange(s_made, std::string())})
            for (const std::string& line : lines_of(text))
                all += "  " + line + "\n";
        // The exchange remembers the newest process, so one launch is reported once.
        if (const pid_t last = launch_latest(); last != std::exchange(launched, last)) {
            // The script runs at its own pace. After 5000 waits of 1 ms the test goes on
            // regardless, and "(none)" ends up in the answer.
            for (int i = 0; i < 5000 && read("bin/opened") == "(none)"; ++i)
                usleep(1000);
            all += "  the desktop opens " + read("bin/opened");
            // Removed, so that the next launch is waited for and not mistaken for this one.
            std::filesystem::remove(folder / "bin/opened");
        }
        // These paths differ between machines, so fixed words take their place: with the folder
        // "/tmp/x", "/tmp/x/verse.txt" becomes "FOLDER/verse.txt".
        for (const auto& [place, name] :
             {std::pair(folder.string(), "FOLDER"),
              std::pair(std::filesystem::current_path().string(), "SOURCES")})
            all = replaced(all, place, name);
        return all;
    }

    // All that a message may leave behind.
    static State state() {
        State all;
        void* const zub = "zub"_sym->thing;
        long count = 0;
        symbol** names = nullptr;
        object_attr_getnames(zub, &count, &names);
        for (long i = 0; i < count; ++i)
            all[std::string("@") + names[i]->name] = describe(zub, names[i]->name);
        // The array belongs to the caller, and is needed up to here for the names in the loop.
        sysmem_freeptr(names);
        for (symbol* const each : {"videoengine"_sym, "glengine"_sym}) {
            long known = 0;
            atom* engines = nullptr;
            object_attr_attr_getvalueof(zub, each, "enumvals"_sym, &known, &engines);
            all[std::string("choices of ") + each->name] = describe(known, engines);
            sysmem_freeptr(engines);
        }
        // The lambda below captures nothing and finds the map through this pointer. It is set anew
        // at each call, because the map is a local one.
        static State* commands;
        commands = &all;
        jcommand_each([](const _jcommand* command) {
            std::string& said = (*commands)[std::string("command ") + command->name->name];
            said = command->state ? "on" : "off";
            // One word for each menu item that is disabled: a command that is on, with two such
            // items, reads "on disabled disabled".
            for (const t_jmenuitem* const each : *command->items)
                said += each->enabled ? "" : " disabled";
        });
        const std::pair<const char*, long> switches[] = {
            {"debug", g_zub_debug},
            {"notypeinfo", g_zub_notypeinfo},
            {"nolbdisable", g_zub_nolbdisable},
            {"exclusive", g_collective_exclusive},
            {"nopclose", g_zub_nopclose},
            {"setdlgtofilepath", g_zub_setdlgtofilepath},
            {"mirrortoconsole", g_zub_mirrortoconsole},
            {"nostatusitem", g_zub_nostatusitem},
            {"complete searching", g_zub_use_slow_but_complete_searching},
            {"dialogsuppress", g_zub_testing_dialogsuppress},
            {"stopped", sched_isstopped()},
        };
        for (const auto& [name, value] : switches)
            all[name] = std::to_string(value);
        return all;
    }

    // Sends the question as the text of a message and adds to its traces each part of the state
    // that is no longer what it was. If the question turns debug from 0 to 1, the answer ends with
    // "  debug = 1". A name that has vanished isn't reported, and neither is a new one with an
    // empty value, since before[name] creates an empty entry to compare with.
    std::string ask(const std::string& question) {
        object_method_parse("zub"_sym->thing, nullptr, question.c_str(), nullptr);
        std::string all = question + "\n" + drain();
        const State now = state();
        for (const auto& [name, value] : now)
            if (value != before[name])
                all += "  " + name + " = " + value + "\n";
        // The next question is compared with this state. Effects add up within a test, so the
        // order of the questions in a file matters.
        before = now;
        return all;
    }

private:
    receiver* answers = nullptr;
    std::optional<FakeOpener> opener;
    pid_t launched = 0;
    State before;
};

class ApplicationAnswers : public SettingAnswers,
                           public testing::WithParamInterface<std::string> {};

} // namespace

TEST_P(ApplicationAnswers, AreAsStored) {
    // Relative to the working directory, so the tests have to be started at the top of the
    // sources.
    const std::filesystem::path file = "tests/app/" + GetParam() + ".txt";
    std::string all;
    for (const std::string& line : lines_of(read_file(file)))
        if (!line.starts_with("  "))
            all += ask(line);
    // The text holds the questions too, so a file that is written anew can be asked again.
    expect_stored(file, all);
}

// What the Preferences window and the file of preferences know of each setting.
TEST_F(SettingAnswers, DescribeEachSetting) {
    void* const zub = "zub"_sym->thing;
    long count = 0;
    symbol** names = nullptr;
    object_attr_getnames(zub, &count, &names);
    // Sorted by name, so the stored text doesn't depend on the order in which the attributes were
    // added.
    std::map<std::string, std::string> settings;
    for (long i = 0; i < count; ++i) {
        std::string& said = settings[names[i]->name];
        said = "  value " + describe(zub, names[i]->name) + "\n";
        for (const char* const about : {"label", "category", "style", "enumvals", "invisible",
                                        "save", "basic", "order", "default", "paint"}) {
            long words = 0;
            atom* atoms = nullptr;
            // An error or an empty value leaves no line. The atoms are freed in either case, and
            // are null if none were handed out.
            if (!object_attr_attr_getvalueof(zub, names[i], gensym(about), &words, &atoms) && words)
                said += std::string("  ") + about + " " + describe(words, atoms) + "\n";
            sysmem_freeptr(atoms);
        }
    }
    sysmem_freeptr(names);
    std::string all;
    for (const auto& [name, said] : settings)
        all += name + "\n" + said;
    expect_stored("tests/app/settings.txt", all);
}

// The name of each story becomes the name of its test, so it may have only letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(, ApplicationAnswers,
                         testing::ValuesIn(stories_in("tests/app", "answers")),
                         [](const auto& each) { return each.param; });

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
