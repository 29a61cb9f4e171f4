/*
 * Checks that changes on disk reach the package list and the file search without an explicit
 * rebuild. The fixture builds the paths over a single user folder; after that a test only writes
 * files, lets scheduler time pass and runs the queued work until the change shows.
 */
#include "packages/packagelist.h"
#include "tests/support/folder.h"
#include "tests/support/soon.h"

class PackageWatcher : public SchedulerTest, public TestFolder {
protected:
    void SetUp() override {
        SchedulerTest::SetUp();
        if (!path_getcache())
            path_buildcache();
        package_path_vx9 = package_path_app = 0; // not the program's own
        package_path_user = id("Packages");
        package_paths = {package_path_user};
        // Set by hand, as packages_startup() isn't called here.
        packages_started = true;
        packages_path_build();
    }
    void TearDown() override {
        std::filesystem::remove_all(folder / "Packages");
        package_paths.clear();
        packages_path_build();
        packages_started = false;
        // Lets pending work run while the scheduler of the base class is still set up.
        pass_time(2000); // folders that were watched
        sched_dequeue();
        sysqelem_dequeue();
        SchedulerTest::TearDown();
    }
    // Each try first passes time, then runs what that has queued, and only then looks for the
    // file.
    bool soon_finds(const char* file) {
        return soon(*this, [&] {
            pass_time(1000);
            sysqelem_dequeue();
            char name[PATH_NAME_SIZE];
            snprintf(name, sizeof name, "%s", file);
            t_pathid path = 0;
            uint32_t type = 0;
            return !locatefile_extended(name, &path, &type, nullptr, 0);
        });
    }
};

// As when a large one is copied: what it holds comes after the folder was seen.
TEST_F(PackageWatcher, FollowsPackagesThatArriveSlowly) {
    write("Packages/Song/readme.txt", "la");
    // The package must be listed before "media" exists, otherwise the later folder wouldn't test a
    // late arrival.
    ASSERT_TRUE(soon(*this, [&] {
        pass_time(1000);
        sysqelem_dequeue();
        return packages_getpackagepath("Song") != 0;
    }));
    write("Packages/Song/media/slow.txt", "la");
    EXPECT_TRUE(soon_finds("slow.txt"));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
