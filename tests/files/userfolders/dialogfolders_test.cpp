/*
 * Checks what a save dialog is given, which folder is remembered afterwards under its key, and
 * when that reaches the disk. A fake dialog in g_desktop answers with what a test put into
 * s_dialog and notes there how it was opened. So a test fills s_dialog, sets a key, calls save()
 * and then compares s_dialog with what fileutils_getdialogpath knows. Remembered folders are
 * written by another thread, and a test must call writing_finish before it can count on finding
 * them in the file. The last test needs no dialog and asks about nested event contexts instead.
 */
#include "files/paths/writingthread.h"
#include "files/types/filetype.h"
#include "files/userfolders/dialogfolders.h"
#include "files/userfolders/preferencefolder.h"
#include "platform/desktop.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <atomic>
#include <chrono>
#include <cstring>
#include <fstream>
#include <functional>
#include <iterator>
#include <string>
#include <thread>
#include <utility>

namespace {

// result and chosen go into the next dialog; start and type come out of it and tell what it was
// opened with. {0, 0, songs, 0} thus means that the user picks songs.
struct {
    short result, start;
    t_pathid chosen;
    uint32_t type;
} s_dialog;

std::function<void()> s_meanwhile; // while the next dialog is open

long savefile(char* name, short* path, uint32_t* type, const uint32_t* types, long, short start,
              const char* proposed, const char* prompt, const char*, long) {
    // Copied because a second dialog may set its own prompt while this one is open. The text
    // behind the pointer has to be the same afterwards.
    const std::string asked = prompt;
    // The function is taken out before it is called. It opens a dialog itself and so comes back
    // here, where it would otherwise start again without end.
    if (const auto meanwhile = std::exchange(s_meanwhile, nullptr))
        meanwhile();
    EXPECT_EQ(prompt, asked);
    EXPECT_STREQ(proposed, "verse");
    strcpy(name, "chorus");
    // Noted after the nested dialog has closed, so that the values of the outer one remain, and
    // before *type is overwritten.
    s_dialog.start = start;
    s_dialog.type = *type;
    *path = s_dialog.chosen;
    *type = types[0];
    return s_dialog.result;
}

class FileDialogs : public FolderTest {
protected:
    void SetUp() override {
        FolderTest::SetUp();
        g_desktop.savefile = savefile;
    }
    // binary starts as -1 to show whether it was written: it has to stay so when the result is not
    // 0.
    static short save(t_pathid* path) {
        char name[FILE_NAME_SIZE] = "verse";
        short binary = -1;
        const short result = saveas_dialog(name, path, &binary);
        EXPECT_EQ(binary, result ? -1 : 2);
        return result;
    }

private:
    const KeptDesktop desktop;
};

constexpr uint32_t key = filetype("ab  ");

} // namespace

TEST_F(FileDialogs, RememberOneFolderForEachPurpose) {
    const t_pathid songs = id("songs"), other = id("other");
    t_pathid path = 0, known = 0;
    s_dialog = {0, 0, songs, 0};
    dialog_setkey(key);
    saveasdialog_pathset(other, 1);
    saveas_setselectedtype(7);
    EXPECT_EQ(save(&path), 0);
    EXPECT_EQ(s_dialog.start, other);
    EXPECT_EQ(s_dialog.type, 7u);
    EXPECT_EQ(path, songs);

    s_dialog.chosen = other; // the key, the folder and the type were for one dialog
    EXPECT_EQ(save(&path), 0);
    EXPECT_EQ(s_dialog.start, 0);
    EXPECT_EQ(s_dialog.type, 0u);
    ASSERT_EQ(fileutils_getdialogpath(key, &known), 0);
    EXPECT_EQ(known, songs);

    // Waits for the writing thread and then returns the whole file. A missing file gives an empty
    // text, in which nothing is found.
    const auto written = [] {
        writing_finish();
        t_pathid folder = 0;
        char file[PATH_NAME_SIZE] = "";
        preferences_path(nullptr, 1, &folder);
        path_toabsolutesystempath(folder, "zubdialogpaths.txt", file);
        std::ifstream in(file);
        return std::string(std::istreambuf_iterator<char>(in), {});
    };
    EXPECT_NE(written().find("setdialogpath ab "), std::string::npos) << written();

    // A cancelled dialog makes its key forget the folder, so the line written before must be gone
    // after saving.
    dialog_setkey(key);
    s_dialog.result = -1;
    EXPECT_NE(save(&path), 0);
    fileutils_saveprefs();
    EXPECT_EQ(written().find("setdialogpath ab "), std::string::npos);
}

TEST_F(FileDialogs, DontWaitForTheDisk) {
    t_pathid path = 0, preferences = 0;
    preferences_path(nullptr, 1, &preferences);
    // An earlier test may have left the file, and finding it would then prove nothing.
    path_deletefile("zubdialogpaths.txt", preferences);
    std::atomic<bool> closed = false;
    // Holds up the queue until closed is set, for 1000 steps of a millisecond at most. If save()
    // waited for the disk, this would run out, the file would be there too early and the test
    // would fail instead of hanging. It refers to local variables, so writing_finish must come
    // before the test returns.
    writing_add([&] { // the disk is slow
        for (int i = 0; i < 1000 && !closed; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    });
    s_dialog = {0, 0, id("slow"), 0};
    dialog_setkey(key);
    EXPECT_EQ(save(&path), 0);
    EXPECT_FALSE(path_exists(preferences, "zubdialogpaths.txt"));
    closed = true;
    writing_finish();
    EXPECT_TRUE(path_exists(preferences, "zubdialogpaths.txt"));
}

// A clock or a script may open a second one.
TEST_F(FileDialogs, KeepWhatWasSetForThemWhileOthersOpen) {
    const t_pathid songs = id("songs"), other = id("other");
    constexpr uint32_t first = filetype("1st "), second = filetype("2nd ");
    t_pathid path = 0, known = 0;
    dialog_setkey(first);
    saveas_promptset("Save the song");
    // Runs inside the outer dialog, when the first key and prompt have already been set. The inner
    // dialog picks other; chosen is then set to songs, which the outer one reads after this
    // returns.
    s_meanwhile = [&] {
        dialog_setkey(second);
        saveas_promptset("Save the rest");
        s_dialog = {0, 0, other, 0};
        EXPECT_EQ(save(&path), 0);
        s_dialog.chosen = songs;
    };
    EXPECT_EQ(save(&path), 0);
    saveas_promptset(nullptr);
    for (const auto& [key, folder] : {std::pair(first, songs), {second, other}}) {
        EXPECT_EQ(fileutils_getdialogpath(key, &known), 0);
        EXPECT_EQ(known, folder);
    }
}

TEST_F(FileDialogs, StayAwayFromAutomaticTests) {
    t_pathid path = 0, known = 0;
    s_dialog = {0, 0, id("songs"), 0};
    // A key that the other tests here don't use, so no folder is known for it yet.
    constexpr uint32_t unused = 'n' << 24;
    dialog_setkey(unused);
    g_zub_testing_dialogsuppress = 1;
    EXPECT_EQ(save(&path), 1);
    g_zub_testing_dialogsuppress = 0;
    EXPECT_EQ(fileutils_getdialogpath(unused, &known), -1);
    EXPECT_EQ(save(&path), 0); // the key still waited
    EXPECT_EQ(fileutils_getdialogpath(unused, &known), 0);
}

TEST_F(FileDialogs, KnowThePatcherOfTheDeviceThatLoads) {
    _dictionary* const patcher = dictionary_new(); // any objects do
    _dictionary* const subpatcher = dictionary_new();
    EXPECT_EQ(fileutils_is_lowload_kdev(patcher), 0);
    _dictionary* const info = dictionary_new();
    // Four contexts are nested. The innermost one for a device has no info, yet the question below
    // must find the info of the outermost.
    eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_KDEV, info, nullptr);
    eventcontext_begin(EVENTCONTEXT_PATCHER, EVENTVARIANT_NONE, subpatcher, nullptr);
    eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_LOADBANG, subpatcher, nullptr);
    eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_KDEV, nullptr, nullptr);
    EXPECT_EQ(fileutils_get_kdev_info(), info);
    EXPECT_EQ(fileutils_is_lowload_kdev(patcher), 1); // the first that asks
    EXPECT_EQ(fileutils_is_lowload_kdev(subpatcher), 0);
    EXPECT_EQ(fileutils_is_lowload_kdev(patcher), 1);
    EXPECT_EQ(fileutils_is_lowload_kdev(nullptr), 1);
    EXPECT_FALSE(dictionary_hasentry(info, gensym("patcher")));
    for (int i = 0; i < 4; ++i)
        eventcontext_end();
    EXPECT_EQ(fileutils_get_kdev_info(), nullptr);
    // The contexts were given these objects, so they are ended before the objects are freed.
    for (_dictionary* const each : {info, patcher, subpatcher})
        object_free(each);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
