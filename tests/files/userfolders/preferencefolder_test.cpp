/*
 * Checks where preferences and product folders are found or made, what text preferences write,
 * which places count as known, and which font stands in for another. The edition flags decide
 * whether product folders are made at all, so tests set them through Edition, which puts them
 * back. Some folders are first asked for while they are missing and then made, so the order of the
 * calls matters.
 */
#include "files/userfolders/fontmap.h"
#include "files/userfolders/preferencefolder.h"
#include "tests/support/failing.h"
#include "tests/support/folder.h"
#include "zub/fileformat.h"
#include "zub/symbol.h"

#include <fstream>

namespace fs = std::filesystem;

namespace {

using Preferences = FolderTest;

// Sets the flags of the whole process while it lives, so later tests find the old ones even if an
// ASSERT leaves early.
class Edition {
public:
    explicit Edition(uint32_t flags) { g_zub_target_flags = flags; }
    ~Edition() { g_zub_target_flags = before; }

private:
    // Initialized ahead of the constructor's body, so it holds the flags from before the body
    // overwrites them.
    const uint32_t before = g_zub_target_flags;
};

std::string system_path(t_pathid id) {
    char path[PATH_NAME_SIZE];
    return path_toabsolutesystempath(id, nullptr, path) ? "" : path;
}

} // namespace

TEST_F(Preferences, LiveInTheProductsFolder) {
    const fs::path support = fs::path(getenv("HOME")) / ".config";
    Edition host(EDITION_HOST);
    fs::remove_all(support / "Velloc/Zub 8");
    t_pathid id;
    // The 0 only looks, and fails because the folder was just removed; the 1 makes it. After that,
    // asking by name with 0 leads to the same folder.
    EXPECT_NE(preferences_path(nullptr, 0, &id), 0);
    ASSERT_EQ(preferences_path(nullptr, 1, &id), 0);
    EXPECT_EQ(system_path(id), support / "Velloc/Zub 8/Settings");
    t_pathid same;
    EXPECT_EQ(preferences_path("Zub 8 Preferences", 0, &same), 0);
    EXPECT_EQ(same, id);
}

TEST_F(Preferences, TextIsWrittenAsMessages) {
    // Every round starts from old, so a failed write must leave that text whole, and the listing
    // below must show no other file left behind.
    for_each_full_disk([&](const FullDisk& full) {
        write("midi.txt", "old");
        binbuf* buffer = textpreferences_open();
        textpreferences_add(buffer, "sl", gensym("my port"), 5);
        textpreferences_addoption(buffer, "f", 0.5);
        textpreferences_addrect(buffer, "window", 1, 2, 3, 4);
        textpreferences_addraw(buffer, "s", gensym("x"));
        const long code = textpreferences_close(buffer, "midi.txt", id());
        EXPECT_EQ(code != 0, full.happened());
        EXPECT_EQ(posted(), full.happened() ? "error -34 writing midi.txt: the disk is full" : "");
        EXPECT_EQ(read("midi.txt"), full.happened() ? "old"
                                                    : "zub \"my port\" 5;\nzub setoption 0.5;\n"
                                                      "zub window 1 2 3 4;\nx;\n");
    });
    EXPECT_EQ(listing(), "midi.txt");
    EXPECT_EQ(textpreferences_read("none", id(), 0), 0);
}

TEST_F(Preferences, ProductFoldersAreMadeOnlyWhereTheEditionManagesThem) {
    Edition plain(EDITION_SEARCH_APPLICATION | EDITION_SUPPORT_FOLDER);
    EXPECT_EQ(path_dozubfolder(id(), 0), 0);
    EXPECT_EQ(path_appsupport_zubfolder(), 0);
    EXPECT_EQ(path_userzubfolder(), 0);
    EXPECT_EQ(posted(), "");
    // From here on 1 makes the folder and 0 finds it. The guard still restores the flags it found
    // at first.
    g_zub_target_flags |= EDITION_PRODUCT_FOLDERS;
    EXPECT_EQ(path_dozubfolder(id(), 1), 0);
    EXPECT_EQ(path_dozubfolder(id(), 0), id("Zub 8"));
}

// To ask whether a folder is the desktop must not leave one in the home of somebody who has none.
TEST_F(Preferences, NoDesktopIsMadeWhereThereIsNone) {
    path_deletefolder(path_userfolder(), "Desktop");
    EXPECT_EQ(path_desktopfolder(), path_userfolder());
    char name[PATH_NAME_SIZE];
    EXPECT_NE(path_nameconform("Root:/a", name, PATH_STYLE_SLASH, PATH_TYPE_DESKTOP), 0);
    EXPECT_FALSE(path_exists(path_userfolder(), "Desktop"));
    t_pathid made = 0;
    // The home folder given above must not be remembered: once a desktop exists, it is the answer.
    ASSERT_EQ(path_createfolder(path_userfolder(), "Desktop", &made), 0);
    EXPECT_EQ(path_desktopfolder(), made);
}

TEST_F(Preferences, ProjectFoldersAreNeverKnownPlaces) {
    EXPECT_TRUE(path_isknownlocation(path_desktopfolder()));
    EXPECT_FALSE(path_inprojectfolder(path_desktopfolder()));
    EXPECT_FALSE(path_isknownlocation(id()));
    EXPECT_FALSE(path_isknownlocation(0));

    fileformat_add(gensym(".testproject"), gensym("mPrj"), 0, gensym(""), gensym(""));
    write("verse/verse.testproject", "");
    ASSERT_TRUE(path_inprojectfolder(id("verse/media")));
    const t_pathid before = path_getdefault();
    // The default folder now lies in a project, so the false below shows that 0 isn't read as the
    // default.
    path_setdefault(id("verse/media"), 0);
    EXPECT_FALSE(path_inprojectfolder(0));
    path_restoredefault(before);
}

TEST_F(Preferences, FontsStandInForOthers) {
    symbol *geneva = gensym("Geneva"), *arial = gensym("Arial"), *times = gensym("Times");
    fontmap_init();
    // What addsave adds plays no part in the lookup: Geneva stays itself, with mapped at 0.
    fontmap_addsave(nullptr, geneva, times);
    long mapped;
    EXPECT_EQ(fontmap_getmapping(geneva, &mapped), geneva);
    EXPECT_EQ(mapped, 0);
    fontmap_add(nullptr, geneva, times);
    fontmap_addgeneric(nullptr, geneva, arial);
    EXPECT_EQ(fontmap_getmapping(geneva, &mapped), arial);
    EXPECT_EQ(mapped, 1);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
