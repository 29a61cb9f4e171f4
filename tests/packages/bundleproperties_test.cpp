/*
 * Writes Info.json files into plug-in folders and asks for their properties and versions, by file
 * name and by class. With a folder given, the file is read from there; without one it is looked
 * for in the search path. The version check answers with a number and, if asked to, posts a line,
 * so the tests read posted() after each call.
 */
#include "kernel/messaging/olderplugins.h"
#include "packages/bundleproperties.h"
#include "tests/support/folder.h"
#include "tests/support/searched.h"
#include "zub/class.h"
#include "zub/hashtab.h"
#include "zub/object.h"
#include "zub/symbol.h"

using BundleProperties = FolderTest;

TEST_F(BundleProperties, TellOfPluginsOfAnotherVersion) {
    zubversion_set(8 << 8);
    // The result is 1 for a newer plug-in, -1 for an older one and 0 otherwise. A missing version
    // counts as 0.0.0, and "9.1" is written as 9.1.0. "others.zbo" has version 1 but no
    // vx9factoryexternal, so it isn't reported as older.
    const struct {
        const char *name, *info;
        long result;
        const char* line;
    } cases[] = {
        {"same.zbo",
         R"({"CFBundleVersion": "8", "Vx9ObjectProperties": {"vx9factoryexternal": "yes"}})", 0,
         ""},
        {"new.zbo",
         R"({"CFBundleVersion": "9.1", "Vx9ObjectProperties": {"vx9factoryexternal": "yes"}})", 1,
         "You are using a newer version of 'x' (9.1.0) than was shipped with Zub 8.0.0.\n"
         "Please verify your installation and your search paths."},
        {"old.zbo", R"({"Vx9ObjectProperties": {"vx9factoryexternal": "yes"}})", -1,
         "You are using an older version of 'x' (0.0.0) than was shipped with Zub 8.0.0.\n"
         "Please verify your installation and your search paths."},
        {"others.zbo", R"({"CFBundleVersion": "1", "Vx9ObjectProperties": {"a": "b"}})", 0, ""},
        {"silent.zbo", "{}", 0, ""},
        {"missing.zbo", nullptr, 0, ""},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        if (each.info)
            write(std::string(each.name) + "/Contents/Info.json", each.info);
        // The last argument decides about the line alone: the result has to be the same with 0 and
        // with 1.
        EXPECT_EQ(classfilename_verify_version(each.name, id(), "x", 0), each.result);
        EXPECT_EQ(posted(), "");
        EXPECT_EQ(classfilename_verify_version(each.name, id(), "x", 1), each.result);
        EXPECT_EQ(posted(), each.line);
    }
    EXPECT_EQ(classfilename_getproperty_forfile(gensym("others.zbo"), id(), gensym("a")),
              gensym("b"));
    EXPECT_EQ(classfilename_getproperty(gensym("others.zbo"), gensym("c")), nullptr);
}

// Of a class, by the file that it came from; without a folder that is looked for.
TEST_F(BundleProperties, AreKnownByClass) {
    write("found/kept.zbo/Contents/Info.json",
          R"({"Vx9ObjectProperties": {"vx9factoryexternal": "no", "colour": "blue"}})");
    // Puts the folder among those searched, so that "kept.zbo" is found below without one.
    const Searched searched(id("found"));
    zubclass* const c = class_new("kept", nullptr, nullptr, sizeof(object), nullptr, 0);
    EXPECT_EQ(class_getproperty(nullptr, gensym("colour")), nullptr);
    // A class that came from no file has no properties, which is not an error.
    c->filename = nullptr; // from nowhere
    EXPECT_EQ(class_getproperty(c, gensym("colour")), nullptr);
    c->filename = gensym("kept.zbo");
    EXPECT_EQ(class_getproperty(c, gensym("colour")), gensym("blue"));
    EXPECT_EQ(class_getproperty(c, gensym("size")), nullptr);
    EXPECT_EQ(classfilename_getproperty(gensym("lost.zbo"), gensym("colour")), nullptr);
    _hashtab* const table = hashtab_new(0);
    EXPECT_EQ(classfilename_readproperties(gensym("lost.zbo"), 0, table), -1);
    EXPECT_EQ(classfilename_readproperties(gensym("kept.zbo"), id("found"), table), 0);
    // The two entries are vx9factoryexternal and colour; the failed read before added none.
    EXPECT_EQ(hashtab_getsize(table), 2);
    object_free(table);
    EXPECT_EQ(classfilename_loadbundle("kept.zbo", 0), nullptr);
    EXPECT_EQ(classfilename_verify_version("kept.zbo", 0, "kept", 1), 0);
    posted();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
