#include "browser/search/filedatabase.h"
#include "files/searchpath/searchpath.h"
#include "tests/support/folder.h"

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
