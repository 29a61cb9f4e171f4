// Our change to how JUCE ends child processes.
#include <gtest/gtest.h>
#include <juce_core/juce_core.h>

#include <atomic>
#include <cerrno>
#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>

// How often the program closed what wasn't open: had another thread just opened something under
// that number, such as a file or the connection to the display, it would have lost it.
static std::atomic<int> s_strays;

extern "C" int close(int descriptor) {
    const long result = syscall(SYS_close, descriptor);
    if (result < 0 && errno == EBADF)
        ++s_strays;
    return static_cast<int>(result);
}

TEST(ChildProcess, ClosesItsPipeOnce) {
    for (const bool isRead : {true, false}) {
        SCOPED_TRACE(isRead);
        s_strays = 0;
        const int next = dup(0);
        ::close(next);
        {
            juce::ChildProcess child;
            ASSERT_TRUE(child.start("echo said"));
            if (isRead) {
                EXPECT_EQ(child.readAllProcessOutput(), "said\n");
            }
            child.waitForProcessToFinish(-1);
        }
        EXPECT_EQ(s_strays, 0);
        EXPECT_EQ(fcntl(next, F_GETFD), -1); // it is closed
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
