/*
 * Checks which files count as originals and that these can't be written. An installation with its
 * list in share/zub/installed is laid out in the test's folder, and each file is first asked about
 * and then opened for writing, so that both answers have to agree. A second test asks about files
 * in and beside a program. The default folder and g_mainbundle belong to the whole process, so the
 * tests that set them reset them at their end.
 */
#include "files/types/filetype.h"
#include "files/userfolders/originals.h"
#include "platform/bundle.h"
#include "system/diskfile.h"
#include "tests/support/folder.h"
#include "zub/sysfile.h"

#include <cstring>

namespace {

using Originals = FolderTest;

} // namespace

TEST_F(Originals, StayAsTheyWereInstalled) {
    const std::string listed = "share/doc/zub/examples/a song.zubpat";
    // An entry is 64 characters, a space and a path below place. The last line ends after the 64,
    // so the reader also meets an entry without a path.
    write("place/share/zub/installed", std::string(64, '-') + " bin/zub\n" + std::string(64, 'e') +
                                           " " + listed + "\n" + std::string(64, 'f') + " x\n" +
                                           std::string(64, 'f') + "\n");
    write("place/" + listed, "ours");
    write("place/x", "ours");
    write("place/share/doc/zub/examples/mine.zubpat", "");
    write("other/" + listed, "a copy");
    std::filesystem::create_symlink(folder / "place" / listed, folder / "link.zubpat");
    const struct {
        const char *where, *name;
        bool original;
    } cases[] = {
        {"place/share/doc/zub/examples", "a song.zubpat", true},
        {"place/share/doc/zub/examples", "mine.zubpat", false},
        {"place/share/doc/zub/examples", "new.zubpat", false},
        {"other/share/doc/zub/examples", "a song.zubpat", false},
        {"", "link.zubpat", true},
        {"place", "x", true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.where) + "/" + c.name);
        EXPECT_EQ(path_isoriginal(id(c.where), c.name), c.original);
        sysfile* file = nullptr;
        EXPECT_EQ(path_createsysfile(c.name, id(c.where), filetype("JSON"), &file),
                  c.original ? DISK_READ_ONLY : 0);
        if (file)
            sysfile_close(file);
    }
    const sysmem_handle text = sysmem_newhandle(3);
    // A refusal gives 1, and the file must still hold its old text afterwards.
    EXPECT_EQ(writefromhandle("a song.zubpat", id("place/share/doc/zub/examples"), text), 1);
    sysmem_freehandle(text);
    EXPECT_EQ(read("place/" + listed), "ours");
    const t_pathid before = path_getdefault();
    // With place as the default folder x would be an original, so the false below shows that 0
    // isn't taken for the default.
    path_restoredefault(id("place"));
    EXPECT_FALSE(path_isoriginal(0, "x")); // no folder
    path_restoredefault(before);
}

// What lies in a program's bundle came with it; beside other programs lie files of anybody.
TEST_F(Originals, AreThoseInTheProgram) {
    // Both hold the same file, so only the name of the folder can make the difference.
    for (const char* const program : {"Zub.app", "build"}) {
        write(std::string(program) + "/Contents/song.zubpat", "");
        g_mainbundle = bundle_get(folder / program);
        EXPECT_EQ(disk_isoriginal(folder / program / "Contents/song.zubpat"),
                  !strcmp(program, "Zub.app"));
        EXPECT_FALSE(disk_isoriginal(folder / "song.zubpat"));
    }
    g_mainbundle = nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
