// Projects in a folder of the test.
#pragma once

#include "packages/projects/records.h"
#include "patcher/startupclasses.h"
#include "tests/support/folder.h"
#include "zub/fileformat.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/symbol.h"

#include <tuple>

class ProjectTest : public FolderTest {
protected:
    void SetUp() override {
        FolderTest::SetUp();
        project_init();
        if (!path_getcache())
            path_buildcache();
        // A few of those that a file in the start-up folder registers.
        for (const auto& [suffix, type, kind] : {std::tuple(".zubproj", "mPrj", "project"),
                                                 {".wav", "WAVE", "audiofile"},
                                                 {".png", "PNG", "imagefile"},
                                                 {".js", "TEXT", "javascript"}})
            fileformat_add(gensym(suffix), gensym(type), 0, ps_, gensym(kind));
        posted();
    }
    void TearDown() override {
        project_free_open();
        FolderTest::TearDown();
    }

    // What is on disk in song/, opened.
    _project* open(const std::string& file = R"({"name": "song", "readonly": 0})") const {
        if (!file.empty())
            write("song/song.zubproj", file);
        return project_load("song.zubproj", id("song"));
    }
    static dataspec* item(_project* x, const char* name) {
        dataspec* found = nullptr;
        project_itemname_is_unique(x, name, &found);
        return found;
    }
    // "path" of the file that a patcher of the project gets, from the test's folder.
    std::string located(_project* x, const char* name, long wanted = -1, uint32_t type = 0) const {
        char found[PATH_NAME_SIZE];
        snprintf(found, sizeof found, "%s", name);
        t_pathid path = 0;
        uint32_t is = 0;
        long local = wanted;
        if (project_locatefile_flags(x, found, &path, &is, &type, type ? 1 : 0,
                                     wanted < 0 ? nullptr : &local, 0))
            return "-";
        char pathname[PATH_NAME_SIZE];
        if (path_toabsolutesystempath(path, found, pathname))
            return "?";
        return std::filesystem::path(pathname).lexically_relative(folder).string() +
               (wanted < 0 ? ""
                : local    ? " inside"
                           : " outside");
    }
    static void turn() {
        for (int i = 0; i < 20; ++i)
            sched_dequeue();
    }
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
