// The history is read once in a process, so its tests run in processes of their own.
#include "app/settings/preferences.h"
#include "files/paths/writingthread.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/editing/userhistory.h"
#include "tests/support/folder.h"
#include "zub/path.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <cstdlib>
#include <fstream>
#include <initializer_list>
#include <string>

class TypedHistory : public FolderTest {
protected:
    void SetUp() override {
        FolderTest::SetUp();
        // In this style the child runs the program afresh up to its death test and doesn't inherit
        // the memory of the parent, so each child finds the history still unread.
        GTEST_FLAG_SET(death_test_style, "threadsafe");
        setenv("ZUB_TEST_HOME", getenv("HOME"), 1);
    }
};

static void type(std::initializer_list<const char*> texts) {
    for (const char* text : texts)
        userhistory_add("newobj"_sym, gensym(text), "object"_sym, nullptr);
}

// "metro 3, delay 2": with their dates.
static std::string found(const char* text, symbol* boxclass = "newobj"_sym) {
    // The search allocates the entries and the caller frees them.
    long count = 0;
    historyentry* entries = nullptr;
    userhistory_search(boxclass, text, &count, &entries);
    std::string list;
    for (long i = 0; i < count; ++i)
        list += (i ? ", " : "") + std::string(entries[i].text->name) + " " +
                std::to_string(entries[i].date);
    if (entries)
        sysmem_freeptr(entries);
    return list;
}

// Ends the process: 0 when nothing failed.
[[noreturn]] static void finish() {
    // Expectations that fail in a child don't reach the parent by themselves, so the exit code
    // carries them. _exit also skips what would run at a normal exit, so nothing gets saved there.
    _exit(testing::Test::HasFailure());
}

TEST_F(TypedHistory, ReloadsInItsOrder) {
    const auto first = [] {
        // The second "metro" moves the entry from 1 to 3 and adds no other. Case counts in the
        // search: "metro" misses Metronome, while "etro" finds both.
        type({"metro", "delay", "metro", "Metronome", "print"});
        EXPECT_EQ(found("metro"), "metro 3");
        EXPECT_EQ(found("etro"), "Metronome 4, metro 3");
        EXPECT_EQ(found("x"), "");
        EXPECT_EQ(found("", "message"_sym), "");
        userhistory_add("message"_sym, "one \"two\""_sym, "text"_sym, "three"_sym);
        userhistory_save();
        finish();
    };
    const auto second = [] {
        // Reloading numbers the entries anew without gaps: 2, 3, 4 and 5 become 1, 2, 3 and 4. The
        // next one typed gets 5.
        EXPECT_EQ(found(""), "print 4, Metronome 3, metro 2, delay 1");
        EXPECT_EQ(found("", "message"_sym), "one \"two\" 1");
        type({"delay"});
        EXPECT_EQ(found("d"), "delay 5");
        finish();
    };
    // The order matters, as the second process reads what the first has saved.
    EXPECT_EXIT(first(), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(second(), testing::ExitedWithCode(0), "");
}

TEST_F(TypedHistory, OutlivesAProgramThatIsKilledBesideAnother) {
    const auto written = [] {
        sched_dequeue();
        writing_finish();
    };
    // Never calls userhistory_save, so the next process finds only what written() brought to the
    // disk.
    const auto killed = [=] {
        simpleprefs_init();
        type({"metro"});
        written();
        type({"delay", "print"});
        written();
        t_pathid folder = 0;
        char place[PATH_NAME_SIZE] = "";
        preferences_path(nullptr, 1, &folder);
        path_toabsolutesystempath(folder, "userhistory.zubpref", place);
        // Stands in for another program that writes the same file, newest first. Adding delay and
        // int puts them on top of that list: int, delay, theirs, metro, print, numbered 5 to 1 in
        // the next process. The stream is a temporary, so the file is closed before anything more
        // is typed.
        std::ofstream(place) << R"({"newobj": [{"text": "theirs"}, {"text": "metro"},
            {"text": "print"}, {"text": "delay"}], "message": [{"text": "one"}]})";
        type({"delay", "int"});
        written();
        finish();
    };
    const auto next = [] {
        EXPECT_EQ(found(""), "int 5, delay 4, theirs 3, metro 2, print 1");
        EXPECT_EQ(found("", "message"_sym), "one 1");
        finish();
    };
    EXPECT_EXIT(killed(), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(next(), testing::ExitedWithCode(0), "");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
