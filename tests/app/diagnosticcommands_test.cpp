// What the application says of itself to those who look for faults, with each number as "#".
#include "files/searchpath/searchpath.h"
#include "kernel/messaging/systemlog.h"
#include "kernel/object/symbol_literal.h"
#include "tests/app/support/application.h"
#include "tests/support/stored.h"
#include "zub/clock.h"
#include "zub/format.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"

#include <regex>
#include <utility>

namespace {

std::string s_log;

class Diagnostics : public ApplicationTest {
protected:
    // Gives the question and, indented below it, what was logged and posted in answer. The time
    // polled is 1 past the present, so what is due now runs, and then the queue is emptied.
    // Numbers differ from run to run, so "12.5" becomes a single "#", and so does the "64" of
    // "lights.zbe64".
    std::string ask(const std::string& question) {
        s_log.clear();
        object_method_parse("zub"_sym->thing, nullptr, question.c_str(), nullptr);
        double now = systimer_gettime() + 1;
        sched_takepoll(1, &now);
        sched_dequeue();
        std::string all = question + "\n";
        for (const std::string& line : lines_of(s_log + posted()))
            all += "  " + line + "\n";
        return std::regex_replace(all, std::regex("[0-9]+(\\.[0-9]+)?"), "#");
    }
};

} // namespace

TEST_F(Diagnostics, AreAsStored) {
    const t_pathid support = path_getsupportpath();
    for (const char* const file :
         {"externals/lamp.so", "externals/lamp.zbo", "externals/inner/lights.zbe64",
          "externals/lamp.txt", "elsewhere/lamp.zubpat"})
        write(std::string("support/") + file, "");
    // Leads from "externals" back to the folder above it, so a search that followed it would go
    // round in circles.
    std::filesystem::create_directory_symlink("..", folder / "support/externals/up");
    path_setsupportpath(id("support"));
    const auto log = std::exchange(g_system_log, [](const char* text) { s_log += text; });
    // Gives the reports a clock that is waiting. At 100000 it lies far beyond the time that ask()
    // polls, so it doesn't fire during the test.
    struct clock* const waiting = clock_new(nullptr, (method)nullfn);
    clock_delay(waiting, 100000);
    std::string all;
    for (const char* const question :
         {"reportnonfactoryexternals", "takedump", "size", "printthreads"})
        all += ask(question);
    freeobject(waiting);
    g_system_log = log;
    path_setsupportpath(support);
    expect_stored("tests/app/diagnostics.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
