// Names of files as they stand on disk, and how they are found in other letters.
#include "files/paths/diskname.h"
#include "tests/support/folder.h"

#include <chrono>

namespace fs = std::filesystem;

using DiskNames = FolderTest;

TEST_F(DiskNames, AreFoundInOtherLetters) {
    for (const char* const name : {"Verse.TXT", "caf\u00e9", "b", "B", "Two", "tWo", "sub/Inner"})
        write(name, "");
    const struct {
        const char *written, *found; // empty: there is none
    } cases[] = {{"Verse.TXT", "Verse.TXT"},
                 {"verse.txt", "Verse.TXT"},
                 {"cafe\u0301", "caf\u00e9"},
                 {"CAF\u00c9", "caf\u00e9"},
                 {"b", "b"},
                 {"B", "B"},
                 {"two", "Two"}, // of several, the first in the order of bytes
                 {"SUB", "sub"},
                 {"missing", ""},
                 {"", ""},
                 {"..", ""},
                 {"sub/Inner", ""}};
    const foldernames names(folder);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.written);
        std::string name = c.written;
        EXPECT_EQ(disk_findname(folder, name), *c.found != 0);
        EXPECT_EQ(name, *c.found ? c.found : c.written);
        if (*c.written && *c.written != '.') {
            name = c.written;
            EXPECT_EQ(names.find(name), *c.found != 0);
            EXPECT_EQ(name, *c.found ? c.found : c.written);
        }
    }
    std::string verse = "Verse.TXT";
    EXPECT_FALSE(foldernames(folder / "missing").find(verse));
    EXPECT_FALSE(foldernames(folder / "b").find(verse));

    const std::string home = folder;
    const std::pair<std::string, std::string> paths[] = {
        {home + "/SUB/inner//", home + "/sub/Inner"},
        {home + "/sub/Inner", home + "/sub/Inner"},
        {home + "/none/Inner", ""},
        {home + "/sub/none", ""},
        {"/", "/"},
        {"//", "/"},
        {"sub/Inner", ""},
        {"docs", ""}, // though the program may have been started beside it
        {"", ""}};
    for (const auto& [written, found] : paths) {
        std::string path = written;
        EXPECT_EQ(disk_findpath(path), !found.empty()) << written;
        if (!found.empty()) {
            EXPECT_EQ(path, found);
        }
    }
}

// A folder that is looked through again and again is read once, until its date changes.
TEST_F(DiskNames, AreReadAgainWhenTheFolderChanged) {
    const fs::path inner = folder / "inner";
    const auto long_ago = fs::file_time_type::clock::from_sys(
        std::chrono::sys_time<std::chrono::nanoseconds>(std::chrono::seconds(1000000000)));
    const auto add = [&](const char* name, fs::file_time_type date) {
        write(std::string("inner/") + name, "");
        fs::last_write_time(inner, date);
    };
    const auto holds = [&](std::string name) { return foldernames(inner).find(name); };
    add("One", long_ago);
    EXPECT_TRUE(holds("one"));
    add("Two", long_ago);
    EXPECT_FALSE(holds("two")); // nothing told of it
    add("Three", long_ago + std::chrono::nanoseconds(1));
    EXPECT_TRUE(holds("two") && holds("three"));
    add("Four", long_ago + std::chrono::seconds(1));
    EXPECT_TRUE(holds("four"));

    // Another folder of the same name and date.
    fs::rename(inner, folder / "before");
    add("Five", long_ago + std::chrono::seconds(1));
    EXPECT_TRUE(holds("five"));
    EXPECT_FALSE(holds("one"));

    // What changed just now may change again without another date.
    const auto soon = fs::file_time_type::clock::now() + std::chrono::hours(1);
    add("Six", soon);
    EXPECT_TRUE(holds("six"));
    add("Seven", soon);
    EXPECT_TRUE(holds("seven"));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
