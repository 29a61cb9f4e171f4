// A thread that runs a function which has to wait, made once it does.
#pragma once

#include <atomic>
#include <fstream>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <unistd.h>

struct BlockedThread : std::thread {
    explicit BlockedThread(std::function<void()> work)
        : BlockedThread(std::move(work), std::make_shared<std::atomic<pid_t>>(0)) {}

private:
    BlockedThread(std::function<void()> work, std::shared_ptr<std::atomic<pid_t>> id)
        : std::thread([work, id] {
              *id = gettid();
              work();
          }) {
        while (!*id)
            std::this_thread::yield();
        for (std::string state; state != "S"; std::this_thread::yield()) {
            std::ifstream file("/proc/self/task/" + std::to_string(*id) + "/stat");
            if (!(file >> state >> state >> state))
                break; // it has ended: it didn't have to wait
        }
    }
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
