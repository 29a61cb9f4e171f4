/*
 * Checks the zubdb_ functions: how folders are written in the index, when queries are answered,
 * which single files are known and how quotes are doubled. Queries work only while a FileIndex
 * lives, whereas single files are remembered without one. Calls that would keep an index up to
 * date are held to fixed answers.
 */
#include "browser/search/filedatabase.h"
#include "files/searchpath/searchpath.h"
#include "tests/browser/support/fileindex.h"
#include "tests/support/folder.h"
#include "zub/database.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <string>

namespace fs = std::filesystem;

using FileDatabase = FolderTest;

// Files that refer to others keep these forms: each has to lead back to its folder.
TEST_F(FileDatabase, NamesFoldersInFormsThatLeadBack) {
    const fs::path home = getenv("HOME");
    // Set for the whole process, so it is taken back at the end of the test.
    path_setsupportpath(id("app/Vx9"));
    fs::create_directories(home / "songs/ä");
    fs::create_directories(home / "VSTs");
    const struct {
        fs::path folder;
        const char* form;
    } cases[] = {
        {home / "songs/ä", "~/songs/ä"},
        {folder / "app/Vx9/patterns", "Vx9:/patterns"},
        {folder, "/"},
        {home / "VSTs", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.folder);
        fs::create_directories(c.folder);
        char pathname[PATH_NAME_SIZE], conformed[PATH_NAME_SIZE], name[FILE_NAME_SIZE];
        t_pathid before = 0, after = 0;
        // The folder becomes a pathname and then an id, its conformed form becomes a second id,
        // and the two have to be equal.
        ASSERT_EQ(path_fromabsolutesystempath(c.folder.c_str(), pathname), 0);
        ASSERT_EQ(path_frompathname(pathname, &before, name), 0);
        EXPECT_EQ(zubdb_pathname_conform(pathname, conformed), 0);
        // Searching backwards from position 0 can only match at the very start, so the form is a
        // required beginning and not the whole text.
        EXPECT_EQ(std::string(conformed).rfind(c.form, 0), 0) << conformed;
        EXPECT_EQ(path_frompathname(conformed, &after, name), 0) << conformed;
        EXPECT_EQ(after, before) << conformed;
        EXPECT_STREQ(name, "");
    }
    path_setsupportpath(0);
}

TEST_F(FileDatabase, AnswersOnlyWithAnIndex) {
    void* result = nullptr;
    const char* const sql = "SELECT _filename FROM _things WHERE _name IS '%s'";
    EXPECT_EQ(zubdb_getstate(), -1);
    EXPECT_EQ(zubdb_query(&result, sql, ""), -1);
    {
        FileIndex index;
        // The quote in the file name has to come back as a single one.
        index.add("patcher", "it's.zubpat", {{"_name", "mine"}});
        EXPECT_EQ(zubdb_getstate(), 0);
        EXPECT_EQ(zubdb_query(&result, sql, "mine"), 0);
        EXPECT_STREQ(db_result_string(result, 0, 0), "it's.zubpat");
        object_free(result);
        // Without this the freed address would still be there, and the last check could not tell
        // that the failed query set nothing.
        result = nullptr;
    }
    EXPECT_EQ(zubdb_query(&result, sql, "mine"), -1);
    EXPECT_EQ(result, nullptr);
}

TEST_F(FileDatabase, KnowsSingleFilesThatSomebodyAdded) {
    write("two parts.wav", "");
    // The second path lies in the same folder but is not added, so knowing a file must not extend
    // to its neighbours.
    const std::string file = folder / "two parts.wav", other = folder / "part.wav";
    zubdb_user_singleton_add(file.c_str());
    EXPECT_TRUE(zubdb_user_singleton_exists(file.c_str()));
    EXPECT_FALSE(zubdb_user_singleton_exists(other.c_str()));
    zubdb_user_singleton_remove(file.c_str());
    EXPECT_FALSE(zubdb_user_singleton_exists(file.c_str()));
}

// What would keep one up to date does nothing, and says so.
TEST_F(FileDatabase, IsEmptyForWhoeverFillsIt) {
    char pathname[] = "/nowhere/a.wav";
    // Pointers are cast to numbers, so 0 stands for null. For the path it is the first character
    // of the name, the zero that ends an empty one.
    const std::pair<const char*, long> answers[] = {
        {"search", zubdb_search(nullptr, nullptr)},
        {"search or", zubdb_search_or(nullptr, nullptr, 0)},
        {"search text", zubdb_search_sprintf("%s", "a")},
        {"progress", zubdb_getprogress()},
        {"listener", (long)zubdb_getlistener()},
        {"path", *zubdb_getpath()->name},
        {"sources", (long)zubdb_vx9repos()},
        {"reset", zubdb_reset()},
        {"add folder", zubdb_addfolder(id())},
        {"add package", zubdb_addfolder_kind_package(id(), gensym("kind"), gensym("package"))},
        {"add file", zubdb_addfile(pathname, 0)},
        {"remove file", zubdb_removefile(pathname)},
        {"object", zubdb_object_typed(nullptr, gensym("add"), 0, nullptr)},
    };
    std::string all;
    for (const auto& [name, answer] : answers)
        all += std::string(name) + " " + std::to_string(answer) + ", ";
    EXPECT_EQ(all, "search -1, search or -1, search text -1, progress -1, listener 0, path 0, "
                   "sources 0, reset 0, add folder 0, add package 0, add file -1, "
                   "remove file -1, object 0, ");
}

TEST(FileDatabaseText, DoublesQuotes) {
    char* escaped = nullptr;
    const char* const plain = "its";
    EXPECT_EQ(zubdb_escape_singlequotes(plain, &escaped), 0);
    // Without a quote the same pointer comes back and the answer is 0, so there is nothing to
    // free. Only an answer of 1 means new memory, which the caller frees with sysmem_freeptr.
    EXPECT_EQ(escaped, plain);
    EXPECT_EQ(zubdb_escape_singlequotes(nullptr, &escaped), 0);
    EXPECT_EQ(escaped, nullptr);
    EXPECT_EQ(zubdb_escape_singlequotes("it's '", &escaped), 1);
    EXPECT_STREQ(escaped, "it''s ''");
    sysmem_freeptr(escaped);
    // No size is passed on, so the buffer has to be large enough for the worst case: 4 characters
    // that all double, and the final zero, make 9.
    char text[16];
    zubdb_escape_doublequotes("a\"b\"", text);
    EXPECT_STREQ(text, "a\"\"b\"\"");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
