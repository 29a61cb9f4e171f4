/*
 * Checks what becomes of text given to the posting functions: how it is formatted and cut, whether
 * it reaches the system log, and how errors come to subscribed objects as atoms. The console side
 * is read back through posted(), the log and the listeners through strings that collect what they
 * are called with.
 */
#include "kernel/messaging/post.h"
#include "kernel/messaging/systemlog.h"
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <cstdlib>
#include <utility>

using Post = KernelTest;

TEST_F(Post, FormatsOnceAndCutsAtAWholeCharacter) {
    // The percent sign in the argument must come out as it is; formatting the result a second time
    // would take it for a directive.
    post("%s", "100%");
    EXPECT_EQ(posted(), "100%");
    error("%d%% of %.1f", 5, 2.5);
    EXPECT_EQ(posted(), "5% of 2.5");
    // 2047 bytes plus a character of two make 2049. Cutting at 2048 would leave half of it, so the
    // whole character goes.
    object_post(nullptr, "%s", (std::string(2047, 'x') + "\xC3\xA4").c_str());
    EXPECT_EQ(posted(), std::string(2047, 'x'));
    poststring(std::string(3000, 'y').c_str());
    EXPECT_EQ(posted(), std::string(2048, 'y'));
}

static std::string s_logged;

static void log_here(const char* text) {
    s_logged += text;
}

// Decided once for a process, so each answer gets one of its own.
static std::string logged_with(const char* logging) {
    setenv("ZUB_LOGGING", logging, 1);
    g_system_log = log_here;
    cpost("%s", "%d\n");
    // Comes after the first message, so it must have no effect any more: the second one follows
    // the choice already made.
    setenv("ZUB_LOGGING", "Disabled", 1);
    cpost("again");
    return s_logged;
}

TEST(PostDeathTest, WritesToTheSystemLogUnlessItIsDisabled) {
    // This style runs the program anew for each statement, so the choice hasn't been made yet in
    // the child. The exit codes 3 and 4 carry the result back.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(exit(logged_with("disabled").empty() ? 3 : 0), testing::ExitedWithCode(3), "");
    EXPECT_EXIT(exit(logged_with("Disabled") == "%d\nagain" ? 4 : 0), testing::ExitedWithCode(4),
                "");
}

namespace {

struct errorlistener {
    object ob;
};

std::string s_errors;

void errorlistener_error(errorlistener*, symbol*, long argc, atom* argv) {
    s_errors += describe(argc, argv) + "|";
    error("an error about an error"); // would come back for ever
}

} // namespace

TEST_F(Post, TellsErrorsToThoseWhoListen) {
    static zubclass* const listeners = [] {
        zubclass* c =
            class_new("test_errorlistener", nullptr, nullptr, sizeof(errorlistener), nullptr, 0);
        class_addmethod(c, reinterpret_cast<method>(errorlistener_error), "error", ATYPE_GIMME, 0);
        class_register(gensym("nobox"), c);
        return c;
    }();
    void* x = object_alloc(listeners);
    error("before");
    error_subscribe(x);
    error("can't open 3 files");
    object_error(x, "too long: %s", std::string(1000, 'z').c_str());
    post("no error");
    warn("no error");
    error_unsubscribe(x);
    error("after");
    // The text arrives split into atoms, each with its kind in front: s for a symbol, l for an
    // integer. Errors before subscribing and after unsubscribing are missing, as are plain posts
    // and warnings.
    EXPECT_EQ(s_errors, "scan't sopen l3 sfiles|stest_errorlistener: stoo slong: s" +
                            std::string(1000, 'z') + "|");
    object_free(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
