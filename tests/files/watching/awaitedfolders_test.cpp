#include "files/watching/awaitedfolders.h"
#include "tests/files/support/search.h"
#include "zub/qelem.h"

using AwaitedFolders = SearchTest;

// One folder after the other appears on the way to it.
TEST_F(AwaitedFolders, AreToldOnceWhenTheyCome) {
    int told = 0;
    id("home");
    const std::string path = folder / "home/Zub/Packages";
    for (int i = 0; i < 2; ++i)
        await_folder(path, [&] { ++told; });
    std::filesystem::create_directory(folder / "home/Zub");
    wait_for_notice();
    settle();
    EXPECT_EQ(told, 0);
    write("home/Zub/Packages/Song/readme.txt", "la");
    wait_for_notice();
    settle();
    EXPECT_EQ(told, 1);
    std::filesystem::remove_all(folder / "home/Zub/Packages");
    write("home/Zub/Packages/Song/readme.txt", "la");
    settle();
    EXPECT_EQ(told, 1);
    // One that is there already is told soon, never at once: its owner may ask again and again.
    for (int i = 0; i < 3; ++i)
        await_folder(path, [&] { ++told; });
    EXPECT_EQ(told, 1);
    sched_dequeue();
    EXPECT_EQ(told, 2);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
