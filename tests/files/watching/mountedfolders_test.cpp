// What the system's table of mounts tells when it changes.
#include "files/watching/mountedfolders.h"
#include "tests/support/folder.h"

using MountedDrives = FolderTest;

TEST_F(MountedDrives, AreToldOnceWhenTheyComeAndGo) {
    // Lines as in /proc/self/mountinfo: the fifth field is the folder, with a space written as the
    // octal \040.
    const std::string root = "21 1 8:1 / / rw - ext4 a rw\n";
    const std::string drive = "30 21 0:7 / /media/my\\040drive rw - tmpfs none rw\n";
    write("table", root + drive);
    MountedFolders mounted((folder / "table").c_str());
    using Folders = std::vector<std::string>;
    // The table read at the start is what later ones are compared with, so it is no change.
    EXPECT_EQ(mounted.takeChanges(), Folders());
    // Each table is compared with the one before. A new mount number for the same folder tells of
    // it once. In the fifth table \134 becomes a backslash, while \089 isn't octal and \04 is too
    // short, so both stay as they are.
    const std::pair<std::string, Folders> tables[] = {
        {root, {"/media/my drive"}}, // it went
        {root, {}},
        {root + drive, {"/media/my drive"}},
        {root + "31" + drive.substr(2), {"/media/my drive"}}, // another one in its place
        {root + "32 21 0:8 / /a\\134b\\089c\\04 rw\n33 21 0:9 / /z rw\nno mount\n",
         {"/a\\b\\089c\\04", "/media/my drive", "/z"}},
        {"", {"/", "/a\\b\\089c\\04", "/z"}},
    };
    for (const auto& [table, changes] : tables) {
        write("table", table);
        EXPECT_EQ(mounted.takeChanges(), changes) << table;
    }
    // Without a table there is no file to wait for and nothing to tell.
    MountedFolders none((folder / "missing").c_str());
    EXPECT_EQ(none.getFile(), -1);
    EXPECT_EQ(none.takeChanges(), Folders());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
