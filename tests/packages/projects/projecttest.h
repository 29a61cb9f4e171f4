// Projects in a folder of the test.
#pragma once

#include "packages/projects/records.h"
#include "patcher/startupclasses.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "zub/fileformat.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/symbol.h"

#include <map>
#include <set>
#include <tuple>

// Gives tests a folder in which projects are written, opened and compared with what their own file
// makes of them. SetUp() readies the project code, the path cache and a few file formats. A test
// then calls open(), works on the project and may ask item(), located() or state(). TearDown()
// calls expect_asanew() for the projects still open that could be read, have a path and have no
// devicepatcher: such a project is freed and made again from disk, and both texts of state() must
// match.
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
        // Takes the lines posted during set-up, so that they don't count as the test's own.
        posted();
    }
    void TearDown() override {
        // The check makes projects from disk again, so it runs while the folder and its search
        // paths still stand. project_free_open() then frees those passed over here.
        project_each_open([this](_project* x) {
            if (!x->unreadable && project_has_path(x) && !x->devicepatcher)
                expect_asanew(x);
        });
        project_free_open();
        for (const t_pathid each : searched)
            pathcache_fast_removefolder(path_getcache(), each);
        FolderTest::TearDown();
    }
    void search(const char* name) { // until the end of the test
        searched.push_back(id(name));
        pathcache_fast_addfolder(path_getcache(), searched.back());
    }

    // What is on disk in song/, opened.
    _project* open(const std::string& file = R"({"name": "song", "readonly": 0})") const {
        // With an empty string nothing is written, and the file already on disk is loaded.
        if (!file.empty())
            write("song/song.zubproj", file);
        return project_load("song.zubproj", id("song"));
    }
    // Whatever was done to it, it is what its file makes. Frees it.
    void expect_asanew(_project* x) const {
        // Text, name and path are taken before object_free(), since the second project is made and
        // judged from them. The caller's pointer is dead after this.
        const std::string left = state(x);
        symbol* const name = x->name;
        const t_pathid path = x->path;
        object_free(x);
        x = (_project*)object_new(gensym("nobox"), gensym("project"), name, (long)path,
                                  (long)PROJECT_NOAUTOOPEN);
        ASSERT_TRUE(x);
        EXPECT_EQ(left, state(x));
        object_free(x);
    }
    // Its file, and what it knows of the files in there and of those that only others need.
    std::string state(_project* x) const {
        project_read_needs(x, 0);
        _dictionary* const d = project_serialize(x);
        for (const char* const date : {"creationdate", "modificationdate"})
            dictionary_deleteentry(d, gensym(date));
        const std::string file = json(d);
        object_free(d);
        // A set sorts the lines, so the order of byname can't make two equal projects differ.
        std::set<std::string> items;
        std::map<const itemfolder*, long> watched;
        long open = 0;
        for (const auto& [lower, each] : x->parts->byname) {
            items.insert(std::string(each->name->name) + " " + each->kind +
                         (each->isexplicit ? "" : " needed") + (each->local ? " local" : "") +
                         (each->missing ? " missing" : "") +
                         (each->folder ? " in " + full_pathname(each->folder->path) : ""));
            open += each->document != nullptr;
            if (each->folder)
                ++watched[each->folder];
        }
        EXPECT_EQ(x->openitemcount, open);
        EXPECT_EQ(x->parts->folders.size(), watched.size());
        // A folder's own count must equal the number of items that point to it: with two items in
        // one folder and none elsewhere, there is one folder and its items is 2.
        for (const auto& [folder, count] : watched)
            EXPECT_EQ(folder->items, count) << full_pathname(folder->path);
        EXPECT_FALSE(x->busy || x->loading || x->freeing);
        std::string text = file;
        for (const std::string& each : items)
            text += "\n" + each;
        return text;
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
        // Goes in as the wish and comes back as the answer, which picks the word at the end. With
        // a negative wanted the call gets null instead, and no word is added.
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
        // Work that runs may queue more, so one pass may not do. The fixed count ends the loop
        // even if something keeps queueing itself.
        for (int i = 0; i < 20; ++i)
            sched_dequeue();
    }

private:
    std::vector<t_pathid> searched;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
