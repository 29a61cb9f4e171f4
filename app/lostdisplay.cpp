#include "app/lostdisplay.h"

#include "patcher/saving/recovery.h"
#include "zub/post.h"
#include "zub/systhread.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <unistd.h>

// What the framework's own header of its connection needs, in this order.
// clang-format off
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/XShm.h>
#undef KeyPress
#include <juce_gui_basics/native/x11/juce_linux_XWindowSystem.h>
// clang-format on

constexpr unsigned longest_end = 20; // seconds

// Afterwards all questions to the display fail at once, so the program can end in order. Should
// some part of it not bear that, the edits are safe already.
static void end_in_order(Display*, void*) {
    cpost("Zub: the display is lost\n");
    if (systhread_ismainthread())
        rescue_edits();
    alarm(longest_end);
    juce::JUCEApplicationBase::quit();
}

void lostdisplay_watch() {
    if (Display* const display = juce::XWindowSystem::getInstance()->getDisplay())
        XSetIOErrorExitHandler(display, end_in_order, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
