/*
 * Tests three things the global workspace keeps: dictionaries by name, a count of restores in
 * progress, and clients whose coming and going calls g_zubworkspace_changed. Each test takes back
 * what it put in, so nothing is left for the next one.
 */
#include "patcher/saving/workspace.h"
#include "tests/support/scheduler.h"
#include "zub/dictionary.h"
#include "zub/symbol.h"

#include <utility>

using Workspace = SchedulerTest;

TEST_F(Workspace, KeepsOneDictionaryForEachName) {
    void* const x = zubworkspace_getglobal();
    // Longer than any buffer, and different only at the end: full path names of devices.
    const std::string folder(3000, 'a');
    symbol *const first = gensym((folder + "1").c_str()), *const second =
                                                              gensym((folder + "2").c_str());
    _dictionary *data[3], *found = nullptr;
    for (_dictionary*& each : data)
        each = dictionary_new();
    // Zero means found, anything else means there is nothing under that name.
    EXPECT_NE(zubworkspace_getdata(x, first, &found), 0);
    EXPECT_EQ(zubworkspace_adddata(x, first, data[0]), 0);
    EXPECT_EQ(zubworkspace_adddata(x, second, data[1]), 0);
    // A second dictionary under the same name is accepted and takes the place of the first: the
    // lookup below finds data[2], not data[1].
    EXPECT_EQ(zubworkspace_adddata(x, second, data[2]), 0);
    EXPECT_EQ(zubworkspace_getdata(x, first, &found), 0);
    EXPECT_EQ(found, data[0]);
    zubworkspace_notifymightquit(x);
    zubworkspace_notifyquitcancelled(x);
    EXPECT_EQ(zubworkspace_getdata(x, second, &found), 0);
    EXPECT_EQ(found, data[2]);
    for (symbol* name : {first, second}) {
        zubworkspace_removedata(x, name);
        EXPECT_NE(zubworkspace_getdata(x, name, &found), 0);
        // A failed lookup also clears the result; without that, found would still hold data[2]
        // from above.
        EXPECT_EQ(found, nullptr);
    }
}

TEST_F(Workspace, CountsRestoresInsideEachOther) {
    void* const x = zubworkspace_getglobal();
    // Calls with 1 add up and calls with 0 take one off: the depth goes 1, 2, 1, 0, so the first 0
    // still leaves it inside a restore.
    for (const auto& [inside, expected] : {std::pair(1, 1), {1, 1}, {0, 1}, {0, 0}}) {
        zubworkspace_set_inside_restore(x, inside);
        EXPECT_EQ(zubworkspace_inside_restore(x), expected);
    }
    // Starts at 5 to show that 0 is really written, even when the workspace is null.
    char flag = 5;
    EXPECT_EQ(zubworkspace_inside_restore(x, &flag), 0);
    EXPECT_EQ(flag, 0);
    flag = 5;
    EXPECT_EQ(zubworkspace_inside_restore(nullptr, &flag), 0);
    EXPECT_EQ(flag, 0);
}

TEST_F(Workspace, TellsWhenItsClientsComeAndGo) {
    void* const x = zubworkspace_getglobal();
    // Static, because the callback below captures nothing; that is also why it is set to 0 by
    // hand.
    static int changes;
    changes = 0;
    const auto before = std::exchange(g_zubworkspace_changed, [] { ++changes; });
    int one, other;
    for (const auto& [client, count] : {std::pair(&one, 1), {&one, 1}, {&other, 2}}) {
        zubworkspace_addclient(x, client);
        EXPECT_EQ(changes, count);
        EXPECT_TRUE(zubworkspace_hasclient(x, client));
    }
    // Removing a client that is already gone reports no change, so the count stays at 3.
    for (const int count : {3, 3}) {
        zubworkspace_removeclient(x, &one);
        EXPECT_EQ(changes, count);
        EXPECT_FALSE(zubworkspace_hasclient(x, &one));
        EXPECT_TRUE(zubworkspace_hasclient(x, &other));
    }
    zubworkspace_removeclient(x, &other);
    g_zubworkspace_changed = before;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
