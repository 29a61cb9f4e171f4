// A program that several threads talk with.
#include "web/PipedProgram.h"

#include <gtest/gtest.h>

#include <array>
#include <condition_variable>
#include <csignal>
#include <string>
#include <thread>
#include <vector>

TEST(PipedProgramOnThreads, AnswersEachTextInItsOrder) {
    signal(SIGPIPE, SIG_IGN); // as the program does
    constexpr size_t threads = 4, texts = 300;
    std::mutex lock; // guards the next ones
    std::condition_variable changed;
    std::array<size_t, threads> answered{};
    bool over = false;
    const std::string filler(9000, 'x'); // more than the pipe takes at once
    const auto program = PipedProgram::start(
        {{"/bin/sh", "-c", "exec cat <&3 >&4"}, {}, {}},
        [&](PipedProgram&, std::string_view text) {
            const size_t from = (size_t)(text[0] - '0') % threads;
            const std::lock_guard hold(lock);
            EXPECT_TRUE(text.substr(1) == std::to_string(answered[from]++) + filler)
                << text.substr(0, 10);
            changed.notify_all();
        },
        [&] {
            const std::lock_guard hold(lock);
            over = true;
            changed.notify_all();
        });
    ASSERT_TRUE(program);
    std::vector<std::thread> all;
    for (size_t from = 0; from < threads; ++from)
        all.emplace_back([&, from] {
            for (size_t i = 0; i < texts; ++i)
                program->send(std::to_string(from) + std::to_string(i) + filler);
        });
    for (std::thread& each : all)
        each.join();
    std::unique_lock hold(lock);
    const auto complete = [&] {
        return answered == std::array<size_t, threads>{texts, texts, texts, texts};
    };
    EXPECT_TRUE(changed.wait_for(hold, std::chrono::seconds(30), complete));
    EXPECT_FALSE(over);
    kill(program->id(), SIGKILL); // it ends by itself: whoever sends meanwhile isn't hurt
    hold.unlock();
    program->send("late");
    hold.lock();
    EXPECT_TRUE(changed.wait_for(hold, std::chrono::seconds(30), [&] { return over; }));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
