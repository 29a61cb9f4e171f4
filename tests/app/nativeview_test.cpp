// Windows for engines that draw by themselves.
#include "app/nativeview.h"
#include "tests/support/scheduler.h"
#include "tests/ui/support/display.h"
#include "zub/qelem.h"

#include <X11/Xlib.h>

#include <algorithm>

using NativeViews = SchedulerTest;

// Looks only at the direct children of the root window, so it answers whether a top-level window
// with this id is there at this moment. The list that Xlib hands out belongs to the caller and is
// freed here.
static bool exists(Display* display, unsigned long window) {
    Window root, parent, *all = nullptr;
    unsigned int count = 0;
    XQueryTree(display, DefaultRootWindow(display), &root, &parent, &all, &count);
    const bool found = std::find(all, all + count, window) != all + count;
    XFree(all);
    return found;
}

TEST_F(NativeViews, LastWhileSomebodyKeepsThem) {
    if (!runs_on_display())
        return;
    Display* const display = XOpenDisplay(nullptr); // the server starts anew without any
    ASSERT_NE(display, nullptr);
    void* const kept = cocoa_utils_new_autoreleased_nsview();
    void* const dropped = cocoa_utils_new_autoreleased_nsview();
    const unsigned long window = nativeview_window(kept), other = nativeview_window(dropped);
    cocoa_utils_retain(kept);
    EXPECT_TRUE(exists(display, window) && exists(display, other));
    // These turns of the queue let the dropped view go, which nobody has retained. The other one
    // has the additional reference from above and outlasts them.
    for (int i = 0; i < 3; ++i)
        sched_dequeue();
    EXPECT_TRUE(exists(display, window));
    EXPECT_FALSE(exists(display, other));
    // The last reference goes here, and the window must vanish at once, without another turn of
    // the queue.
    cocoa_utils_release(kept);
    EXPECT_FALSE(exists(display, window));
    XCloseDisplay(display);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
