/*
 * Opens real folders and checks what comes out of them item by item: names, order, kinds and
 * sizes. A folderstate is opened, asked for one item after another and closed by the caller; it
 * keeps the list as it was on opening. Packages count as files unless a flag says otherwise, and
 * links are judged by what they lead to. The last test sends a name with separators through every
 * conversion and back to the disk.
 */
#include "files/paths/fileref.h"
#include "files/paths/pathobject.h"
#include "files/types/filetype.h"
#include "tests/support/folder.h"

#include <fstream>

namespace fs = std::filesystem;

namespace {

using OpenFolder = FolderTest;

// A folder that can't be opened gives an empty text, just as an empty one would. Packages can be
// asked for as folders in two ways: through openflags for the whole list or through nextflags with
// each item.
std::string entries(t_pathid id, long openflags = 0, long nextflags = 0) {
    folderstate* state = path_openfolder_flags(id, openflags);
    std::string text;
    char name[FILE_NAME_SIZE];
    uint32_t type;
    while (state && path_foldernextfile(state, &type, name, nextflags))
        text += std::string(name) + (type == filetype("fold") ? "/ " : " ");
    if (state)
        path_closefolder(state);
    return text;
}

} // namespace

TEST_F(OpenFolder, ListsInTheOrderOfNames) {
    for (const char* name : {"b", "A", "a.txt", ".DS_Store", ".hidden", "sub/x", "p.zbo/x"})
        write(name, "");
    // .DS_Store is left out, while other hidden files are listed.
    EXPECT_EQ(entries(id()), ".hidden A a.txt b p.zbo sub/ ");
    EXPECT_EQ(entries(id(), OPENFOLDER_PACKAGES_AS_FOLDERS), ".hidden A a.txt b p.zbo/ sub/ ");
    EXPECT_EQ(entries(id(), 0, NEXTFILE_PACKAGES_AS_FOLDERS), ".hidden A a.txt b p.zbo/ sub/ ");
    EXPECT_EQ(path_openfolder(12), nullptr);
    EXPECT_TRUE(path_namesfolder(id(), "p.zbo", 0));
    EXPECT_FALSE(path_namesfolder(id(), "p.zbo", 1));
}

TEST_F(OpenFolder, TakesLinksForWhatTheyLeadTo) {
    write("far/long.txt", std::string(5000, 'x'));
    write("far/sub/x", "");
    fs::create_directory(folder / "here");
    fs::create_symlink(folder / "far/long.txt", folder / "here/file");
    fs::create_symlink(folder / "far/sub", folder / "here/folder");
    fs::create_symlink(folder / "nowhere", folder / "here/lost");
    const struct {
        const char* name;
        long isfolder;
        uint64_t size;
    } cases[] = {
        {"file", 0, 5000}, {"folder", 1, 0}, {"lost", 0, (folder / "nowhere").string().size()}};
    folderstate* state = path_openfolder(id("here"));
    for (const auto& c : cases) {
        fileref* found;
        ASSERT_EQ(path_foldernextfileref(state, &found), 1);
        char name[FILE_NAME_SIZE];
        uint64_t size;
        EXPECT_EQ(fileref_getname(found, name), 0);
        EXPECT_EQ(fileref_getsize(found, &size), 0);
        EXPECT_STREQ(name, c.name);
        EXPECT_EQ(fileref_isfolder(found), c.isfolder);
        EXPECT_EQ(size, c.size);
        // The parent is the folder that was listed, not far, where the targets lie.
        EXPECT_EQ(fileref_getparentpath(found), id("here"));
    }
    path_closefolder(state);
}

TEST_F(OpenFolder, DoesNotSeeChangesMeanwhile) {
    write("a", "");
    write("b", "");
    folderstate* state = path_openfolder(id());
    fs::remove(folder / "b");
    write("c", "");
    std::string names;
    char name[FILE_NAME_SIZE];
    while (path_foldernextfile(state, nullptr, name, 0))
        names += name;
    path_closefolder(state);
    EXPECT_EQ(names, "ab");
}

TEST_F(OpenFolder, EssentiallyEmptyFoldersHoldOnlyHiddenFiles) {
    write("one/.hidden", "");
    fs::create_directories(folder / "one/sub");
    // This link leads back to one, so a walk that followed it would never end.
    fs::create_directory_symlink("..", folder / "one/sub/up");
    EXPECT_EQ(path_folder_is_essentially_empty(id("one")), 1);
    write("two/x.app/Contents/file", "");
    EXPECT_EQ(path_folder_is_essentially_empty(id("two")), 0);
    link_crosswise("three");
    EXPECT_EQ(path_folder_is_essentially_empty(id("three")), 1);
}

TEST_F(OpenFolder, SeparatorsInNamesSurviveTheWayInAndOut) {
    write("a:b\\c", "text");
    char name[FILE_NAME_SIZE], pathname[PATH_NAME_SIZE], systempath[PATH_NAME_SIZE];
    folderstate* state = path_openfolder(id());
    ASSERT_EQ(path_foldernextfile(state, nullptr, name, 0), 1);
    path_closefolder(state);
    // The name handed out must hold no separators, or the pathname built from it would be split
    // again in the wrong place.
    EXPECT_EQ(path_namehasseparators(name, nullptr), 0);
    ASSERT_EQ(path_topathname(id(), name, pathname), 0);
    t_pathid found;
    ASSERT_EQ(path_frompathname(pathname, &found, name), 0);
    EXPECT_EQ(found, id());
    ASSERT_EQ(path_toabsolutesystempath(found, name, systempath), 0);
    EXPECT_EQ(systempath, (folder / "a:b\\c").string());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
