// relaunch BUNDLE PID: opens the program again once that process, which is about to end, is gone.
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <poll.h>
#include <string>
#include <sys/syscall.h>
#include <unistd.h>

int main(int count, char** arguments) {
    if (count != 3) {
        fputs("usage: relaunch BUNDLE PID\n", stderr);
        return 2;
    }
    const int process = int(syscall(SYS_pidfd_open, atoi(arguments[2]), 0));
    if (process >= 0) {
        pollfd ended{process, POLLIN, 0};
        while (poll(&ended, 1, -1) < 0)
            continue;
        close(process);
    }
    std::error_code error;
    const auto folder = std::filesystem::path(arguments[1]) / "Contents/Linux";
    for (const auto& file : std::filesystem::directory_iterator(folder, error))
        if (access(file.path().c_str(), X_OK) == 0) {
            const std::string program = file.path();
            execl(program.c_str(), program.c_str(), nullptr);
        }
    fprintf(stderr, "relaunch: can't open %s\n", arguments[1]);
    return 1;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
