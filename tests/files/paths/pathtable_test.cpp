/*
 * Exercises the table that numbers folders with negative identifiers, from handing them out to
 * running out of them. Two tests use up much or all of the range, so they run as death tests in a
 * process of their own and report through stderr. The others work on real folders: they move,
 * replace or delete them on disk and check that an identifier obtained earlier still leads to the
 * same folder. In these tests id() also creates a folder that is not there yet.
 */
#include "files/paths/folderplace.h"
#include "files/paths/pathobject.h"
#include "files/searchpath/searchpath.h"
#include "tests/support/folder.h"
#include "zub/symbol.h"

#include <cstdio>
#include <deque>
#include <set>
#include <thread>
#include <vector>

namespace fs = std::filesystem;

namespace {

using PathTable = FolderTest;

// Folders that need no disk.
t_pathid register_another() {
    // A deque does not move its elements when one is added at the end, so the address put into a
    // record stays valid, and being static keeps the places alive until the process ends. A new
    // place each time means a new identifier each time.
    static std::deque<folderplace> places;
    places.emplace_back();
    pathobject record{0, {&places.back(), nullptr}};
    return pathobject_genpath(&record);
}

void fill_table() {
    start_kernel();
    const t_pathid application = path_getapppath();
    t_pathid last = application;
    // Identifiers count down from the application's -1. At -1023 the 1024 slots, counting slot 0,
    // are used up, so the next folder, -1024, makes the table grow to 1536.
    while (last > -1023)
        last = register_another();
    const long before = path_tablesize();
    last = register_another();
    fprintf(stderr, "%d %ld %d %ld", application, before, last, path_tablesize());
    const bool early = path_tableisfull();
    // Registration returns 0 once no number is left, which ends the loop with -32768 as the last
    // one given.
    while (const t_pathid next = register_another())
        last = next;
    fprintf(stderr, " %d %d %d%d", last, register_another(), early, path_tableisfull());
    // Slot 0 and the identifiers down to -32768 need 32769 slots, so that size is accepted with 0,
    // while 0 and 32770 are refused with -1.
    fprintf(stderr, " %ld%ld%ld\n", path_allocate_internal(0, 1), path_allocate_internal(32769, 1),
            path_allocate_internal(32770, 1));
    exit(0);
}

void search_many_folders(const TestFolder& files) {
    start_kernel();
    files.write("searched/inside/x", "");
    // Numbered before the loop, so that building the list has no need to take a number for it
    // afterwards.
    const t_pathid searched = files.id("searched");
    while (register_another() > -30000) {
    }
    const long before = path_listcount(s_pathlist_search);
    // The list is expected to grow by the folder itself and not by the one inside it. The next new
    // folder then gets -30001, which shows that the search used up no number.
    path_build(&s_pathlist_search, searched, 1);
    fprintf(stderr, "%ld more, then %d\n", path_listcount(s_pathlist_search) - before,
            files.id("elsewhere"));
    exit(0);
}

} // namespace

TEST_F(PathTable, KeepsNumbersForFoldersThatAreNotSearched) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(search_many_folders(*this), testing::ExitedWithCode(0), "1 more, then -30001");
}

TEST_F(PathTable, GrowsUntilItHasNoMoreNumbers) {
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // a program of its own, with an empty table
    EXPECT_EXIT(fill_table(), testing::ExitedWithCode(0), "-1 1024 -1024 1536 -32768 0 01 -10-1");
}

TEST_F(PathTable, OneFolderHasOneIdentifier) {
    const t_pathid music = id("music");
    // The target is relative to the link's own folder, so the link leads to the music folder made
    // above.
    fs::create_directory_symlink("music", folder / "link");
    EXPECT_EQ(id("link"), music);
    EXPECT_EQ(id("music/../music/."), music);
    EXPECT_NE(id("other"), music);
    t_pathid found;
    EXPECT_EQ(path_getpath(id(), "Music", &found), 0); // as written on another system
    EXPECT_EQ(found, music);
}

TEST_F(PathTable, ThreadsAgreeOnIdentifiers) {
    constexpr int count = 100;
    for (int i = 0; i < count; ++i)
        fs::create_directory(folder / std::to_string(i));
    std::vector<t_pathid> found[4];
    std::vector<std::thread> threads;
    // The threads register the same folders at the same time, and each writes to its own vector,
    // so the table is the one thing they share.
    for (auto& mine : found)
        threads.emplace_back([&] {
            for (int i = 0; i < count; ++i) {
                pathobject record;
                pathobject_fromdiskpath(&record, folder / std::to_string(i));
                mine.push_back(pathobject_genpath(&record));
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    for (const auto& mine : found)
        EXPECT_EQ(mine, found[0]);
    // Equal lists alone would also pass if every call had returned 0; 100 different values rule
    // that out.
    EXPECT_EQ(std::set<t_pathid>(found[0].begin(), found[0].end()).size(), count);
}

TEST_F(PathTable, FollowsFoldersThatMove) {
    const t_pathid music = id("music"), drums = id("music/drums");
    write("music/drums/a.txt", "a");
    fs::rename(folder / "music", folder / "songs");
    EXPECT_TRUE(path_exists(drums, "a.txt"));
    char name[FILE_NAME_SIZE];
    t_pathid parent;
    EXPECT_EQ(path_getname(drums, name, &parent), 0);
    EXPECT_EQ(parent, music);
    EXPECT_EQ(id("songs"), music);
    EXPECT_NE(id("music"), music); // another folder has the old name now
    EXPECT_TRUE(path_exists(drums, "a.txt"));
    const t_pathid other = id("music/drums"); // as is another one inside it
    fs::rename(folder / "songs", folder / "tunes");
    EXPECT_EQ(id("tunes"), music); // it is seen before what lies in it
    // A decoy at the place drums had before the move. It holds c.txt and no a.txt, so the next
    // check passes only if the identifier went along with the folder.
    write("songs/drums/c.txt", "c");
    EXPECT_TRUE(path_exists(drums, "a.txt"));
    fs::rename(folder / "tunes", folder / "songs2");
    write("tunes/drums/c.txt", "c");
    EXPECT_TRUE(path_exists(drums, "a.txt")); // it is asked for first
    EXPECT_EQ(id("music/drums"), other);
    fs::rename(folder / "songs2", folder / "songs3");
    EXPECT_EQ(id("songs3"), music);
    // A folder put back from a backup is the same one for its user.
    fs::remove_all(folder / "songs3");
    // With the original gone, a new folder at its last known place takes over the identifier.
    // Earlier, a new "music" got another one because the original lived on as "songs".
    write("songs3/b.txt", "b");
    EXPECT_TRUE(path_exists(music, "b.txt"));
    EXPECT_EQ(id("songs3"), music);
}

// Though the one around it went.
TEST_F(PathTable, LeavesFoldersWhereTheyAre) {
    const t_pathid music = id("music"), drums = id("music/drums");
    write("music/drums/a.txt", "a");
    write("music/b.txt", "b");
    fs::rename(folder / "music", folder / "songs");
    fs::create_directory(folder / "music");
    // Now drums is back under its first path, but in a new parent, while the old parent lives on
    // as songs. Looking for drums through its parent's identifier would lead to songs, where it no
    // longer is.
    fs::rename(folder / "songs/drums", folder / "music/drums");
    EXPECT_TRUE(path_exists(music, "b.txt"));
    EXPECT_TRUE(path_exists(drums, "a.txt"));
    EXPECT_EQ(id("songs"), music);
    EXPECT_EQ(id("music/drums"), drums);
}

// Also when nobody has asked for the folder that moves, nor for those between.
TEST_F(PathTable, FollowsAFolderWhoseSurroundingsMove) {
    const t_pathid deep = id("songs/2026/drums/loud");
    write("songs/2026/drums/loud/a.txt", "a");
    const struct {
        const char *from, *to;
    } moves[] = {
        {"songs", "tunes"}, {"tunes/2026", "tunes/new"}, {"tunes/new/drums", "tunes/new/beats"}};
    // Each move renames one level higher up, from the outermost inwards, and the check after it
    // makes the table catch up before the next one.
    for (const auto& [from, to] : moves) {
        fs::rename(folder / from, folder / to);
        EXPECT_TRUE(path_exists(deep, "a.txt")) << to;
    }
    EXPECT_EQ(id("tunes/new/beats/loud"), deep);
    fs::remove_all(folder / "tunes");
    EXPECT_FALSE(path_exists(deep, "a.txt"));
}

TEST_F(PathTable, KnowsWhatLiesBelow) {
    const t_pathid top = id("a"), below = id("a/b/c"), beside = id("ab");
    // A folder counts as lying in itself, and 0 matches nothing on either side. "ab" begins with
    // the same letter as "a" but lies beside it, so comparing the start of the text is not enough.
    const struct {
        t_pathid id, ancestor;
        long result;
    } cases[] = {{below, top, 1},  {top, top, 1}, {top, below, 0},
                 {beside, top, 0}, {top, 0, 0},   {0, top, 0}};
    for (const auto& c : cases)
        EXPECT_EQ(path_inpath(c.id, c.ancestor), c.result);
}

TEST_F(PathTable, ReportsOnlyEmptySlots) {
    EXPECT_EQ(path_indexlookup(5), nullptr);
    EXPECT_EQ(path_indexlookup(0), path_indexlookup(path_getdefault()));
    EXPECT_EQ(path_indexlookup(-32767), nullptr);
    EXPECT_EQ(posted(), "");
    // The last slot, still unused with so few folders. An identifier is the negative of its slot:
    // with 1024 slots, -1023 is looked up and the message names 1023. Numbers outside the table
    // return nullptr without a message.
    const long empty = path_tablesize() - 1;
    EXPECT_EQ(path_indexlookup(-empty), nullptr);
    EXPECT_EQ(posted(), "path_indexlookup: NULL pointer at " + std::to_string(empty));
}

// Under names by which plug-ins find them.
TEST_F(PathTable, IsPublished) {
    const std::pair<const char*, void*> things[] = {
        {"##temppath##", (void*)path_tempfolder},
        {"__pathlist_search__", &s_pathlist_search},
        {"__pathlist_startup__", &s_pathlist_startup},
        {"__pathlist_help__", &s_pathlist_help},
        {"__pathlist_default__", &s_pathlist_default},
        {"__locatefile_extended_flags__", (void*)locatefile_extended_flags},
        {"__path_getsearchpath_forcontext__", (void*)path_getsearchpath_forcontext}};
    // The lists are published by the address of their variable, so whoever holds it also sees a
    // list that is built later.
    for (const auto& [name, thing] : things)
        EXPECT_EQ(gensym(name)->thing, thing) << name;
    EXPECT_EQ(*(int16_t*)gensym("__pref_resfile__")->thing, -1);
}

TEST_F(PathTable, MakesFolders) {
    write("old/file", "x");
    t_pathid made;
    EXPECT_EQ(path_createfolder(id(), "old", &made), 0);
    EXPECT_EQ(listing("old"), "file");
    // Unlike path_createfolder, which keeps what is there, this empties an existing folder, and
    // the folder still has the same identifier afterwards.
    EXPECT_EQ(path_createnewfolder(id(), "old", &made), 0);
    EXPECT_EQ(listing("old"), "");
    EXPECT_EQ(made, id("old"));
    write("plain", "x");
    // None of these can name a new folder: "plain" is a file and "a/b" has two parts. The listing
    // below shows that the refusals neither removed nor left anything.
    for (const char* name : {"", ".", "..", "plain", "a/b"})
        EXPECT_NE(path_createnewfolder(id(), name, &made), 0) << name;
    EXPECT_EQ(listing(), "old plain");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
