// Names of files as they stand on disk, and how they are found in other letters.
#include "files/paths/diskname.h"
#include "files/paths/disktree.h"
#include "tests/support/folder.h"
#include "tests/support/toldcalls.h"

#include <chrono>
#include <cstring>

namespace fs = std::filesystem;

using DiskNames = ToldCalls<FolderTest>;

// Runs the calls below and compares their answers with the stored ones, so a changed answer shows
// as a difference from that text.
TEST_F(DiskNames, AreAsStored) {
    tell_calls(
        "tests/files/paths/disknames.txt",
        [&] {
            // U+F03A and U+F05C are 0xF000 plus the codes of the colon and the backslash, and
            // U+F03B and U+F05D are their next neighbours. "\xEF\x80" is a three-byte character
            // cut short. "@[`{" are the characters just outside A to Z and a to z, where a
            // careless change of case would go wrong. The last name mixes a letter with a separate
            // accent, ready-made accented letters and ones whose case is special.
            for (const std::string name : {"a",
                                           "a:b\\c",
                                           "\uF03A",
                                           "x\uF05Cy\uF03Az",
                                           "\xEF\x80",
                                           "\uF03B\uF05D",
                                           "",
                                           ".",
                                           "..",
                                           "...",
                                           "/",
                                           "/a",
                                           "/a/b",
                                           "/a/b/",
                                           "a/b",
                                           "\u00c4/B.App",
                                           ".app",
                                           "Tool.ZBO",
                                           "a.bundle",
                                           "b.component",
                                           "c.framework",
                                           "d.vst",
                                           "e.vst3",
                                           "f.application",
                                           "g.txt",
                                           "AZaz@[`{",
                                           "A\u0308\u00c9\u00df \u0130"}) {
                title(name);
                // Whether the way there and back returns the same name is recorded, not demanded.
                CALL(disk_name(name), system_name(name), disk_name(system_name(name)) == name);
                CALL(disk_isfilename(name), package_suffix(name), name_key(name));
                CALL(disk_foldername(name), disk_lastname(name));
            }
            // The length is given because a plain literal would end at the zero byte, and the call
            // would see only "a".
            CALL(disk_isfilename(std::string("a\0b", 3)));
            for (const char* const folder : {"", "/", "/a", "/a/"})
                CALL(disk_join(folder, "b"), folder);
            // "/ab" begins with the letters of "/a" but does not lie in it, so comparing the
            // beginning is not enough. Equal paths, the root and the reverse direction are asked
            // too.
            for (const auto& [path, folder] : {std::pair{"/a/b", "/a"},
                                               {"/ab", "/a"},
                                               {"/a", "/a"},
                                               {"/a", "/"},
                                               {"/a", "/a/b"},
                                               {"/b/a", "/a"}})
                CALL(disk_isinside(path, folder), path, folder);
            // Asked in both directions, so that an order that contradicts itself would show, and
            // for equal names as well.
            for (const auto& [name, other] : {std::pair{"a", "B"},
                                              {"B", "a"},
                                              {"a", "A"},
                                              {"A", "a"},
                                              {"a", "a"},
                                              {"ab", "A"},
                                              {"A", "ab"}})
                CALL(entry_isbefore(name, other), name, other);
            title("what has no room");
            for (const long length : {510, 511, 512, 2046, 2047, 2048})
                for (const std::string end : {"", "\u00e4", "\u20ac"}) {
                    const std::string text = std::string(length, 'x') + end;
                    // Eight bytes longer than a path name may be and filled with a mark. If the
                    // last mark is gone, a copy ran far past its end.
                    std::vector<char> room(PATH_NAME_SIZE + 8, '#');
                    copy_filename(room.data(), text);
                    // Measured at once, as the next copy uses the same room.
                    const size_t file = strlen(room.data());
                    copy_pathname(room.data(), text);
                    const size_t path = strlen(room.data());
                    CALL(fit_pathname(room.data(), text), length, end, file, path,
                         strlen(room.data()), room.back() == '#');
                }
        },
        3);
}

TEST_F(DiskNames, AreFoundInOtherLetters) {
    for (const char* const name : {"Verse.TXT", "caf\u00e9", "b", "B", "Two", "tWo", "sub/Inner"})
        write(name, "");
    // An exact name wins over one in other letters, so "b" and "B" each find themselves. Accents
    // match whether they are written as one character or as a letter and a mark.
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
    // Made after the files were written, and then asked for one name after another.
    const foldernames names(folder);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.written);
        std::string name = c.written;
        EXPECT_EQ(disk_findname(folder, name), *c.found != 0);
        // The name is replaced by the one on disk only on success, and otherwise stays as it was
        // written.
        EXPECT_EQ(name, *c.found ? c.found : c.written);
        if (*c.written && *c.written != '.') {
            name = c.written;
            EXPECT_EQ(names.find(name), *c.found != 0);
            EXPECT_EQ(name, *c.found ? c.found : c.written);
        }
    }
    std::string verse = "Verse.TXT";
    // Neither a missing folder nor a file in the place of a folder is an error. They just hold no
    // names.
    EXPECT_FALSE(foldernames(folder / "missing").find(verse));
    EXPECT_FALSE(foldernames(folder / "b").find(verse));

    const std::string home = folder;
    // Doubled slashes and those at the end are dropped, and each part is corrected by itself. One
    // missing part makes the whole path fail, and so does a path that does not begin at the root.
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
        // After a failure nothing is expected of the text in path.
        if (!found.empty()) {
            EXPECT_EQ(path, found);
        }
    }
}

// A folder that is looked through again and again is read once, until its date changes.
TEST_F(DiskNames, AreReadAgainWhenTheFolderChanged) {
    const fs::path inner = folder / "inner";
    // A second in 2001, far enough back that the folder does not count as changed just now. The
    // conversion is needed because the clock of files may count from another start.
    const auto long_ago = fs::file_time_type::clock::from_sys(
        std::chrono::sys_time<std::chrono::nanoseconds>(std::chrono::seconds(1000000000)));
    // The date is set after the file is written, because a new entry changes the date of its
    // folder.
    const auto add = [&](const char* name, fs::file_time_type date) {
        write(std::string("inner/") + name, "");
        fs::last_write_time(inner, date);
    };
    // Each question makes a new object, so what was read before must be kept outside of it. The
    // name is a copy, as find() writes into it.
    const auto holds = [&](std::string name) { return foldernames(inner).find(name); };
    add("One", long_ago);
    EXPECT_TRUE(holds("one"));
    add("Two", long_ago);
    EXPECT_FALSE(holds("two")); // nothing told of it
    // A single nanosecond is enough, so dates must be compared in full and not in seconds.
    add("Three", long_ago + std::chrono::nanoseconds(1));
    EXPECT_TRUE(holds("two") && holds("three"));
    add("Four", long_ago + std::chrono::seconds(1));
    EXPECT_TRUE(holds("four"));

    // Another folder of the same name and date.
    fs::rename(inner, folder / "before");
    // Creates the folder anew and gives it the date that was last seen. Path and date are the same
    // as before, so something else must tell the two folders apart.
    add("Five", long_ago + std::chrono::seconds(1));
    EXPECT_TRUE(holds("five"));
    EXPECT_FALSE(holds("one"));

    // What changed just now may change again without another date.
    const auto soon = fs::file_time_type::clock::now() + std::chrono::hours(1);
    // Both files get this same date. "seven" is found only if a folder with so recent a date is
    // read again each time.
    add("Six", soon);
    EXPECT_TRUE(holds("six"));
    add("Seven", soon);
    EXPECT_TRUE(holds("seven"));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
