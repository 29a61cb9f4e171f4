/*
 * Checks that folder ids and relative paths turn into each other. The first test writes the way
 * from a ground folder to a target and reads it back from the same ground, so both directions have
 * to agree. The others read paths written by hand, with steps up or missing folders, and tell
 * relative texts from whole ones.
 */
#include "files/paths/pathobject.h"
#include "files/paths/relativepath.h"
#include "tests/support/folder.h"

using RelativePaths = FolderTest;

TEST_F(RelativePaths, LeadFromOneFolderToTheOther) {
    // The ground is a folder, not a file in one: from a/b/c to a it takes two steps up. Names
    // count whole, so a/bc and a/bd share just a, which gives "../bd/x".
    const struct {
        const char *ground, *target, *relative;
    } cases[] = {
        {"a/bc", "a/bc", "."},
        {"a/bc", "a/bc/sub", "./sub"},
        {"a/bc", "a/bd/x", "../bd/x"},
        {"a/b/c", "a", "../.."},
        {"a/b", "a/shared", "../shared"},
        {"a/b", "a/b/media/loops", "./media/loops"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.relative);
        char pathname[PATH_NAME_SIZE], relative[PATH_NAME_SIZE], name[PATH_NAME_SIZE];
        t_pathid found = 0;
        ASSERT_EQ(path_topathname(id(c.target), "", pathname), 0);
        EXPECT_EQ(path_torelativepath(id(c.ground), pathname, relative), 0);
        EXPECT_STREQ(relative, c.relative);
        // The path leads to a folder, so found takes all of it and name has to stay empty.
        EXPECT_EQ(path_fromrelativepath(id(c.ground), relative, name, &found, 0), 0);
        EXPECT_EQ(found, id(c.target));
        EXPECT_STREQ(name, "");
    }
}

TEST_F(RelativePaths, CountEveryStepUp) {
    char name[PATH_NAME_SIZE];
    t_pathid found = 0;
    write("b/x.txt", "");
    // The step up counts from the ground, not from c: one step up from a, then b/x.txt, not
    // a/b/x.txt.
    EXPECT_EQ(path_fromrelativepath(id("a"), "c/../b/x.txt", name, &found, 0), 0);
    EXPECT_EQ(found, id("b"));
    EXPECT_STREQ(name, "x.txt");
    EXPECT_NE(path_fromrelativepath(id("a"), "..\\..\\..\\..\\..\\..\\..\\..\\..\\..\\x", name,
                                    &found, 0),
              0);
    const t_pathid top = pathid_fromdiskpath("/");
    // At the root one step up is forgiven, so "../usr" is /usr, but a second step is an error.
    EXPECT_EQ(path_fromrelativepath(top, "..", name, &found, 0), 0);
    EXPECT_EQ(found, top);
    EXPECT_EQ(path_fromrelativepath(top, "../usr", name, &found, 0), 0);
    EXPECT_EQ(found, pathid_fromdiskpath("/usr"));
    EXPECT_NE(path_fromrelativepath(top, "../../usr", name, &found, 0), 0);
    // With 0 at the end a missing folder is an error, with 1 the same path succeeds. The call with
    // 0 comes first, while the folder is still missing.
    EXPECT_NE(path_fromrelativepath(id("a"), "./new/deep", name, &found, 0), 0);
    EXPECT_EQ(path_fromrelativepath(id("a"), "./new/deep", name, &found, 1), 0);
    EXPECT_EQ(found, id("a/new/deep"));
}

TEST_F(RelativePaths, AreToldFromWholeOnes) {
    const struct {
        const char* text;
        long relative;
    } cases[] = {{"Root:/a", 0}, {"media/loops", 1}, {"./x", 1}, {"\\x", 0}, {"/x", 0}, {"", 0}};
    for (const auto& c : cases)
        EXPECT_EQ(path_isrelativepath(c.text), c.relative) << c.text;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
