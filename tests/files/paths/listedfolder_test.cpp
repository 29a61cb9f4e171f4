// What folders hold, and what tells a file from a later one, without a handle on either.
#include "files/paths/filestamp.h"
#include "files/paths/listedfolder.h"
#include "tests/support/folder.h"

#include <chrono>
#include <sys/stat.h>

namespace fs = std::filesystem;

using ListedFolders = FolderTest;
using FileStamps = FolderTest;

TEST_F(ListedFolders, TellWhatLiesInThem) {
    for (const char* const name : {"b.txt", "A/x", "tool.zbo/x", "odd:name", "a.txt", ".hidden"})
        write(name, "");
    fs::create_directory_symlink("A", folder / "link");
    ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);
    const listedfolder all{diskfolder(id())};
    std::string told;
    for (const folderentry& each : all.entries)
        told += each.name + (each.folder ? "/" : "") + (each.link ? "@ " : " ");
    // A slash marks folders and an @ marks links. tool.zbo is a folder on the disk but is told as
    // a file, link isn't called a folder though it leads to A, and the pipe is left out
    // altogether. The colon of odd:name comes back as U+F03A, so a listed name can differ from the
    // one on the disk.
    EXPECT_EQ(told, ".hidden A/ a.txt b.txt link@ odd\uF03Aname tool.zbo ");
    EXPECT_TRUE(all.there);
    EXPECT_TRUE(all.holds("b.txt"));
    EXPECT_FALSE(all.holds("B.txt"));
    EXPECT_TRUE(all.holdsfiles());
    // Entry 5, counted from 0, is odd:name. pathof has to turn U+F03A back into the colon, or the
    // path would lead nowhere.
    EXPECT_EQ(all.pathof(all.entries[5]), (folder / "odd:name").string());
    EXPECT_EQ(all.id(), id());

    write("upper/lower/x", "");
    const listedfolder upper((folder / "upper").string());
    ASSERT_EQ(upper.entries.size(), 1u);
    // Only what lies directly in the folder counts: upper holds nothing but lower, and the file x
    // is one level further down.
    EXPECT_FALSE(upper.holdsfiles());
    EXPECT_TRUE(listedfolder(upper.pathof(upper.entries[0])).holdsfiles());
    const listedfolder missing((folder / "missing").string());
    EXPECT_FALSE(missing.there);
    EXPECT_TRUE(missing.entries.empty());
    EXPECT_EQ(missing.id(), 0);

    EXPECT_EQ(diskfolder(id("A")).path, (folder / "A").string());
    for (const t_pathid none : {0, 5, -30000})
        EXPECT_EQ(diskfolder(none).path, "") << none;
    EXPECT_FALSE(listedfolder(diskfolder((t_pathid)0)).there);
}

TEST_F(FileStamps, DifferOnceAFileWasChanged) {
    const auto date = fs::file_time_type::clock::from_sys(
        std::chrono::sys_time<std::chrono::nanoseconds>(std::chrono::seconds(1000000000)));
    // The date is set after the write, because writing gives the file the current time and would
    // spoil every comparison below.
    const auto stamp = [&](const char* text, std::chrono::nanoseconds later) {
        write("a", text);
        fs::last_write_time(folder / "a", date + later);
        return filestamp("a", id());
    };
    EXPECT_FALSE(filestamp("a", id()));
    EXPECT_FALSE(filestamp("/", id())); // no name of a file
    const FileStamp first = stamp("one", std::chrono::nanoseconds(0));
    EXPECT_TRUE(first);
    EXPECT_EQ(first.size, 3);
    EXPECT_EQ(first.seconds, 1000000000);
    EXPECT_EQ(first, filestamp((folder / "a").string()));
    // Both texts have 3 bytes and the same date, so the stamps are equal although the contents
    // differ. "three" has 5 bytes and is told apart by its size.
    EXPECT_EQ(first, stamp("two", std::chrono::nanoseconds(0)));
    EXPECT_NE(first, stamp("three", std::chrono::nanoseconds(0)));
    EXPECT_NE(first, stamp("one", std::chrono::nanoseconds(1)));
    EXPECT_NE(first, stamp("one", std::chrono::seconds(1)));
    EXPECT_TRUE(stamp("", std::chrono::seconds(0))); // an empty file is one, too
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
