#include "tests/support/kernel.h"

#include "files/loading/oldbinary.h"
#include "files/paths/pathobject.h"
#include "files/searchpath/pathcache.h"
#include "files/userfolders/dialogfolders.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/atomtext.h"
#include "kernel/upcalls.h"
#include "tests/support/receiver.h"
#include "zub/loader.h"
#include "zub/path.h"
#include "zub/symbol.h"

#include <map>
#include <mutex>
#include <utility>

static std::mutex s_lock; // guards the lines: any thread may post
static std::string s_lines;
static decltype(g_upcalls.poststring) s_poststring;

static void collect(void* x, long kind, long flags, char* text) {
    {
        std::lock_guard hold(s_lock);
        if (!s_lines.empty())
            s_lines += '\n';
        s_lines += text;
    }
    s_poststring(x, kind, flags, text); // on to those who listen to errors
}

// Of the whole process: what leaves one changed reads, finds or makes everything else otherwise.
static std::map<std::string, long> switches() {
    const long oldrules = cmdlex_setoldreadatom(0);
    cmdlex_setoldreadatom(oldrules);
    return {{"text is read by the rules of old files", oldrules},
            {"a patcher waits for old text", "#PO"_sym->thing != nullptr},
            {"a file is loaded", g_loader_inlowload},
            {"files that are read", g_loader_depth},
            {"what is made stays locked", g_zub_no_unlock},
            {"only collectives are searched", g_collective_exclusive},
            {"found files are remembered", g_zub_enablepathcache},
            {"new files get no type", g_zub_notypeinfo},
            {"dialogs are suppressed", g_zub_testing_dialogsuppress}};
}
static std::map<std::string, long> s_switches;

void KernelTest::SetUp() {
    ASSERT_TRUE(start_kernel());
    s_poststring = g_upcalls.poststring;
    g_upcalls.poststring = collect;
    g_zub_memislow = 0; // tests that run out of memory leave it set
    posted();
    heard(); // what the test before didn't ask for
    s_switches = switches();
}

void KernelTest::TearDown() {
    EXPECT_EQ(switches(), s_switches);
    g_upcalls.poststring = s_poststring;
}

std::string KernelTest::posted() {
    std::lock_guard hold(s_lock);
    return std::exchange(s_lines, {});
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
