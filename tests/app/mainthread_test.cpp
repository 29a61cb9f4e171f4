// Functions that belong to the main thread tell whoever calls them on another one, before they do
// anything. All of them are called so, in a process of its own; mainthread.txt has their names and
// what they answered. New names are written there by hand.
#include "kernel/checks.h"
#include "tests/support/start_kernel.h"
#include "tests/support/stored.h"

#include <gtest/gtest.h>

#include <csetjmp>
#include <csignal>
#include <cstdio>
#include <dlfcn.h>
#include <sys/mman.h>
#include <thread>
#include <unistd.h>

namespace {

thread_local sigjmp_buf s_back;

// Before its check a function has done nothing that would have to be undone.
std::string call(const std::string& name, int complaints) {
    void* const function = dlsym(RTLD_DEFAULT, name.c_str());
    if (!function)
        return "is missing";
    ftruncate(complaints, 0);
    lseek(complaints, 0, SEEK_SET);
    if (!sigsetjmp(s_back, 1)) {
        ((void (*)(long, long, long, long, long, long))function)(0, 0, 0, 0, 0, 0);
        return "does it";
    }
    char text[1000] = "";
    pread(complaints, text, sizeof text - 1, 0);
    const std::string said = text;
    return said.find(name + "(") < said.find("called on another thread") ? "refuses" : "begins";
}

void call_all(const char* list) {
    start_kernel();
    alarm(60);
    for (const int each : {SIGABRT, SIGSEGV, SIGBUS, SIGFPE})
        signal(each, [](int) { siglongjmp(s_back, 1); });
    const int complaints = memfd_create("complaints", 0), before = dup(2);
    dup2(complaints, 2);
    std::string result;
    std::thread([&] {
        for (const std::string& line : lines_of(read_file(list))) {
            const std::string name = line.substr(0, line.find(' '));
            result += name + " " + call(name, complaints) + "\n";
        }
    }).join();
    dup2(before, 2);
    if (!stores_anew() && result != read_file(list))
        fputs(changes(read_file(list), result).c_str(), stderr);
    else if (stores_anew())
        expect_stored(list, result);
    _exit(!stores_anew() && result != read_file(list));
}

} // namespace

TEST(MainThread, IsAskedForByItsFunctions) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(call_all("tests/app/mainthread.txt"), testing::ExitedWithCode(0), "");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
