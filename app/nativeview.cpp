/*
 * Keeps small X windows, each on a connection of its own, and counts who holds them. A new one
 * starts with a count of one, which a deferred release gives back, so a caller must retain it
 * before that release runs. The release that brings the count to zero closes the connection, and
 * the window ends with it.
 */
#include "app/nativeview.h"

#include "kernel/checks.h"
#include "zub/atom.h"
#include "zub/qelem.h"

#include <X11/Xlib.h>

namespace {
struct NativeView {
    Display* connection; // its end closes the window
    Window window;
    long owners;
};
} // namespace

static void release_later(void*, symbol*, long, atom* view) {
    cocoa_utils_release((void*)atom_getlong(view));
}

void* cocoa_utils_new_autoreleased_nsview() {
    main_thread_only();
    Display* const display = XOpenDisplay(nullptr);
    if (!display)
        return nullptr;
    // Without the server the program goes on.
    XSetIOErrorExitHandler(
        display, [](Display*, void*) {}, nullptr);
    const unsigned long white = WhitePixel(display, DefaultScreen(display));
    const Window window =
        XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, white, white);
    // Xlib buffers requests; without this round trip another client given the window's number
    // might not find it yet.
    XSync(display, False); // others may use it from now on
    auto* const view = new NativeView{display, window, 1};
    atom later;
    atom_setlong(&later, (long)view);
    defer_low(nullptr, (method)release_later, nullptr, 1, &later);
    return view;
}

void cocoa_utils_retain(void* view) {
    main_thread_only();
    if (view)
        ++((NativeView*)view)->owners;
}

void cocoa_utils_release(void* view) {
    main_thread_only();
    auto* const x = (NativeView*)view;
    if (!x || --x->owners > 0)
        return;
    XCloseDisplay(x->connection);
    delete x;
}

unsigned long nativeview_window(void* view) {
    main_thread_only();
    return view ? ((NativeView*)view)->window : None;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
