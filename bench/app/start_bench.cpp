// From the program's start to the first line that a patcher prints.
#include "bench/support/yardstick.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// Settings of its own, which go with the benchmark.
struct Home {
    // `mkdtemp` writes the real name over the X's, so `place` is what the destructor has to
    // remove. The programs started later inherit this HOME.
    Home() { setenv("HOME", mkdtemp(place), 1); }
    ~Home() { std::filesystem::remove_all(place); }
    char place[32] = "/tmp/zub_bench.XXXXXX";
};

pid_t start(const std::string& program, int output) {
    const pid_t child = fork();
    if (child)
        return child;
    // The copies made by `dup2` stay open across `execl`, while the pipe's own ends close there,
    // as they are O_CLOEXEC.
    dup2(output, 1);
    dup2(output, 2);
    execl(program.c_str(), program.c_str(), "examples/chord.zubpat", nullptr);
    // Reached only if `execl` failed. The pipe then closes without a line, which the parent
    // reports as not started.
    _exit(127);
}

// Until it prints a line that begins like this.
void open_patcher(benchmark::State& state, const char* program, const char* line) {
    static const Home home;
    const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    for (auto _ : state) {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC))
            return state.SkipWithError("no pipe");
        const pid_t child = start(folder / program, ends[1]);
        // With this end still open here, `fgets` would never see the end of the output after the
        // child has gone.
        close(ends[1]);
        FILE* const output = fdopen(ends[0], "r");
        char text[1024] = "";
        bool found = false;
        while (!found && fgets(text, sizeof text, output))
            found = !strncmp(text, line, strlen(line));
        state.PauseTiming();
        // From here on nothing is timed. One that never printed its line gets SIGKILL, which it
        // can't ignore, so the waits below come to an end.
        kill(child, found ? SIGINT : SIGKILL);
        // Reads the rest, so that the child can't get stuck on a full pipe while it quits.
        while (fgets(text, sizeof text, output))
            ;
        fclose(output);
        waitpid(child, nullptr, 0);
        if (!found)
            return state.SkipWithError("it didn't start");
        state.ResumeTiming();
    }
}

void open_in_zub(benchmark::State& state) {
    open_patcher(state, "program/Zub 8.app/Contents/Linux/zub", "chord:");
}

void open_as_text(benchmark::State& state) {
    open_patcher(state, "bench_window", "shown");
}

} // namespace

YARDSTICK("start with a patcher", open_in_zub, "a window with its text in bare JUCE", open_as_text,
          5);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
