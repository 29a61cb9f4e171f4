#include "files/loading/extras.h"
#include "files/searchpath/searchpath.h"
#include "kernel/upcalls.h"
#include "tests/support/folder.h"
#include "zub/linklist.h"

#include <atomic>
#include <chrono>
#include <thread>

namespace fs = std::filesystem;

namespace {

// With the product folders managed, and clean.
class SpecialFolders : public FolderTest {
protected:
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
    void write_home(const std::string& name, const std::string& text) const {
        write(fs::path(home / name).lexically_relative(folder), text);
    }

    const kernel_upcalls upcalls = g_upcalls;
    const uint32_t edition = g_zub_target_flags;
    fs::path home;
};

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
    fs::last_write_time(copy / "synths", fs::file_time_type::clock::now() - std::chrono::hours(9));
    path_copyexamples();
    EXPECT_EQ(read(mine), "a");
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
    const t_pathid product = path_userzubfolder();
    for (int i = 0; i < 1000 && !s_ready; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_EQ(s_ready, 1);
    EXPECT_TRUE(path_exists(product, "Packages"));
    EXPECT_TRUE(fs::exists(home / "Documents/Zub 8/Packages/drums/a"));
    EXPECT_TRUE(fs::exists(home / ".config/Velloc/Zub 8/Settings/zubpackages.json"));
    EXPECT_EQ(posted(), "Zub copied your Zub 7 Packages to '~/Documents/Zub 8/Packages'.\n"
                        "Restart Zub to complete the transition process.");
}

TEST_F(SpecialFolders, ExtrasComeFromTheProgramThenFromPackages) {
    g_upcalls.packages_createsubpathlist = [](const char* name, long) {
        _linklist* list = linklist_new();
        linklist_append(list, (void*)-5L);
        linklist_append(list, (void*)-6L);
        return list;
    };
    g_upcalls.jmenu_enumerate_path = [](void*, void*, short folder, long options, auto skip, void*,
                                        _hashtab*, const char*) {
        s_menu += std::to_string(folder) + ":" + std::to_string(options) + " ";
        EXPECT_EQ(skip(0, "a.zubpat"), 0);
        EXPECT_EQ(skip(0, "b.txt"), 1);
    };
    extras_setpath(-4);
    extras_enumerate(nullptr, nullptr);
    extras_update();
    extras_packages_enumerate(nullptr, nullptr);
    EXPECT_EQ(s_menu, "-4:3 -5:3 -6:11 ");
    EXPECT_NE(extras_fromname("a"), 0);
    // Without a folder of the program, the search path has that of a package.
    s_menu = "";
    extras_setpath(-5);
    extras_enumerate(nullptr, nullptr);
    extras_packages_enumerate(nullptr, nullptr);
    EXPECT_EQ(s_menu, "-5:3 -6:11 ");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
