/*
 * Checks the folders a program keeps for its user: copied examples, packages taken over from Zub
 * 7, temporary folders for each process, and extras from the program and its packages. The fixture
 * turns the product folders on, empties the places in the home folder where they are made, and
 * afterwards restores the upcalls and flags, which the whole process shares. Some tests put small
 * functions into g_upcalls that count or note what they are called with. Work that goes on after a
 * call is awaited with a time limit.
 */
#include "files/loading/extras.h"
#include "files/paths/pathobject.h"
#include "files/searchpath/searchpath.h"
#include "files/userfolders/supportfolders.h"
#include "kernel/upcalls.h"
#include "platform/bundle.h"
#include "tests/support/failing.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "tests/support/receiver.h"
#include "tests/support/texts.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/zubstring.h"

#include <atomic>
#include <chrono>
#include <fcntl.h>
#include <fstream>
#include <functional>
#include <iterator>
#include <sys/file.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace fs = std::filesystem;

namespace {

// With the product folders managed, and clean.
class SpecialFolders : public FolderTest {
protected:
    // HOME must name a folder made for the tests, since Documents in it is deleted whole.
    void SetUp() override {
        FolderTest::SetUp();
        home = getenv("HOME");
        g_zub_target_flags |= EDITION_PRODUCT_FOLDERS;
        fs::remove_all(home / "Documents");
        fs::remove_all(home / ".config/Velloc");
        fs::create_directories(home / "Documents");
        fs::create_directories(home / ".config/Velloc");
    }
    void TearDown() override {
        g_upcalls = upcalls;
        g_zub_target_flags = edition;
        path_setsupportpath(0);
        FolderTest::TearDown();
    }
    // write takes a path seen from folder, so one in the home is first expressed from there, with
    // .. where needed.
    void write_home(const std::string& name, const std::string& text) const {
        write(fs::path(home / name).lexically_relative(folder), text);
    }

    // Taken when the fixture is constructed, before SetUp changes the flags, so TearDown can bring
    // back the old state.
    const kernel_upcalls upcalls = g_upcalls;
    const uint32_t edition = g_zub_target_flags;
    fs::path home;
};

// Functions in g_upcalls are plain pointers, so the lambdas capture nothing and leave what they
// find here. s_ready is atomic because it may be counted on another thread while the test sleeps.
std::atomic<int> s_ready;
std::string s_menu;

} // namespace

TEST_F(SpecialFolders, ExamplesAreCopiedWhenTheyChanged) {
    path_setsupportpath(id("app/Vx9"));
    write("app/Examples/synths/a.zubpat", "a");
    const fs::path copy = home / ".config/Velloc/Zub 8/Examples";
    path_copyexamples();
    ASSERT_TRUE(fs::exists(copy / "synths/a.zubpat"));

    const std::string mine = fs::path(copy / "synths/a.zubpat").lexically_relative(folder);
    write(mine, "mine"); // the folder's date stays
    path_copyexamples();
    EXPECT_EQ(read(mine), "mine");
    const auto before = [](int hours) {
        return fs::file_time_type::clock::now() - std::chrono::hours(hours);
    };
    const std::string info =
        fs::path(copy / "../Settings/examples_info.json").lexically_relative(folder);
    // Each of these must lead to a new copy: an older date on a folder in the copy or on the copy
    // itself, another version in the notes, or no notes. The last one leaves a source without
    // subfolders and copies once itself, so the call in the loop is already the second.
    const std::function<void()> changes[] = {
        [&] { fs::last_write_time(copy / "synths", before(9)); },
        [&] { fs::last_write_time(copy, before(9)); },
        [&] { write(info, replaced(read(info), "\"version\" : \"", "\"version\" : \"9")); },
        [&] { fs::remove(folder / info); },
        [&] { // without folders nobody knows
            fs::remove_all(folder / "app/Examples");
            write("app/Examples/b.zubpat", "b");
            fs::remove(folder / info);
            path_copyexamples();
        },
    };
    for (const auto& change : changes) {
        change();
        path_copyexamples();
        // synths vanishes from the copy with the last change, as the copy is replaced and not
        // added to. Then b is expected even after mine was written, because without subfolders
        // each call copies again.
        const bool folders = fs::exists(copy / "synths");
        const std::string file = folders ? mine : replaced(mine, "synths/a", "b");
        EXPECT_EQ(read(file), folders ? "a" : "b") << &change - changes;
        write(file, "mine");
        path_copyexamples();
        EXPECT_EQ(read(file), folders ? "mine" : "b") << &change - changes;
    }
}

TEST_F(SpecialFolders, ExamplesAreThoseOfTheProgramWhenNobodyCopiesThem) {
    write("app/Examples/synths/a.zubpat", "a");
    path_setsupportpath(id("app/Vx9"));
    EXPECT_EQ(path_examplesfolder(), 0); // no copy yet
    g_zub_target_flags &= ~(EDITION_PRODUCT_FOLDERS | EDITION_HOST);
    EXPECT_EQ(path_examplesfolder(), id("app/Examples"));
}

TEST_F(SpecialFolders, PackagesOfTheLastVersionAreTakenOver) {
    write_home("Documents/Zub 7/Packages/drums/a", "a");
    write_home(".config/Velloc/Zub 7/zubpackages.json", "{}");
    s_ready = 0;
    g_upcalls.packages_suspend_startup = [] { return 0L; };
    g_upcalls.zubdb_update_setready = [] { ++s_ready; };
    // Static so that the lambda reaches it without a capture. It is set to 0 apart from its
    // declaration because an initializer would run only once, even if the test is repeated.
    static int resumed;
    resumed = 0;
    g_upcalls.packages_resume_startup = [] { ++resumed; };
    // Asking for the folder starts the takeover, which may go on after the call returns.
    const t_pathid product = path_userzubfolder();
    for (int i = 0; i < 1000 && !s_ready; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_EQ(s_ready, 1);
    EXPECT_TRUE(path_exists(product, "Packages"));
    EXPECT_TRUE(fs::exists(home / "Documents/Zub 8/Packages/drums/a"));
    EXPECT_TRUE(fs::exists(home / ".config/Velloc/Zub 8/Settings/zubpackages.json"));
    EXPECT_EQ(posted(), "Zub copied your Zub 7 Packages to '~/Documents/Zub 8/Packages'.\n"
                        "Restart Zub to complete the transition process.");
    // The last step comes through the queue, which has to be run here; merely sleeping wouldn't
    // bring it.
    for (int i = 0; i < 1000 && !resumed; ++i) {
        sched_dequeue();
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    EXPECT_EQ(resumed, 1);
}

// Others that run have theirs beside it. What nobody has any more goes.
TEST_F(SpecialFolders, TemporaryFilesAreApartForEachProgram) {
    const auto own = [] {
        char path[PATH_NAME_SIZE] = "";
        path_toabsolutesystempath(path_tempfolder(), nullptr, path);
        return fs::path(path);
    };
    // The listing opens a descriptor of its own, but it does so in both counts, so their
    // difference is right.
    const auto open_files = [] {
        return std::distance(fs::directory_iterator("/proc/self/fd"), {});
    };
    // The name is taken from what follows the last dot, so andmore and not twentyoneletters. 20
    // letters stay whole, while the 23 of averylongnameofaprogram are cut to 19.
    const std::pair<const char*, const char*> programs[] = {
        {"com.example.song", "temp64-song"},
        {"com.example.twentylettersandnomo", "temp64-twentylettersandnomo"},
        {"com.example.twentyoneletters.andmore", "temp64-andmore"},
        {"com.example.averylongnameofaprogram", "temp64-averylongnameofapro"},
        {"", "temp64-Tindlework"},
    };
    for (const auto& [identifier, name] : programs) {
        const std::string program = "program of " + std::string(name);
        write(program + "/Contents/Info.json",
              "{\"CFBundleIdentifier\": \"" + std::string(identifier) + "\"}");
        g_mainbundle = bundle_get(folder / program);
        fs::remove_all(own()); // somebody has tidied up
        const fs::path place = own(), shared = place.parent_path();
        EXPECT_EQ(shared.filename(), name);
        EXPECT_EQ(place.filename(), std::to_string(getpid()));
        EXPECT_EQ((unsigned)fs::status(place).permissions(), 0700u);
        EXPECT_EQ(own(), place);

        fs::create_directory(shared / "left");
        fs::create_directory(shared / "held");
        std::ofstream(shared / "file") << "text";
        // Stands for another running program, whose lock marks its folder as in use. left has no
        // lock and must go, as must the loose file.
        const int held = open((shared / "held").c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
        ASSERT_EQ(flock(held, LOCK_EX), 0);
        fs::remove_all(place);
        const auto before = open_files();
        EXPECT_EQ(own(), place);
        EXPECT_EQ(open_files(), before + 1); // which keeps it from others
        EXPECT_TRUE(fs::exists(shared / "held"));
        EXPECT_FALSE(fs::exists(shared / "left") || fs::exists(shared / "file"));
        // LOCK_NB makes this fail at once, instead of hanging, if the lock on the shared folder
        // was kept after the cleaning.
        const int turn = open(shared.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
        EXPECT_EQ(flock(turn, LOCK_EX | LOCK_NB), 0); // others may look now
        close(turn);
        close(held);
    }
    g_mainbundle = nullptr;
}

// As from within another program, of which nobody knows where this one is.
TEST_F(SpecialFolders, NoProgramIsAroundTheTests) {
    pathobject found{};
    // Filled with a real folder first, as pathname is with a text below, to show that a failure
    // empties both.
    ASSERT_EQ(pathobject_frompath(&found, id()), 0);
    EXPECT_EQ(path_qdv_apppath(&found), -1);
    EXPECT_EQ(found.ref.folder, nullptr);
    char pathname[PATH_NAME_SIZE] = "before";
    EXPECT_EQ(path_qdv_getapppath(pathname), -1);
    EXPECT_STREQ(pathname, "");
}

TEST_F(SpecialFolders, AreAskedForAsOftenAsOneLikes) {
    write_home("Documents/Zub 7/Packages/drums/a", "a");
    write("song/song.txt", "");
    write("app/Examples/synths/a.zubpat", "a");
    path_setsupportpath(id("app/Vx9"));
    const t_pathid song = id("song");
    // Copied once ahead, so that the last check measures calls that find nothing to do.
    path_copyexamples();
    EXPECT_FALSE(keeps_something([] { path_userzubfolder_zub7_haspackages(); }));
    EXPECT_FALSE(keeps_something([&] { path_inprojectfolder_test(song); }));
    EXPECT_FALSE(keeps_something(path_copyexamples));
}

TEST_F(SpecialFolders, AreCopiedWholeOrNotAtAll) {
    write("a/one.txt", "1");
    write("a/deep/two.txt", "2");
    write("b/copy/old.txt", "old");
    _atomarray* const without = atomarray_new(0, nullptr);
    // Files are left out by their name without the ending: two.txt is missing from the copy,
    // though deep is made.
    atom name = {ATYPE_OBJ, {.as_obj = string_new("two")}};
    atomarray_appendatom(without, &name);
    bool copied = false;
    for_each_full_disk([&](const FullDisk& full) {
        // Not 0 to begin with, so a failed copy has to clear it.
        t_pathid made = 5;
        copied = !cocoa_utils_path_copyfolder(id("a"), id("b"), "copy", &made,
                                              copied ? nullptr : without);
        EXPECT_NE(copied, full.happened());
        EXPECT_EQ(made != 0, copied);
        // A failure must leave the old folder as it was; a success replaces it, so old.txt goes.
        EXPECT_EQ(listing("b"), copied ? "copy copy/deep copy/one.txt" : "copy copy/old.txt");
    });
    EXPECT_TRUE(copied);
    object_free(atom_getobj(&name));
    object_free(without);
    short release = 7;
    EXPECT_EQ(cocoa_utils_get_zub_bundle(&release), bundle_main());
    EXPECT_EQ(release, 0);
}

TEST_F(SpecialFolders, ExtrasComeFromTheProgramThenFromPackages) {
    // The list carries folder ids in the pointers themselves, with no objects behind them.
    g_upcalls.packages_createsubpathlist = [](const char* name, long) {
        _linklist* list = linklist_new();
        linklist_append(list, (void*)-5L);
        linklist_append(list, (void*)-6L);
        return list;
    };
    // Notes each folder with its options, and checks that the filter answers 0 for a patch and 1
    // for another file.
    g_upcalls.jmenu_enumerate_path = [](void*, void*, short folder, long options, auto skip, void*,
                                        _hashtab*, const char*) {
        s_menu += std::to_string(folder) + ":" + std::to_string(options) + " ";
        EXPECT_EQ(skip(0, "a.zubpat"), 0);
        EXPECT_EQ(skip(0, "b.txt"), 1);
    };
    extras_setpath(-4);
    extras_enumerate(nullptr, nullptr);
    receiver* const zub = receiver_new("zub");
    void* const before = std::exchange(gensym("zub")->thing, zub);
    heard();
    extras_update();
    EXPECT_EQ(heard(), "zub: refreshmenu extrapackage");
    // Put back before the receiver is freed, or the symbol would point to freed memory.
    gensym("zub")->thing = before;
    freeobject(zub);
    extras_packages_enumerate(nullptr, nullptr);
    EXPECT_EQ(s_menu, "-4:3 -5:3 -6:11 ");
    EXPECT_NE(extras_fromname("a"), 0);
    // Without a folder of the program, the search path has that of a package.
    s_menu = "";
    // The text is cleared within, or its growth would count as something kept.
    EXPECT_FALSE(keeps_something([] {
        s_menu.clear();
        extras_enumerate(nullptr, nullptr);
    }));
    s_menu = "";
    // -5 is now the program's folder and a package's too, and must be listed only once.
    extras_setpath(-5);
    extras_enumerate(nullptr, nullptr);
    extras_packages_enumerate(nullptr, nullptr);
    EXPECT_EQ(s_menu, "-5:3 -6:11 ");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
