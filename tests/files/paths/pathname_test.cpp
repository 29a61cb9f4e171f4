/*
 * Checks how path names turn into folder identifiers and back, and how a name is rewritten from
 * one form into another. A conversion case is written once in the slash style, with placeholders
 * for folders whose place depends on the machine, and the colon and backslash results are worked
 * out from it. The tests on disk build small trees in the fixture's folder, then compare the
 * identifier and the rest of the name that a call hands back. Output buffers count too: a refused
 * conversion has to leave an empty text.
 */
#include "files/searchpath/searchpath.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/upcalls.h"
#include "tests/support/folder.h"
#include "tests/support/texts.h"
#include "zub/retired.h"
#include "zub/symbol.h"

#include <fstream>

namespace fs = std::filesystem;

namespace {

using PathName = FolderTest;

// The result, or "!" for a failure that leaves nothing behind.
std::string conform(const std::string& name, long style, long type) {
    // Starts as "old" so that a failing call has to clear it; a text left in place would come out
    // as "not empty", which matches no case.
    char result[PATH_NAME_SIZE] = "old";
    const long code = path_nameconform(name.c_str(), result, style, type);
    return code ? *result ? "not empty" : "!" : result;
}

// Passing nullptr for the name asks for the folder itself. An error is not reported here, but
// leaves no "Root:/" at the start for the conversion test to find.
std::string absolute(t_pathid id) {
    char name[PATH_NAME_SIZE] = "";
    path_topathname(id, nullptr, name);
    return name;
}

} // namespace

// In the texts, names in {} stand for the absolute names of folders, less "Root:/".
TEST_F(PathName, ConformsToEveryFormInEveryStyle) {
    // The flags and the support path are global, so the test sets both back at its end for the
    // tests that follow in the same process.
    const uint32_t edition = g_zub_target_flags;
    g_zub_target_flags |= EDITION_PRODUCT_FOLDERS;
    path_setsupportpath(id("support"));
    t_pathid settings, plugins;
    ASSERT_EQ(preferences_path(nullptr, 1, &settings), 0);
    ASSERT_EQ(path_createfolder(settings, "AudioUnits", &plugins), 0);
    t_pathid desktop;
    path_createfolder(path_userfolder(), "Desktop", &desktop); // it may be there
    const struct {
        std::string name, folder;
    } folders[] = {
        {"{app}", absolute(path_getapppath())},
        {"{support}", absolute(id("support"))},
        {"{desktop}", absolute(path_desktopfolder())},
        {"{home}", absolute(path_userfolder())},
        {"{temp}", absolute(path_tempfolder())},
        {"{zub}", absolute(path_userzubfolder())},
        {"{au}", absolute(plugins)},
    };
    // A match must end at a separator: "Root:/{app}x/a" begins like the application's folder but
    // is not in it, so type 2 refuses it. Names under Vx9_AU lose ".auinfo" in type 11 and regain
    // it in type 1, while the bare "Vx9_AU:/" gives the folder without an ending.
    const struct {
        const char* source;
        long type;
        const char* result; // in the slash style
    } cases[] = {
        {"Root:/a/b", 0, "Root:/a/b"},
        {"^:a:b", 0, "/a/b"},
        {"Root:/a/b", 1, "Root:/a/b"},
        {"/a/b", 1, "Root:/a/b"},
        {"./a", 1, "Root:/{app}/a"},
        {"Vx9:/help", 1, "Root:/{support}/help"},
        {"vx9:/help", 1, "Root:/{support}/help"},
        {"desktop:/x", 1, "Root:/{desktop}/x"},
        {"~/x", 1, "Root:/{home}/x"},
        {"Tempfolder:/x", 1, "Root:/{temp}/x"},
        {"Userzub:/x", 1, "Root:/{zub}/x"},
        {"Package:/none/x", 1, "!"},
        {"Package:/none/x", 3, "!"},
        {"Root:/{app}/a/b", 2, "./a/b"},
        {"/{app}/a", 2, "./a"},
        {"Root:/{app}x/a", 2, "!"},
        {"Root:/elsewhere", 2, "!"},
        {"~/x", 2, "!"},
        {"Root:/a/b", 3, "/a/b"},
        {"/Volumes/Root/a", 3, "/a"},
        {"Disk:/a/b", 3, "/Volumes/Disk/a/b"},
        {"/Volumes/Disk/a", 1, "Disk:/a"},
        {"~/x", 3, "/{home}/x"},
        {"Root:/{support}/help", 4, "Vx9:/help"},
        {"Vx9:/help", 4, "Vx9:/help"},
        {"Root:/a", 4, "!"},
        {"./a", 4, "!"},
        {"Root:/a/b", 5, "/a/b"},
        {"Root:/{desktop}/x", 6, "Desktop:/x"},
        {"~/x", 6, "!"},
        {"Desktop:/x", 7, "!"}, // though it lies in there
        {"Root:/{home}/x", 7, "~/x"},
        {"Root:/{temp}/x", 8, "Tempfolder:/x"},
        {"Root:/{zub}/x", 9, "Userzub:/x"},
        {"Root:/a", 10, "!"},
        {"Vx9_AU:/Echo.auinfo", 11, "Vx9_AU:/Echo"},
        {"Root:/{au}/Echo.auinfo", 11, "Vx9_AU:/Echo"},
        {"Vx9_AU:/Echo", 1, "Root:/{au}/Echo.auinfo"},
        {"Vx9_AU:/", 1, "Root:/{au}"},
        {"Vx9_AU:/Maker: Echo", 1, "Root:/{au}/Maker&#58; Echo.auinfo"},
        {"Root:/{au}/Maker&#58; Echo.auinfo", 11, "Vx9_AU:/Maker: Echo"},
        {"./a", 11, "!"},
        {"Root:/a/./b/../c", 1, "Root:/a/c"},
        {"Root:/..", 1, "Root:/"},
        {"../a", 1, "Root:/{app}/../a"},
    };
    for (const auto& c : cases) {
        std::string source = c.source, result = c.result;
        for (const auto& each : folders) {
            // These are the six characters that substr(6) cuts off, so that a placeholder fits
            // after "Root:/" and after a lone "/" alike.
            ASSERT_TRUE(each.folder.starts_with("Root:/")) << each.name << each.folder;
            source = replaced(source, each.name, each.folder.substr(6));
            result = replaced(result, each.name, each.folder.substr(6));
        }
        // Resolves the ".." that the "../a" case leaves in its expected text: with
        // "Root:/Apps/zub" for the application, "Root:/Apps/zub/../a" becomes "Root:/Apps" plus
        // "/a".
        if (const size_t up = result.find("/../"); up != std::string::npos)
            result = result.substr(0, result.rfind('/', up - 1)) + result.substr(up + 3);
        SCOPED_TRACE(source);
        EXPECT_EQ(conform(source, PATH_STYLE_SLASH, c.type), result);

        // The order matters: ":/" has to shrink first, or "Root:/a" would end as "Root::a". A
        // leading slash then gets "^" in front, so "/a/b" gives "^:a:b", and "./a" loses its dot
        // to give ":a".
        std::string colons = replaced(replaced(result, ":/", ":"), "/", ":");
        if (result[0] == '/')
            colons.insert(0, "^");
        if (result.starts_with("./"))
            colons.erase(0, 1);
        EXPECT_EQ(conform(source, PATH_STYLE_COLON, c.type), colons);
        // Here the colon after a volume stays and the slash behind it turns as well: "Root:/a"
        // becomes "Root:\a".
        EXPECT_EQ(conform(source, PATH_STYLE_BACKSLASH, c.type), replaced(result, "/", "\\"));
    }
    path_setsupportpath(0);
    g_zub_target_flags = edition;
}

TEST_F(PathName, PluginNamesMayHoldSeparators) {
    char sanitized[PATH_NAME_SIZE], plain[PATH_NAME_SIZE];
    // Each separator is replaced by its decimal character code, 58 for the colon, 47 for the slash
    // and 92 for the backslash. The lone "&" stays as it is, and the way back must restore the
    // same text.
    path_sanitizeplugname("Maker: Echo/2\\x & co", sanitized);
    EXPECT_STREQ(sanitized, "Maker&#58; Echo&#47;2&#92;x & co");
    path_desanitizeplugname(sanitized, plain);
    EXPECT_STREQ(plain, "Maker: Echo/2\\x & co");
}

TEST_F(PathName, TellsFilesFromFolders) {
    write("sub/a.txt", "");
    // This makes x.zbo a folder on disk, yet the table expects it to be treated like a file: its
    // parent's identifier, with "x.zbo" as the rest.
    write("x.zbo/file", "");
    const std::string root = absolute(id()) + "/";
    const struct {
        std::string name;
        bool exists;
        t_pathid id;
        const char* rest;
    } cases[] = {
        {"sub/a.txt", true, id("sub"), "a.txt"}, {"sub", true, id("sub"), ""},
        {"x.zbo", true, id(), "x.zbo"},          {"sub/new.txt", false, id("sub"), "new.txt"},
        {"SUB/A.TXT", true, id("sub"), "a.txt"}, {"sub/new/", false, id("sub"), "new"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        t_pathid found;
        char name[FILE_NAME_SIZE];
        // A name that does not exist must also set the identifier to 0, since the variable starts
        // without a value.
        EXPECT_EQ(path_frompathname((root + c.name).c_str(), &found, name), c.exists ? 0 : -1);
        EXPECT_EQ(found, c.exists ? c.id : 0);
        // A symbol yields an identifier just for an existing folder, the cases with an empty rest;
        // "sub/a.txt" gives 0.
        EXPECT_EQ(path_makefromsymbol(gensym((root + c.name).c_str())),
                  c.exists && !*c.rest ? c.id : 0);
        if (c.name == "SUB/A.TXT")
            continue; // a new file keeps its own letters
        // Unlike the call above, this one accepts a missing last part: "sub/new.txt" gives the
        // folder sub and the name "new.txt".
        EXPECT_EQ(path_frompotentialpathname((root + c.name).c_str(), &found, name), 0);
        EXPECT_EQ(found, c.id);
        EXPECT_STREQ(name, c.rest);
    }

    // As people write it, where the two signs separate as well. A folder of that name goes first.
    write("take 12:30.txt", "");
    write("2/00.txt", "");
    write("2:00.txt", "");
    // Where no folder matches the part before a colon or backslash, the sign belongs to the name
    // and comes back as a three-byte character. The literals are split because a hex escape takes
    // in every hex digit after it, so "30" or "b" would join the escape. "2:30.txt" splits
    // although the file is missing, because folder 2 exists.
    const struct {
        const char *name, *rest;
        t_pathid id;
        bool exists;
    } plain[] = {
        {"take 12:30.txt",
         "take 12\xEF\x80\xBA"
         "30.txt",
         id(), true},
        {"sub/a\\b: c",
         "a\xEF\x81\x9C"
         "b\xEF\x80\xBA c",
         id("sub"), false},
        {"2:00.txt", "00.txt", id("2"), true},
        {"2:30.txt", "30.txt", id("2"), false},
    };
    for (const auto& c : plain) {
        SCOPED_TRACE(c.name);
        t_pathid found;
        char name[FILE_NAME_SIZE];
        const std::string pathname = (folder / c.name).string();
        EXPECT_EQ(path_frompathname(pathname.c_str(), &found, name), c.exists ? 0 : -1);
        EXPECT_EQ(path_frompotentialpathname(pathname.c_str(), &found, name), 0);
        EXPECT_EQ(found, c.id);
        EXPECT_STREQ(name, c.rest);
    }

    t_pathid found;
    char name[FILE_NAME_SIZE];
    // The fixture's path is absolute, so this climbs from /usr back to the root before going down,
    // and has a second ".." further in.
    const std::string up = "/usr/.." + (folder / "sub/../sub/a.txt").string();
    EXPECT_EQ(path_frompathname(up.c_str(), &found, name), 0);
    EXPECT_EQ(found, id("sub"));
    EXPECT_STREQ(name, "a.txt");
}

TEST_F(PathName, RefusesWhatItWouldHaveToCut) {
    t_pathid deepest = id();
    // Each folder is the parent of the next, which adds 11 * 201 = 2211 characters to the name,
    // more than the buffer is expected to hold.
    for (int i = 0; i < 11; ++i)
        ASSERT_EQ(path_createfolder(deepest, std::string(200, 'd').c_str(), &deepest), 0);
    sysfile* file;
    ASSERT_EQ(path_createsysfile("verse", deepest, 0, &file), 0); // identifiers reach it
    sysfile_close(file);
    char pathname[PATH_NAME_SIZE];
    EXPECT_EQ(path_topathname(deepest, "verse", pathname), -1);
    EXPECT_STREQ(pathname, "");
    // One character longer than the whole buffer, even before the closing zero.
    const std::string longname = "/" + std::string(PATH_NAME_SIZE, 'x');
    for (const long type : {PATH_TYPE_ABSOLUTE, PATH_TYPE_BOOT, PATH_TYPE_PATH}) {
        EXPECT_EQ(path_nameconform(longname.c_str(), pathname, PATH_STYLE_SLASH, type), -1);
        EXPECT_STREQ(pathname, "");
    }
}

TEST_F(PathName, SplitsAndJoinsTexts) {
    // A single part counts as the folder, not the name: "a" and "a/" both split into "a" and "",
    // while path_lastname still returns "a" for them.
    const struct {
        const char *pathname, *folder, *name, *last;
    } cases[] = {{"Root:/a/b", "Root:/a", "b", "b"},
                 {"a/b/", "a", "b", "b"},
                 {"a/", "a", "", "a"},
                 {"a", "a", "", "a"},
                 {"", "", "", ""}};
    for (const auto& c : cases) {
        char folder[PATH_NAME_SIZE], name[FILE_NAME_SIZE];
        path_splitnames(c.pathname, folder, name);
        EXPECT_STREQ(folder, c.folder);
        EXPECT_STREQ(name, c.name);
        path_lastname(c.pathname, name);
        EXPECT_STREQ(name, c.last);
    }
    const struct {
        const char* name;
        long style;
        char separator;
        bool has;
        short flag;
    } kinds[] = {{"a/b", 3, '/', true, 0},   {"D:/a", 3, '/', true, 1},   {"D:a", 2, ':', true, 1},
                 {"D:\\a", 4, ':', true, 1}, {"a\\b", -1, '\\', true, 1}, {"a", -1, 0, false, 0}};
    for (const auto& c : kinds) {
        // Starts at 7 so that the call has to write the flag even when it finds no separator, as
        // for "a", where 0 is expected.
        short flag = 7;
        EXPECT_EQ(path_getstyle(c.name), c.style) << c.name;
        EXPECT_EQ(path_getseparator(c.name), c.separator) << c.name;
        EXPECT_EQ(path_namehasseparators(c.name, &flag), c.has) << c.name;
        EXPECT_EQ(flag, c.flag) << c.name;
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
