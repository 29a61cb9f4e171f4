// Functions that need the main thread tell in tests who calls them on another one. They stand in
// mainthread.txt by the names that the linker knows, and each is called on a wrong thread.
#include "kernel/checks.h"
#include "tests/support/kernel.h"
#include "tests/support/stored.h"

#include <gtest/gtest.h>

#include <csetjmp>
#include <csignal>
#include <cxxabi.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <regex>
#include <set>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

static sigjmp_buf s_back;

static bool refuses(void* function) {
    if (const int ended = sigsetjmp(s_back, 1))
        return ended == SIGABRT;
    ((void (*)(long, long, long, long, long, long))function)(0, 0, 0, 0, 0, 0);
    return false;
}

// In a process of its own, as those that don't refuse do anything. Those behind one that never
// comes back count as if they did neither.
static std::vector<std::string> refusing(const std::vector<std::string>& names) {
    int ends[2];
    if (pipe(ends))
        return {};
    const pid_t child = fork();
    if (!child) {
        dup2(open("/dev/null", O_WRONLY), STDERR_FILENO);
        for (const int each : {SIGABRT, SIGSEGV, SIGBUS, SIGFPE, SIGILL})
            signal(each, [](int number) { siglongjmp(s_back, number); });
        alarm(60);
        std::thread([&] {
            for (const std::string& each : names) {
                void* const function = dlsym(RTLD_DEFAULT, each.c_str());
                const char answer = function && refuses(function);
                if (write(ends[1], &answer, 1) != 1)
                    break;
            }
        }).join();
        _exit(0);
    }
    close(ends[1]);
    std::vector<std::string> all;
    char answer = 0;
    for (const std::string& each : names)
        if (read(ends[0], &answer, 1) == 1 && answer)
            all.push_back(each);
    close(ends[0]);
    waitpid(child, nullptr, 0);
    return all;
}

static std::string run(const std::string& command) {
    std::string all;
    FILE* const output = popen(command.c_str(), "r");
    char part[4096];
    while (const size_t size = output ? fread(part, 1, sizeof(part), output) : 0)
        all.append(part, size);
    if (output)
        pclose(output);
    return all;
}

// What the library has of the functions that begin with the check.
static std::vector<std::string> found_in_sources() {
    std::set<std::string> checked;
    const std::regex start(R"((\w+)\([^;{}]*\)[^;{}()]*\{\s*main_thread_only\(\))");
    const std::string sources = run("git grep -h -B8 'main_thread_only();' -- '*.cpp' ':!tests'");
    for (std::sregex_iterator i(sources.begin(), sources.end(), start), end; i != end; ++i)
        checked.insert((*i)[1]);
    Dl_info library{};
    dladdr(dlsym(RTLD_DEFAULT, "jpatcher_script"), &library);
    std::vector<std::string> names;
    for (const std::string& each :
         lines_of(run("nm -D --defined-only '" + std::string(library.dli_fname) +
                      "' | sed -n 's/.* T //p'"))) {
        char* const words = abi::__cxa_demangle(each.c_str(), nullptr, nullptr, nullptr);
        std::string name = words ? words : each;
        free(words);
        name = name.substr(0, name.find('('));
        if (checked.count(name.substr(name.rfind(':') + 1)))
            names.push_back(each);
    }
    return names;
}

using MainThread = KernelTest;

TEST_F(MainThread, FunctionsThatNeedItRefuseOthers) {
    const std::string file = "tests/app/mainthread.txt";
    if (stores_anew()) {
        std::string all;
        for (const std::string& each : refusing(found_in_sources()))
            all += each + "\n";
        return expect_stored(file, all);
    }
    const std::vector<std::string> names = lines_of(read_file(file));
    std::string all;
    for (const std::string& each : refusing(names))
        all += each + "\n";
    EXPECT_GT(names.size(), 100u);
    expect_stored(file, all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
