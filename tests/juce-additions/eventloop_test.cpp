/*
 * Checks with three pipes that the Linux event loop still serves what was ready when one of the
 * callbacks runs a loop of its own.
 */
#include "tests/ui/support/OffscreenPeer.h"

#include <gtest/gtest.h>

#include <array>
#include <fcntl.h>
#include <string>
#include <unistd.h>
#include <utility>

// A dialog that opens while several descriptors are ready leaves the others their turn.
TEST(EventLoop, CallsAllThatWereReadyWhenOneRunsItsOwnLoop) {
    juce::ScopedJuceInitialiser_GUI gui;
    juce::MessageManager& manager = *juce::MessageManager::getInstance();
    manager.runDispatchLoopUntil(20);

    std::array<std::array<int, 2>, 3> pipes{};
    std::string called;
    bool opens = false;
    const auto wake = [&](size_t i) { ASSERT_EQ(write(pipes[i][1], "x", 1), 1); };
    for (size_t i = 0; i < pipes.size(); ++i) {
        // Non-blocking, because b is called a second time below when its byte has already been
        // read.
        ASSERT_EQ(pipe2(pipes[i].data(), O_NONBLOCK), 0);
        juce::LinuxEventLoop::registerFdCallback(pipes[i][0], [&, i](int from) {
            char byte = 0;
            (void)!read(from, &byte, 1);
            called += char('a' + i);
            if (!std::exchange(opens, false))
                return;
            wake(2);
            manager.runDispatchLoopUntil(20);
            called += ' ';
        });
    }
    for (size_t i = 0; i < pipes.size(); ++i)
        wake(i);
    manager.runDispatchLoopUntil(20);
    EXPECT_EQ(std::exchange(called, ""), "abc");

    opens = true;
    wake(0);
    wake(1);
    manager.runDispatchLoopUntil(20);
    // The callback of a runs the inner loop, which serves b and c; after the space the outer loop
    // goes on to b, which was ready along with a. But c became ready later and isn't due again.
    EXPECT_EQ(called, "abc b");
    for (const auto& pipe : pipes) {
        juce::LinuxEventLoop::unregisterFdCallback(pipe[0]);
        close(pipe[0]);
        close(pipe[1]);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
