#include "browser/search/filedatabase.h"
#include "files/searchpath/searchpath.h"
#include "tests/browser/support/fileindex.h"
#include "tests/support/folder.h"
#include "zub/database.h"
#include "zub/object.h"
#include "zub/sysmem.h"

#include <string>

namespace fs = std::filesystem;

using FileDatabase = FolderTest;

// Files that refer to others keep these forms: each has to lead back to its folder.
TEST_F(FileDatabase, NamesFoldersInFormsThatLeadBack) {
    const fs::path home = getenv("HOME");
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
        ASSERT_EQ(path_fromabsolutesystempath(c.folder.c_str(), pathname), 0);
        ASSERT_EQ(path_frompathname(pathname, &before, name), 0);
        EXPECT_EQ(zubdb_pathname_conform(pathname, conformed), 0);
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
        index.add("patcher", "it's.zubpat", {{"_name", "mine"}});
        EXPECT_EQ(zubdb_getstate(), 0);
        EXPECT_EQ(zubdb_query(&result, sql, "mine"), 0);
        EXPECT_STREQ(db_result_string(result, 0, 0), "it's.zubpat");
        object_free(result);
        result = nullptr;
    }
    EXPECT_EQ(zubdb_query(&result, sql, "mine"), -1);
    EXPECT_EQ(result, nullptr);
}

TEST_F(FileDatabase, KnowsSingleFilesThatSomebodyAdded) {
    write("two parts.wav", "");
    const std::string file = folder / "two parts.wav", other = folder / "part.wav";
    zubdb_user_singleton_add(file.c_str());
    EXPECT_TRUE(zubdb_user_singleton_exists(file.c_str()));
    EXPECT_FALSE(zubdb_user_singleton_exists(other.c_str()));
    zubdb_user_singleton_remove(file.c_str());
    EXPECT_FALSE(zubdb_user_singleton_exists(file.c_str()));
}

TEST(FileDatabaseText, DoublesQuotes) {
    char* escaped = nullptr;
    const char* const plain = "its";
    EXPECT_EQ(zubdb_escape_singlequotes(plain, &escaped), 0);
    EXPECT_EQ(escaped, plain);
    EXPECT_EQ(zubdb_escape_singlequotes(nullptr, &escaped), 0);
    EXPECT_EQ(escaped, nullptr);
    EXPECT_EQ(zubdb_escape_singlequotes("it's '", &escaped), 1);
    EXPECT_STREQ(escaped, "it''s ''");
    sysmem_freeptr(escaped);
    char text[16];
    zubdb_escape_doublequotes("a\"b\"", text);
    EXPECT_STREQ(text, "a\"\"b\"\"");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
