// The menus of the program itself, used with the mouse and the keys.
#include "tests/app/support/program.h"

#include <gtest/gtest.h>

#include <csignal>

TEST(ProgramMenus, MakeAndUndoAndQuit) {
    if (!Program::isBuilt())
        GTEST_SKIP() << "the program is not built";
    Program zub({});
    ASSERT_TRUE(zub.play("Untitled1", "mousemove 300 300 click 1 key ctrl+n"));
    ASSERT_TRUE(zub.shows("Untitled2"));
    // Object, Add, and the letter of an entry.
    ASSERT_TRUE(zub.play("Untitled2", "mousemove 300 300 click 1 mousemove 136 -45 click 1 "
                                      "key Down key Right key t key Return"));
    ASSERT_TRUE(zub.shows("[*]Untitled2")); // it has been edited
    ASSERT_TRUE(zub.play("[*]Untitled2", "key ctrl+z"));
    ASSERT_TRUE(zub.shows("Untitled2"));
    ASSERT_TRUE(zub.play("Untitled2", "key ctrl+q"));
    EXPECT_EQ(zub.end(0), 0) << zub.log;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
