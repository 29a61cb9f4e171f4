// For tests of patchers: starts the kernel and the patcher layer, and makes patchers, boxes and
// views that need no display.
//
//     using Moniker = PatcherTest;
//     TEST_F(Moniker, NamesABoxThatWasMadeAgain) {
//         _jpatcher* p = new_patcher();
//         _jbox* b = new_box(p, R"({"id": "obj-7"})");
//         show(p);
//         jpatcher_boxnotify(p, b, gensym("redraw"));
//         EXPECT_EQ(notified(), "box redraw obj-7");
#pragma once

#include "tests/support/scheduler.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"

#include <string>
#include <vector>

class PatcherTest : public SchedulerTest {
protected:
    void SetUp() override;
    void TearDown() override; // frees the patchers that are left

public:
    // From a patcher dictionary in JSON. The test may free it.
    _jpatcher* new_patcher(const char* json = "{}");

    // Any class that is made from a box dictionary; "testbox" has one inlet and two outlets.
    static _jbox* new_box(_jpatcher* patcher, const char* json = "{}",
                          const char* name = "testbox");

    // A patcher inside a new "testbox" of the other, freed with that box.
    static _jpatcher* new_subpatcher(_jpatcher* around, const char* json = "{}",
                                     const char* box = "{}");

    // The messages "loadbang", "savebang", "freebang", "closebang" and "imbed" that testboxes got
    // since the last call: "loadbang obj-1".
    static std::string banged();

    // Adds a view, which counts as visible and writes down what it is told.
    static void* show(_jpatcher* patcher);

    // What all views heard since the last call, one notice a line: "box redraw obj-7", "patcher
    // vis", "line linechanged".
    static std::string notified();
    static void note(const std::string& line); // adds one

    static _dictionary* parse(const char* json); // the caller frees it

private:
    std::vector<symbol*> ids;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
