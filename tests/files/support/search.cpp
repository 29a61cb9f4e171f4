/*
 * Gives each test a search path that holds just the folders it adds. SetUp empties the list and
 * makes the test's "default" folder the default; search() appends folders and remembers their ids,
 * by which TearDown removes them again. Notices of changed files come from another thread, so
 * wait_for_notice() waits in real time for a clock to be set, and settle() then passes the
 * scheduler's time to run it.
 */
#include "tests/files/support/search.h"

#include "files/searchpath/searchpath.h"
#include "zub/fileformat.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/systhread.h"

#include <chrono>
#include <thread>

uint32_t type_code(const char* name) {
    uint32_t type;
    fileformat_symtofiletype(gensym(name), &type);
    return type;
}

void SearchTest::SetUp() {
    SchedulerTest::SetUp();
    // Removing the head makes the next entry the head, until the list is null.
    while (s_pathlist_search) // what start-up found around the program of the tests
        path_remove(&s_pathlist_search, s_pathlist_search->id, 1);
    if (!path_getcache())
        path_buildcache();
    path_restoredefault(id("default"));
}

void SearchTest::TearDown() {
    for (const t_pathid each : searched)
        path_removepath(each);
    path_restoredefault(path_getapppath());
    sched_dequeue();
    SchedulerTest::TearDown();
}

t_pathid SearchTest::search(const std::string& name) {
    searched.push_back(id(name));
    path_build(&s_pathlist_search, searched.back(), 1);
    return searched.back();
}

std::string SearchTest::found(const std::string& name, std::initializer_list<const char*> types) {
    // The lookup may write to the name it is given, so it works on a copy. `code` has room for
    // four signs and the closing null.
    char text[PATH_NAME_SIZE], pathname[PATH_NAME_SIZE], system[PATH_NAME_SIZE], code[5];
    snprintf(text, sizeof text, "%s", name.c_str());
    std::vector<uint32_t> codes;
    for (const char* type : types)
        codes.push_back(type_code(type));
    t_pathid path = 0;
    uint32_t type = 0;
    // Anything but 0 is a miss.
    if (locatefile_extended(text, &path, &type, codes.data(), (short)codes.size())) {
        EXPECT_EQ(text, name) << "a miss leaves the name";
        return "(none)";
    }
    fileformat_typetostring(type, code);
    EXPECT_EQ(path_topathname(path, text, pathname), 0);
    EXPECT_EQ(path_toabsolutesystempath(path, text, system), 0);
    return std::filesystem::path(system).lexically_relative(folder).string() + " " + code;
}

// Another thread sets the clock.
static bool has_clocks() {
    systhread_mutex* const mutex = scheduler_get_clock_mutex(nullptr);
    systhread_mutex_lock(mutex);
    const bool any = *scheduler_getclkset(nullptr) != nullptr;
    systhread_mutex_unlock(mutex);
    return any;
}

void SearchTest::wait_for_notice() {
    // Gives up after 1000 rounds of 10 ms, about ten seconds.
    for (int i = 0; i < 1000 && !has_clocks(); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_TRUE(has_clocks()) << "no notice came";
}

void SearchTest::settle() {
    pass_time(1001);
    sched_dequeue();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
