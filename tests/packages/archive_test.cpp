/*
 * Packs folders and unpacks them again below the test's folder, then compares listings, contents,
 * links, permissions and dates. The fixture makes absolute names and hands them to the archive
 * functions, which answer 0 for success. One test sends messages to a zubzlib object instead, and
 * others read archives that make_zip builds entry by entry. Where a call has to fail, the tests
 * also look at the files that were there before it.
 */
#include "files/paths/pathobject.h"
#include "kernel/object/symbol_literal.h"
#include "packages/archive.h"
#include "tests/packages/archives.h"
#include "tests/support/failing.h"
#include "tests/support/folder.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/object.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <chrono>
#include <filesystem>
#include <fstream>
#include <set>

namespace fs = std::filesystem;

class Archives : public FolderTest {
protected:
    std::string name(const std::string& below) const { return absolute_name(folder / below); }
    // The destination need not exist: the tests pass names of folders that they haven't made.
    long unzip(const std::string& archive, const std::string& into) const {
        return archive_unzip(name(archive).c_str(), name(into).c_str());
    }
    long zip(const std::string& item, const std::string& archive) const {
        return archive_zip(name(item).c_str(), name(archive).c_str());
    }
};

TEST_F(Archives, BringBackWhatWasPacked) {
    write("song/verse.txt", "la");
    write("song/parts/empty.txt", "");
    write("song/parts/run.sh", std::string(300000, 'x'));
    // Sets the right to execute, which has to survive the way through the archive.
    fs::permissions(folder / "song/parts/run.sh", fs::perms::owner_all);
    fs::create_directory(folder / "song/nothing");
    // Counted from song/parts this leads to song/verse.txt, which is packed too, so it stays a
    // link with the same target.
    fs::create_symlink("../verse.txt", folder / "song/parts/inside");
    write("samples/kick.wav", "boom");
    // This one leads out of the packed folder, so it comes back as a real folder with kick.wav in
    // it.
    fs::create_directory_symlink(folder / "samples", folder / "song/outside");
    // A link to nothing is left out, and packing succeeds all the same.
    fs::create_symlink("gone", folder / "song/dangling");
    ASSERT_EQ(zip("song", "song.zip"), 0);
    ASSERT_EQ(unzip("song.zip", "out"), 0);
    EXPECT_EQ(listing("out"), "song song/nothing song/outside song/outside/kick.wav song/parts "
                              "song/parts/empty.txt song/parts/inside song/parts/run.sh "
                              "song/verse.txt");
    EXPECT_EQ(read("out/song/parts/run.sh"), read("song/parts/run.sh"));
    EXPECT_EQ(read("out/song/parts/inside"), "la");
    EXPECT_EQ(fs::read_symlink(folder / "out/song/parts/inside"), "../verse.txt");
    EXPECT_NE(fs::status(folder / "out/song/parts/run.sh").permissions() & fs::perms::owner_exec,
              fs::perms::none);
}

// As scripts and plug-ins do.
TEST_F(Archives, AnswerMessages) {
    zubzlib_initclass();
    write("two songs/verse.txt", "la");
    write("two songs/two songs.zubproj", "{}");
    void* const x = object_new("nobox"_sym, "zubzlib"_sym);
    ASSERT_TRUE(x);
    // For messages that take two names and answer with a number, 0 for success.
    const auto ask = [&](const char* message, const std::string& a, const std::string& b) {
        return (long)object_method(x, gensym(message), name(a).c_str(), name(b).c_str());
    };
    ASSERT_EQ(ask("zubzip", "two songs", "plain.zip"), 0);
    // The extension is passed by itself and added to the name, which gives "other.zubzip".
    ASSERT_EQ((long)object_method(x, "zipext"_sym, name("two songs").c_str(), name("other").c_str(),
                                  ".zubzip"),
              0);
    EXPECT_EQ(read("other.zubzip").size(), read("plain.zip").size());
    ASSERT_EQ(ask("unzip", "plain.zip", "out"), 0);
    EXPECT_EQ(read("out/two songs/verse.txt"), "la");
    auto* const names =
        (_atomarray*)object_method(x, "getfilelist"_sym, name("other.zubzip").c_str());
    ASSERT_TRUE(names);
    std::set<std::string> all;
    // The names are copied into the set before the array that holds them is freed.
    for (long i = 0; i < names->ac; ++i)
        all.insert(string_getptr((_string*)atom_getobj(names->av + i)));
    object_free(names);
    EXPECT_TRUE(all.contains("two songs/verse.txt"));
    char* text = nullptr;
    long size = 0;
    // The caller gets memory of its own to free with sysmem_freeptr. The length comes separately,
    // so the text is built from both and needs no closing null.
    ASSERT_EQ(object_method(x, "getfiledata"_sym, name("plain.zip").c_str(), "two songs/verse.txt",
                            &text, &size),
              nullptr);
    EXPECT_EQ(std::string(text, size), "la");
    sysmem_freeptr(text);
    fs::create_directory(folder / "projects");
    char pathname[PATH_NAME_SIZE] = "";
    t_pathid path = 0;
    // Gives back the full name of the project file and the number of the folder that holds it.
    ASSERT_EQ(object_method(x, "unzubzip"_sym, name("other.zubzip").c_str(),
                            name("projects").c_str(), pathname, &path),
              nullptr);
    EXPECT_EQ(pathname, name("projects/two songs/two songs.zubproj"));
    EXPECT_EQ(path, id("projects/two songs"));
    object_free(x);
}

// In local time, and in steps of two seconds.
TEST_F(Archives, BringBackWhenFilesChanged) {
    using namespace std::chrono_literals;
    // Taken once, so that the ages of all files count from the same moment.
    const auto now = fs::file_time_type::clock::now();
    const struct {
        const char* name;
        // A negative age is a date in the future. 20000 hours are about 833 days, so that date may
        // lie on the other side of a change to summer time.
        std::chrono::seconds age;
    } files[] = {{"old.txt", 20000h}, {"new.txt", 10s}, {"tomorrow.txt", -24h}};
    for (const auto& each : files) {
        write(std::string("song/") + each.name, "la");
        fs::last_write_time(folder / "song" / each.name, now - each.age);
    }
    ASSERT_EQ(zip("song", "song.zip"), 0);
    ASSERT_EQ(unzip("song.zip", "out"), 0);
    for (const auto& each : files) {
        const auto date = fs::last_write_time(folder / "out/song" / each.name);
        if (each.age > 0s) {
            // The smaller date is taken from the larger, so rounding may go either way: a file
            // changed at second 41 may come back with 40 or 42.
            EXPECT_LE(date > now - each.age ? date - (now - each.age) : now - each.age - date, 2s)
                << each.name;
        } else {
            EXPECT_LE(date, fs::file_time_type::clock::now()); // or it counts as changed since
        }
    }
}

TEST_F(Archives, EndWhereLinksLeadInCircles) {
    link_crosswise("maze");
    fs::create_directories(folder / "song");
    fs::create_directory_symlink(folder / "maze/a", folder / "song/in");
    // Counted from song, ".." is the test's folder, which holds song again. Following it blindly
    // would lead through song/up/song/up without end.
    fs::create_directory_symlink("..", folder / "song/up");
    EXPECT_EQ(zip("song", "song.zip"), 0);
    EXPECT_EQ(unzip("song.zip", "out"), 0);
}

TEST_F(Archives, TouchNothingOutsideTheFolder) {
    write("precious.txt", "mine");
    fs::create_directories(folder / "away");
    const std::string away = folder / "away";
    // Each row is one archive that leads out of its folder: by "..", by an absolute name, by
    // backslashes in a DOS entry, or by a link, which is an entry with mode 0120777 and its target
    // as text. In the row with three entries "x/y/up" leads to the top folder, so "x/y/up/.." is
    // the folder above that, though by its spelling it looks like "x/y".
    const std::vector<ZipEntry> attacks[] = {
        {{"good.txt", "x"}, {"../precious.txt", "stolen"}},
        {{"a/../../precious.txt", "stolen"}},
        {{folder / "precious.txt", "stolen"}},
        {{"..\\precious.txt", "stolen", 0, ZIP_OPSYS_DOS}},
        {{"link", "../away", 0120777}, {"link/new.txt", "stolen"}},
        {{"link", away, 0120777}},
        // Each alone stays inside.
        {{"x/y/"}, {"x/y/up", "../..", 0120777}, {"out", "x/y/up/..", 0120777}},
        {{"gone", "none/../../away", 0120777}},
    };
    int number = 0;
    for (const auto& entries : attacks) {
        // Every archive gets a new folder, so nothing left by one can change the result of the
        // next.
        const std::string into = "out" + std::to_string(number);
        SCOPED_TRACE(number++);
        make_zip(folder / "bad.zip", entries);
        EXPECT_NE(unzip("bad.zip", into), 0);
        EXPECT_EQ(read("precious.txt"), "mine");
        EXPECT_EQ(listing("away"), "");
        // Unpacking may fail before the folder is made, and iterating over a missing folder would
        // throw.
        if (fs::exists(folder / into)) {
            for (const auto& each : fs::recursive_directory_iterator(folder / into))
                EXPECT_FALSE(each.is_symlink()) << each.path();
        }
    }
}

TEST_F(Archives, OfOtherProgramsAreRead) {
    // In entries marked as DOS a backslash separates folders. The file is then asked for with a
    // slash, as "song/b.txt".
    make_zip(folder / "dos.zip", {{"song\\parts\\a.txt", "1", 0, ZIP_OPSYS_DOS},
                                  {"song\\b.txt", "2", 0, ZIP_OPSYS_DOS}});
    ASSERT_EQ(unzip("dos.zip", "out"), 0);
    EXPECT_EQ(listing("out"), "song song/b.txt song/parts song/parts/a.txt");
    char* text = nullptr;
    long size = 0;
    ASSERT_EQ(archive_getfiledata(name("dos.zip").c_str(), "song/b.txt", &text, &size), 0);
    EXPECT_EQ(std::string(text, size), "2");
    sysmem_freeptr(text);
    EXPECT_NE(archive_getfiledata(name("dos.zip").c_str(), "c.txt", &text, &size), 0);
}

TEST_F(Archives, ReportDamageAndAFullDisk) {
    std::string text;
    // The changing digits keep the file long even when compressed. The largest square, 399960001,
    // still fits in an int.
    for (int i = 0; i < 20000; ++i)
        text += std::to_string(i * i);
    write("song/long.txt", text);
    write("song/other.txt", "o");
    ASSERT_EQ(zip("song", "song.zip"), 0);
    for_each_full_disk([&](const FullDisk& full) {
        const long result = unzip("song.zip", "out");
        // Unpacking has to fail exactly in those rounds in which the disk was full.
        EXPECT_EQ(result != 0, full.happened());
    });
    const std::string whole = read("song.zip");
    // A zip file has its directory at the end, so the first half lacks it.
    write("cut.zip", whole.substr(0, whole.size() / 2));
    EXPECT_NE(unzip("cut.zip", "cut"), 0);
    EXPECT_EQ(archive_getfilelist(name("cut.zip").c_str()), nullptr);
    std::string changed = whole;
    // Looks for the header of the entry after long.txt and goes back 60 bytes, into the compressed
    // data of long.txt. This needs long.txt to be packed before another entry, here other.txt.
    changed[whole.find("PK\3\4", whole.find("long.txt")) - 60] ^= 0x55;
    write("changed.zip", changed);
    EXPECT_NE(unzip("changed.zip", "changed"), 0);
    // What can't be packed costs nothing.
    EXPECT_NE(zip("missing", "song.zip"), 0);
    // The callback gets the progress, and its false ends the packing. The archive that already has
    // this name must stay as it was.
    EXPECT_NE(
        archive_pack(name("song").c_str(), name("song.zip").c_str(), [](double) { return false; }),
        0);
    EXPECT_EQ(read("song.zip"), whole);
    // No working file with ".zub-" in its name may be left, neither by the failed calls nor by the
    // others.
    EXPECT_EQ(listing().find(".zub-"), std::string::npos);
}

TEST_F(Archives, PutProjectsBesideOthers) {
    write("work/Song/Song.zubproj", "{}");
    write("work/Song/code/a.js", "1");
    write("projects/Song/Song.zubproj", "mine");
    ASSERT_EQ(zip("work/Song", "song.zubzip"), 0);
    char pathname[PATH_NAME_SIZE];
    t_pathid path = 0;
    ASSERT_EQ(
        archive_unzubzip(name("song.zubzip").c_str(), name("projects").c_str(), pathname, &path),
        0);
    // "Song" is taken, so the new folder gets a number, while the project file in it keeps its
    // name.
    EXPECT_EQ(path, id("projects/Song 2"));
    EXPECT_EQ(pathname, name("projects/Song 2/Song.zubproj"));
    EXPECT_EQ(listing("projects"), "Song Song 2 Song 2/Song.zubproj Song 2/code Song 2/code/a.js "
                                   "Song/Song.zubproj");
    EXPECT_EQ(read("projects/Song/Song.zubproj"), "mine");
    // Without a .zubproj file in it an archive isn't accepted as a project.
    make_zip(folder / "none.zubzip", {{"readme.txt", "no project"}});
    EXPECT_NE(
        archive_unzubzip(name("none.zubzip").c_str(), name("projects").c_str(), pathname, &path),
        0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
