#include "files/watching/awaitedfolders.h"
#include "tests/files/support/search.h"
#include "tests/support/kept.h"
#include "zub/qelem.h"

using AwaitedFolders = SearchTest;

static int s_told;
static void tell(const std::string&) {
    ++s_told;
}

// One folder after the other appears on the way to it.
TEST_F(AwaitedFolders, AreToldOnceWhenTheyCome) {
    s_told = 0;
    id("home");
    const std::string path = folder / "home/Zub/Packages";
    for (int i = 0; i < 2; ++i)
        await_folder(path, tell);
    std::filesystem::create_directory(folder / "home/Zub");
    wait_for_notice();
    settle();
    EXPECT_EQ(s_told, 0);
    write("home/Zub/Packages/Song/readme.txt", "la");
    wait_for_notice();
    settle();
    EXPECT_EQ(s_told, 1);
    std::filesystem::remove_all(folder / "home/Zub/Packages");
    write("home/Zub/Packages/Song/readme.txt", "la");
    settle();
    EXPECT_EQ(s_told, 1);
    // One that is there already is told soon, never at once: its owner may ask again and again.
    for (int i = 0; i < 3; ++i)
        await_folder(path, tell);
    EXPECT_EQ(s_told, 1);
    sched_dequeue();
    EXPECT_EQ(s_told, 2);
    EXPECT_FALSE(keeps_something([&] {
        await_folder(path, tell);
        sched_dequeue();
    }));
}

// As to a drive that isn't there now.
TEST_F(AwaitedFolders, MayLieBehindLinks) {
    s_told = 0;
    static std::string s_path;
    id("home");
    id("media");
    std::filesystem::create_directory_symlink("../media/drive", folder / "home/away");
    std::filesystem::create_directory_symlink(folder / "home/away/sounds", folder / "home/sounds");
    await_folder(folder / "home/sounds", tell);
    await_folder(folder / "home/sounds", [](const std::string& path) { s_path = path; });
    std::filesystem::create_directory(folder / "media/drive");
    wait_for_notice();
    settle();
    EXPECT_EQ(s_told, 0);
    std::filesystem::create_directory(folder / "media/drive/sounds");
    wait_for_notice();
    settle();
    EXPECT_EQ(s_told, 1);
    EXPECT_EQ(s_path, folder / "home/sounds"); // others who await it are told, too
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
