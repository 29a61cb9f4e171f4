#include "tests/app/support/program.h"
#include "tests/support/folder.h"

#include <gtest/gtest.h>

#include <csignal>

namespace {
using Tour = FolderTest;
}

TEST_F(Tour, ComesWithTheFirstStartAlone) {
    if (!Program::isBuilt())
        GTEST_SKIP() << "the program is not built";
    const std::string home = "HOME=" + folder.string();
    {
        Program zub({}, {home});
        ASSERT_TRUE(zub.close("Welcome to Zub")) << zub.log;
        ASSERT_TRUE(zub.shows("Untitled1")); // or the program would end on its first day
        zub.end(SIGTERM);
    }
    Program next({}, {home});
    EXPECT_TRUE(next.shows("Untitled1")) << next.log;
}
