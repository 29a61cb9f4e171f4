// A chooser that one thread fills while another draws it. It runs in the program that needs no
// display, and so under the thread sanitizer, too.
#include "browser/windows/lists/chooser.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "tests/patcher/support/patcher.h"
#include "tests/support/objects.h"
#include "tests/withoutwindows.h"
#include "zub/clock.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <atomic>
#include <thread>

namespace {

// Each test gets the class of the chooser registered and a canvas in the global g_viewcanvas. The
// surface is 200 by 20, as large as the one cell that draw paints.
class ChooserOnThreads : public PatcherTest {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        chooser_initclass();
        surface = jgraphics_image_surface_create(SURFACE_ARGB, 200, 20);
        g_viewcanvas = jgraphics_create(surface);
    }
    void TearDown() override {
        // The exchange empties g_viewcanvas before the canvas is destroyed, so that the global
        // never points to a dead one. The surface goes after the canvas that draws on it.
        jgraphics_destroy(std::exchange(g_viewcanvas, nullptr));
        jgraphics_surface_destroy(surface);
        PatcherTest::TearDown();
    }

    // Each row as the table asks for it, and one that isn't there any more.
    static void draw(_chooser* box) {
        // The method is called through its full type, so that the two doubles at the end arrive as
        // doubles.
        typedef void (*paintmethod)(void*, void*, symbol*, void*, long, long, double, double);
        const auto paint = (paintmethod)zgetfn(box, "paintitem"_sym);
        const long count = chooser_count(box);
        // The count is read once and may be stale at once, as the other thread adds and deletes.
        // Rows count from 1 in the table: with a count of 3 it asks for 1 to 4, and 4 is the one
        // past the end.
        for (long i = 0; i <= count; ++i) {
            char text[100];
            object_method(box, "getcelltext"_sym, "list"_sym, (void*)(i + 1), text,
                          (long)sizeof text);
            paint(box, nullptr, "list"_sym, (void*)(i + 1), i == box->selected, i, 200, 20);
        }
    }

    t_jsurface* surface = nullptr;
};

} // namespace

TEST_F(ChooserOnThreads, TakesMessagesWhileItIsDrawn) {
    auto* const box = (_chooser*)new_box(new_patcher(), R"({"preview": 1})", "chooser");
    ASSERT_NE(box, nullptr);
    std::atomic<bool> done = false;
    std::thread other([&] {
        const char* const messages[] = {"next",   "prev",       "set 1",      "bang",
                                        "sort 1", "insert 0 x", "delete 0 2", "progress 0.5",
                                        "play 0", "stop",       "2",          "items a , b , c"};
        // 300 rounds over 12 messages send each of them 25 times, each after an append.
        for (int i = 0; i < 300; ++i) {
            send_text(box, 0, "append " + std::to_string(i));
            send_text(box, 0, messages[i % std::size(messages)]);
        }
        // These two make the end the same however the threads took turns: one item, "last".
        send_text(box, 0, "clear");
        send_text(box, 0, "append last");
        done = true;
    });
    while (!done) {
        sched_dequeue();
        draw(box);
    }
    other.join();
    // The loop may have left before it dequeued what came last, so the queue is emptied once more
    // after the join.
    sched_dequeue();
    std::string text;
    EXPECT_EQ(chooser_count(box), 1);
    EXPECT_TRUE(chooser_gettext(box, 0, text));
    EXPECT_EQ(text, "last");
    EXPECT_FALSE(box->updating);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
