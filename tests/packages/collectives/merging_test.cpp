// A frozen device: made, opened where nothing of it is, and back in files.
#include "kernel/object/symbol_literal.h"
#include "packages/collectives/merging.h"
#include "packages/collectives/record.h"
#include "packages/files.h"
#include "packages/packages.h"
#include "packages/projects/records.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/patcherproject.h"
#include "tests/packages/reportingpatchers.h"
#include "tests/support/failing.h"
#include "tests/support/searched.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/fileusage.h"
#include "zub/legacy.h"
#include "zub/loader.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <filesystem>

namespace fs = std::filesystem;

// Saves a small device in its frozen form and checks what becomes of it when it is opened without
// its sources. SetUp() writes the sources, and freeze() packs them into devices/swell.kdev and
// moves them away, so whatever a test finds later came out of the device. Opening only queues the
// unfreezing: between open() and turn() a document is still packed, and tests use that gap to
// compare and decide. Unfreezing writes into the project folder that in_files() names, and most
// tests then change files there and open the device again.
class FrozenDevice : public ReportingPatchers {
protected:
    void SetUp() override {
        ReportingPatchers::SetUp();
        start_packages();
        project_setdefaultpath(id("home"), 1);
        write("source/swell.zubpat", patcher(object("adder")));
        write("source/adder.zubpat", patcher(""));
        // No patcher names this file or the kit folder; they get into the device only because
        // needs_files_of() reports them.
        write("source/hit.txt", "boom");
        write("source/kit/beat.txt", "tick");
        freeze();
    }
    void TearDown() override {
        project_clean_defaultpath(1);
        ReportingPatchers::TearDown();
    }

    // The place is captured by value, as the collector asks later, during the save, when the
    // caller's string may be gone.
    void needs_files_of(_jpatcher* x, const std::string& place) {
        let_report(x, [this, place](void* collector) {
            fileusage_addfile(collector, 0, "hit.txt", id(place));
            fileusage_addfolder(collector, id(place + "/kit"), 0);
        });
    }

    // Made of what lies in source/, which is away then.
    void freeze() {
        // Lets adder be found while swell loads; it is taken off again below.
        path_build(&s_pathlist_search, id("source"), 1);
        auto* const x = (_jpatcher*)fileload("swell.zubpat", id("source"));
        needs_files_of(x, "source");
        // The mark comes before the project is made from the patcher, and the frozen mark before
        // the save.
        object_obex_storelong(x, "##kdev##"_sym, 1);
        ASSERT_TRUE(project_newfromdevicepatcher("swell.kdev", x));
        object_obex_storelong(x, "frozen"_sym, 1);
        // Drops earlier messages, so that the comparison below sees only those of the freezing.
        posted();
        EXPECT_EQ(jpatcher_saveto(x, nullptr, "swell.kdev", id("devices"), 0), 0) << posted();
        EXPECT_EQ(posted(), "freezing device...\nfreeze complete");
        object_free(x);
        // From here on the sources can't be found: not by search, and not by path either, since
        // the folder gets another name. A test that still finds adder has it from the device.
        path_remove(&s_pathlist_search, id("source"), 1);
        path_restoredefault(path_getapppath());
        fs::rename(folder / "source", folder / "away");
        // Lets the change of folders be noticed now and not in the middle of a test; its messages
        // are dropped.
        pass_time(2000);
        posted();
    }

    _jpatcher* open() const { return (_jpatcher*)fileload("swell.kdev", id("devices")); }
    // What waits until the document has opened.
    static void turn() {
        for (int i = 0; i < 20; ++i)
            sched_dequeue();
    }
    // Doesn't promise that the document is unfrozen: with open conflicts it comes back packed, so
    // tests check patcher_collective(). The caller frees it.
    _jpatcher* open_and_unfreeze() {
        _jpatcher* const x = open();
        turn();
        return x;
    }
    // Relative to the test's folder: "hit.txt" gives "home/Zub for Rondo Devices/swell
    // Project/hit.txt", and no name gives the project folder itself.
    static std::string in_files(const std::string& name = "") {
        return "home/Zub for Rondo Devices/swell Project" + (name.empty() ? "" : "/" + name);
    }
    void change(const std::string& name, const std::string& text) const {
        write(in_files(name), text);
    }
    // As the console writes it.
    std::string name_of(const std::string& name) const {
        char pathname[PATH_NAME_SIZE] = "";
        // Builds the full name without needing the file to exist.
        path_topotentialname(id(in_files()), name.c_str(), pathname, 0);
        return pathname;
    }
    // The object in the box "o", which belongs to its patcher and isn't freed by the caller.
    static void* adder_in(_jpatcher* x) {
        return jbox_getobject(jpatcher_getboxfromid(x, "o"_sym));
    }
};

TEST_F(FrozenDevice, ComesBackAsFiles) {
    _jpatcher* const x = open();
    ASSERT_TRUE(x) << posted();
    ASSERT_TRUE(patcher_collective(x));
    // The queue hasn't run yet, so the document is still packed and can't be saved.
    EXPECT_EQ(object_attr_getlong(x, "cansave"_sym), 0);
    long index = 0;
    EXPECT_TRUE(object_subpatcher(adder_in(x), &index, nullptr)); // out of the device
    turn();
    EXPECT_EQ(patcher_collective(x), nullptr);
    EXPECT_EQ(object_attr_getlong(x, "cansave"_sym), 1);
    EXPECT_EQ(listing(in_files()), "adder.zubpat hit.txt kit kit/beat.txt");
    EXPECT_EQ(read(in_files("hit.txt")), "boom");
    EXPECT_NE(posted().find("unfreeze complete"), std::string::npos);
    // It is the same document, and what is in it has files, too.
    EXPECT_EQ(x->path, id("devices"));
    EXPECT_STREQ(x->filename->name, "swell.kdev");
    // Set back to 0, since the first call may have moved it on and the next would then ask for a
    // second patcher.
    index = 0;
    auto* const adder = (_jpatcher*)object_subpatcher(adder_in(x), &index, nullptr);
    ASSERT_TRUE(adder);
    // The inner patcher now belongs to the project folder, while the outer one stays with the
    // device file.
    EXPECT_EQ(adder->path, id(in_files()));
    object_free(x);
}

// Each file on disk against the one in the device, when it is opened the next time.
TEST_F(FrozenDevice, LosesNothingOfWhatWasOnDisk) {
    // The first opening only puts the files in place; the comparisons start with the second.
    object_free(open_and_unfreeze());
    posted();
    object_free(open_and_unfreeze()); // nothing has changed: nothing is written
    // The folder kit is named even though its contents are the same, whereas the single files
    // hit.txt and adder.zubpat aren't.
    EXPECT_EQ(posted(),
              "unfreezing device...\nfolder written to " + name_of("kit") + "\nunfreeze complete");
    EXPECT_FALSE(fs::exists(folder / in_files("discarded")));

    change("hit.txt", "my boom");
    change("kit/beat.txt", "my tick");
    // This one isn't in the device at all. It has to be put aside with the rest of the kit folder
    // and must not get lost.
    change("kit/more.txt", "more");
    _jpatcher* const x = open_and_unfreeze();
    EXPECT_EQ(patcher_collective(x), nullptr);
    EXPECT_NE(posted().find("Replaced files are now in /"), std::string::npos);
    EXPECT_EQ(read(in_files("hit.txt")), "boom");
    EXPECT_EQ(read(in_files("kit/beat.txt")), "tick");
    const std::string discarded = listing(in_files("discarded"));
    // The name of the run's folder differs each time, so it is cut from the listing, up to the
    // first blank, and the expected text is built with it. With a run "r" that is "r r/hit.txt
    // r/kit r/kit/beat.txt r/kit/more.txt"; adder.zubpat is missing there because it was the same
    // on both sides.
    const std::string run = discarded.substr(0, discarded.find(' '));
    EXPECT_EQ(discarded, run + " " + run + "/hit.txt " + run + "/kit " + run + "/kit/beat.txt " +
                             run + "/kit/more.txt");
    EXPECT_EQ(read(in_files("discarded/" + run + "/hit.txt")), "my boom");
    EXPECT_EQ(read(in_files("discarded/" + run + "/kit/more.txt")), "more");
    object_free(x);
}

TEST_F(FrozenDevice, FindsItsOwnFilesFirstAndNothingElseInItself) {
    // Differs from the device's adder by the box "other", so that box tells which of the two was
    // loaded.
    write("shared/adder.zubpat", patcher(R"(, {"box": {"zubclass": "testbox", "id": "other"}})"));
    const Searched searched(id("shared"));
    _jpatcher* const x = open();
    long index = 0;
    auto* const adder = (_jpatcher*)object_subpatcher(adder_in(x), &index, nullptr);
    ASSERT_TRUE(adder);
    EXPECT_FALSE(jpatcher_getboxfromid(adder, "other"_sym));
    // turn() hasn't run, so the project still has the packed device behind it during the search.
    const InProject context((_project*)patcher_project(x));
    char name[PATH_NAME_SIZE] = "slider";
    const uint32_t plugin = 0x694c6158;
    t_pathid found = 0;
    uint32_t type = 0;
    // Anything but 0 means not found. Searching for one type only must not be answered with
    // something of another type out of the device.
    EXPECT_NE(locatefile_extended(name, &found, &type, &plugin, 1), 0) << name << " " << found;
    object_free(x);
}

TEST_F(FrozenDevice, WaitsForADecision) {
    object_free(open_and_unfreeze());
    change("hit.txt", "my boom");
    change("adder.zubpat", patcher(R"(, {"box": {"zubclass": "testbox", "id": "mine"}})"));
    _jpatcher* const x = open();
    auto* const collective = (xpcoll*)patcher_collective(x);
    {
        // The project is only needed for the comparison; the block ends it before the queued
        // unfreezing runs.
        const InProject context((_project*)patcher_project(x));
        xpcoll_initmerge(collective, 0);
    }
    // hit.txt and adder.zubpat differ from the device; the kit folder is as it was. Neither is
    // open, as the comparison has already chosen a side for both.
    EXPECT_EQ(xpcoll_numconflicts(collective), 2);
    EXPECT_EQ(xpcoll_numunresolvedconflicts(collective), 0);
    xpcentry* const hit = xpcoll_getnamedentry(collective, "hit.txt"_sym);
    xpcentry* const adder = xpcoll_getnamedentry(collective, "adder.zubpat"_sym);
    // Takes the choice for hit.txt back. One open conflict is enough for the queued unfreezing to
    // refuse the whole device.
    xpcentry_setmergeaction(hit, XPCENTRY_MERGE_UNKNOWN);
    xpcentry_setmergeaction(adder, XPCENTRY_MERGE_USEDISK);
    posted();
    turn();
    EXPECT_EQ(posted(), "unfreezing device...\n"
                        "swell has new unresolved conflicts and cannot be unfrozen");
    // The refusal left the same collective in place, the file on disk as it was, and the choice
    // for adder.
    EXPECT_EQ(patcher_collective(x), &collective->header);
    EXPECT_EQ(read(in_files("hit.txt")), "my boom");
    EXPECT_EQ(xpcoll_nummergeaction(collective, XPCENTRY_MERGE_USEDISK), 1);

    xpcentry_setmergeaction(hit, XPCENTRY_MERGE_USECOLLECTIVE);
    // Called directly, since the queued attempt is used up.
    jpatcher_unfreeze(x);
    EXPECT_EQ(patcher_collective(x), nullptr) << posted();
    EXPECT_EQ(read(in_files("hit.txt")), "boom");
    long index = 0;
    auto* const inner = (_jpatcher*)object_subpatcher(adder_in(x), &index, nullptr);
    ASSERT_TRUE(inner);
    EXPECT_TRUE(jpatcher_getboxfromid(inner, "mine"_sym)); // the one on disk runs now
    // Both conflicts leave a file there, also the one in which the version on disk stays in use.
    const std::string discarded = listing(in_files("discarded"));
    EXPECT_NE(discarded.find("/adder.zubpat"), discarded.npos);
    EXPECT_NE(discarded.find("/hit.txt"), discarded.npos);
    object_free(x);
}

// A file with a global item in the project stays; one outside of the project's folder, too.
TEST_F(FrozenDevice, LeavesTheFilesOfOthersAlone) {
    // This folder's name begins with the whole name of the project's folder, so comparing only the
    // beginnings of paths would take the neighbour's file for one of the project.
    write("home/Zub for Rondo Devices/swell Project 2/hit.txt", "neighbour");
    write("shared/adder.zubpat", patcher(""));
    write("shared/hit.txt", "shared boom");
    const Searched searched(id("home/Zub for Rondo Devices/swell Project 2"));
    _jpatcher* const x = open_and_unfreeze();
    EXPECT_EQ(patcher_collective(x), nullptr) << posted();
    EXPECT_EQ(read("home/Zub for Rondo Devices/swell Project 2/hit.txt"), "neighbour");
    EXPECT_EQ(read(in_files("hit.txt")), "boom");
    EXPECT_EQ(posted().find("Replaced files"), std::string::npos); // there were none
    object_free(x);
}

TEST_F(FrozenDevice, StaysFrozenWhenTheDiskIsFull) {
    object_free(open_and_unfreeze());
    change("hit.txt", "my boom");
    posted();
    bool done = false;
    // Each round opens the device anew and meets the full disk. Once a round has succeeded, the
    // ones after it do nothing.
    for_each_full_disk([&](const FullDisk& full) {
        if (done)
            return;
        _jpatcher* const x = open();
        ASSERT_TRUE(x);
        jpatcher_unfreeze(x);
        done = !patcher_collective(x);
        // The message and the state have to agree: "unfreeze complete" appears exactly when the
        // collective is gone.
        EXPECT_EQ(posted().find("unfreeze complete") != std::string::npos, done);
        // Without a write that failed there is no excuse for staying frozen.
        EXPECT_TRUE(done || full.happened());
        // Either in its place or put aside.
        bool kept = read(in_files("hit.txt")) == "my boom";
        for (const auto& each : fs::recursive_directory_iterator(folder / in_files()))
            if (each.path().filename().string().starts_with("hit"))
                kept |= read(each.path().lexically_relative(folder)) == "my boom";
        EXPECT_TRUE(kept);
        object_free(x);
        // The direct call left the queued unfreezing of this round behind; it has to run out
        // before the next round starts.
        turn();
    });
    // Without this the test would also pass if no round had ever succeeded.
    EXPECT_TRUE(done);
    EXPECT_EQ(read(in_files("hit.txt")), "boom");
    EXPECT_EQ(listing(in_files()).find(".zub-"), std::string::npos);
}

TEST_F(FrozenDevice, FreezesWhatItHasBecome) {
    _jpatcher* x = open_and_unfreeze();
    ASSERT_EQ(patcher_collective(x), nullptr) << posted();
    change("deep.zubpat", patcher(""));
    // deep.zubpat is new in the folder, and the project has to know it before adder, which now
    // names it, is loaded again.
    project_pathcache_rebuild((_project*)patcher_project(x));
    change("adder.zubpat", patcher(object("deep")));
    object_method(x, "classupdate"_sym, "adder.zubpat"_sym);
    long index = 0;
    auto* const adder = (_jpatcher*)object_subpatcher(adder_in(x), &index, nullptr);
    // The first adder was empty, so a box "o" in it shows that the update has arrived.
    ASSERT_TRUE(adder && jpatcher_getboxfromid(adder, "o"_sym)) << posted();
    // The kit folder is named by no patcher, so it has to be reported again, this time from the
    // project folder.
    s_report = [this](void* collector) { fileusage_addfolder(collector, id(in_files("kit")), 0); };
    object_obex_storelong(x, "frozen"_sym, 1);
    EXPECT_EQ(jpatcher_saveto(x, nullptr, "swell.kdev", id("devices"), 0), 0) << posted();
    object_free(x);
    const std::string files = read(in_files("adder.zubpat"));
    // Leaves no project folder to unfreeze onto, so the listing below comes from the device alone,
    // deep.zubpat included.
    fs::rename(folder / "home", folder / "old home");
    project_setdefaultpath(id("home"), 1);
    x = open_and_unfreeze();
    EXPECT_EQ(listing(in_files()), "adder.zubpat deep.zubpat hit.txt kit kit/beat.txt") << posted();
    EXPECT_EQ(read(in_files("adder.zubpat")), files);
    object_free(x);
}

TEST_F(FrozenDevice, WritesNothingOutsideOfItsFolder) {
    xpcoll* x = nullptr;
    ASSERT_EQ(xpcoll_beginwrite("a.zbf", id(), &x), 0);
    const sysmem_handle data = sysmem_newhandle(0);
    sysmem_ptrandhand("bad", data, 3);
    // In a folder place/files this name would lead to place/out.txt, one level too high.
    xpcoll_addhandle(x, data, "../out.txt", 0x54455854, 0, 0, 0, 7);
    xpcoll_addhandle(x, data, "in.txt", 0x54455854, 0, 0, 0, 7);
    sysmem_freehandle(data);
    ASSERT_EQ(xpcoll_endwrite(x), 0);
    object_free(x);
    x = xpcoll_open("a.zbf", id(), 0x7a624063, 0, 0, nullptr);
    xpcoll_initmerge(x, 0);
    // The refused entry makes the answer -1, but the other one is still written: in.txt is there
    // and nothing lies beside files.
    EXPECT_EQ(xpcoll_merge(x, nullptr, id("place"), "files", XPCOLL_MERGE_INSIDEPROJECT), -1);
    EXPECT_EQ(listing("place"), "files files/in.txt");
    // The folder's own name must not lead out either.
    EXPECT_EQ(xpcoll_merge(x, nullptr, id("place"), "..", 0), -1);
    object_free(x);
    posted();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
