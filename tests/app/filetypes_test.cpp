/*
 * Checks how a file's name leads to its type and its kind, with the program's own startup files
 * loaded. The fixture runs resources/init before each test, so the suffixes it brings are known by
 * the time a test asks. The tests then go three ways: from a name to type and kind, from a type
 * back to its suffixes, and from a name without a suffix to a file of the wanted types.
 */
#include "files/loading/startupfiles.h"
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "tests/app/support/application.h"
#include "zub/fileformat.h"
#include "zub/filekind.h"
#include "zub/path.h"

namespace {
class FileTypes : public ApplicationTest {
protected:
    // The path is taken from the working directory, so these tests must be started where
    // resources/init is found.
    void SetUp() override {
        ApplicationTest::SetUp();
        const std::string shipped = std::filesystem::absolute("resources/init").string();
        char pathname[PATH_NAME_SIZE];
        ASSERT_EQ(path_fromabsolutesystempath(shipped.c_str(), pathname), 0);
        t_pathid id = 0;
        char name[FILE_NAME_SIZE];
        ASSERT_EQ(path_frompathname(pathname, &id, name), 0);
        startup_doload(id);
        // A complaint while loading fails here, not later as a wrong kind.
        ASSERT_EQ(posted(), "");
    }
};
} // namespace

TEST_F(FileTypes, GiveEachFileItsKind) {
    const struct {
        const char *name, *kind;
        uint32_t type;
    } cases[] = {
        {"set.zubproj", "project", filetype("mPrj")},
        {"set.zubzip", "project", filetype("mZip")},
        {"first.zublesson", "lesson", filetype("mLsn")},
        {"drums.zubcoll", "collection", filetype("mQur")},
        {"cover.PNG", "imagefile", filetype("PNG ")},
        {"cover.svg", "vectorimagefile", filetype("svg ")},
        {"kick.wav", "audiofile", filetype("WAVE")},
        {"kick.aiff", "audiofile", filetype("AIFF")},
        {"film.mov", "moviefile", filetype("MooV")},
        {"song.mid", "midi", filetype("Midi")},
        {"tune.js", "javascript", filetype("TEXT")},
        {"blur.frag", "shader", filetype("TEXT")},
        {"page.html", "webpage", filetype("TEXT")},
        {"scores.json", "json", filetype("JSON")},
        {"sea.zubswatches", "zubdatafile", filetype("JSON")},
        {"Red.zubproto", "prototype", filetype("JSON")},
        {"metro.zubref.xml", "reffile", filetype("TEXT")},
        {"plain.xml", "xmlfile", filetype("TEXT")},
        {"a.zubpat", "patcher", filetype("JSON")},
        {"a.txt", "textfile", filetype("TEXT")},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // One byte of content tells nothing of a format, so the suffix has to decide. The upper
        // case of cover.PNG must not matter, and metro.zubref.xml must not end up as the plain
        // xmlfile.
        write(c.name, "?");
        uint32_t type = 0;
        EXPECT_EQ(fileformat_filetype(c.name, id(), &type, nullptr, 0, 1), 1);
        EXPECT_EQ(type, c.type);
        symbol* kind = nullptr;
        EXPECT_EQ(filekind_getname(c.name, id(), &kind), 0);
        EXPECT_STREQ(kind->name, c.kind);
        EXPECT_EQ(filekind_getname_fromfilename(c.name, 0, &kind), 0); // without the file
        EXPECT_STREQ(kind->name, c.kind);
    }
}

// Callers hand arrays of 64 to whoever lists the suffixes of a type.
TEST_F(FileTypes, LeaveRoomForThoseOfPackages) {
    for (const uint32_t type : {filetype("TEXT"), filetype("JSON")}) {
        // Larger than the limit checked below, so that a count somewhat over 48 fails the test and
        // doesn't overrun the array.
        symbol* suffixes[256];
        long count = 0;
        fileformat_typetosuffix(type, suffixes, &count);
        EXPECT_LT(count, 48);
    }
}

// The folder holds tune.js and tune.json when "tune" is first looked for among the patcher types,
// and neither may be found. Once tune.txt is there, the same search succeeds and writes the full
// name into the buffer, which therefore has room for a whole path.
TEST_F(FileTypes, LetPlainNamesFindNoCodeOfThatName) {
    write("found/tune.js", "post('hello')");
    write("found/tune.json", "{}");
    path_setdefault(id("found"), 0);
    uint32_t types[TYPELIST_MOST], type = 0;
    short count = 0;
    typelist_make(types, TYPELIST_PATCHERS, &count);
    char name[PATH_NAME_SIZE] = "tune";
    t_pathid folder = 0;
    EXPECT_NE(locatefile_extended(name, &folder, &type, types, count), 0) << name;
    write("found/tune.txt", "1, 2;");
    EXPECT_EQ(locatefile_extended(name, &folder, &type, types, count), 0);
    EXPECT_STREQ(name, "tune.txt");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
