// Folders of packages that belong to a test: those of the program, beside it, and of the user.
#pragma once

#include "files/searchpath/searchpath.h"
#include "packages/packagelist.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/symbol.h"

#include <utility>

// Sets up three package folders inside the test's own folder and offers short texts that describe
// the list and the search. A test writes its packages, then calls packages_path_build() to have
// them read.
class PackagesTest : public FolderTest {
protected:
    void SetUp() override {
        FolderTest::SetUp();
        // The cache is built once and stays for later tests.
        if (!path_getcache())
            path_buildcache();
        package_path_vx9 = id("program");
        package_path_app = id("beside");
        package_path_user = id("user/Packages");
        package_paths = {package_path_vx9, package_path_app, package_path_user};
        // Empty preferences, so that choices made by an earlier test don't decide this one.
        packages_prefdict_update(dictionary_new());
        posted();
    }
    void TearDown() override {
        // Compares the state a test left with that of a full rebuild, so every change made along
        // the way must give the same list and the same search order. A test that alters folders
        // has to let the list catch up before it ends. This is skipped while startup is held back.
        if (packages_list() && !packages_held()) { // whatever was done to it
            const std::string left = all();
            packages_path_build();
            EXPECT_EQ(left, all());
        }
        for (const char* each : {"program", "beside", "user/Packages"})
            std::filesystem::remove_all(folder / each);
        // Rebuilt after the folders are gone, so that none of their packages stay listed or
        // searched.
        packages_path_build();
        for (symbol* const name : {gensym("Song"), gensym("Verse")})
            packages_setremoved(name, false);
        FolderTest::TearDown();
    }

    void add(const std::string& place, const std::string& info) const {
        write(place + "/package-info.json", info);
    }
    // "vol version domain domains" of a listed package.
    std::string listed(const char* name) const {
        // This dictionary is only read and not released, unlike the clone in all().
        _dictionary* const info = packages_info(gensym(name));
        if (!info)
            return "(none)";
        char pathname[PATH_NAME_SIZE] = "";
        const auto place = (t_pathid)info_number(info, gensym("vol"));
        if (place)
            path_toabsolutesystempath(place, "", pathname);
        std::string text =
            place ? std::filesystem::path(pathname).lexically_relative(folder).string() : "-";
        // A value without text is shown as a number, so a missing version reads "0", as in
        // "program/D 0 32 32".
        for (const char* key : {"version", "domain", "domains"}) {
            const std::string value = info_text(info, gensym(key));
            text += " " + (value.empty() ? std::to_string(info_number(info, gensym(key))) : value);
        }
        return text;
    }
    // The list, and which folders are searched.
    static std::string all() {
        _dictionary* const list = packages_cloneinfo(0);
        std::string text = json(list);
        object_free(list);
        for (const pathlink* each = s_pathlist_search; each; each = each->next) {
            char pathname[PATH_NAME_SIZE] = "";
            path_topathname(each->id, "", pathname);
            text += std::string("\n") + pathname;
        }
        return text;
    }
    // The search takes a writable name, hence the copy, and returns 0 when it finds the file.
    static bool finds(const char* file) {
        char name[PATH_NAME_SIZE];
        snprintf(name, sizeof name, "%s", file);
        t_pathid path = 0;
        uint32_t type = 0;
        return !locatefile_extended(name, &path, &type, nullptr, 0);
    }
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
