/*
 * Tells the X server and the window manager how windows are related: which one another belongs to,
 * which is active, how they are stacked and how much of one is seen. Components are first turned
 * into the native number of the desktop window they lie in, and where that is 0 nothing is sent.
 * The work goes over the framework's connection, under its lock, and ends with a flush, as Xlib
 * would otherwise keep the requests in its buffer. Only activate_window takes a connection from
 * its caller and leaves lock and flush to it.
 */
#include "ui/windows/childwindows.h"

// What the framework's own header of its connection needs, in this order.
// clang-format off
#include <X11/Xlib.h>
#include <X11/Xatom.h>
#include <X11/Xutil.h>
#include <X11/extensions/XShm.h>
#include <X11/extensions/shape.h>
#undef KeyPress
#include <juce_gui_basics/native/x11/juce_linux_XWindowSystem.h>
// clang-format on

// That of the framework, or null: one of our own would know its windows only later, and take longer
// to open than all that is asked here.
static Display* connection() {
    return juce::XWindowSystem::getInstance()->getDisplay();
}

static Window window_of(const juce::Component* component) {
    const juce::ComponentPeer* const peer = component ? component->getPeer() : nullptr;
    return peer ? (Window)peer->getNativeHandle() : 0;
}

// 0: it belongs to none.
static void set_parent(Window child, Window parent) {
    Display* const display = connection();
    if (!display)
        return;
    const juce::XWindowSystemUtilities::ScopedXLock lock;
    if (parent)
        XSetTransientForHint(display, child, parent);
    else
        XDeleteProperty(display, child, XInternAtom(display, "WM_TRANSIENT_FOR", False));
    XFlush(display);
}

void associate_with_window(juce::Component* child, unsigned long nativewindow) {
    const Window own = window_of(child);
    // Two components in the same desktop window give the same number, and a window must not be
    // made transient for itself.
    if (own && nativewindow && own != nativewindow)
        set_parent(own, nativewindow);
}

void AssociateWithParent(juce::Component* child, juce::Component* parent) {
    associate_with_window(child, window_of(parent));
}

void DisassociateFromParent(juce::Component* child) {
    if (const Window own = window_of(child))
        set_parent(own, 0);
}

// The request is a message to the root window, where the window manager listens for it, and not to
// the window itself.
void activate_window(void* display, unsigned long nativewindow) {
    constexpr long for_the_user = 2; // window managers ignore programs that push forward
    auto* const server = (Display*)display;
    XEvent event{};
    event.xclient = {.type = ClientMessage,
                     .serial = 0,
                     .send_event = True,
                     .display = server,
                     .window = nativewindow,
                     .message_type = XInternAtom(server, "_NET_ACTIVE_WINDOW", False),
                     .format = 32,
                     .data = {.l = {for_the_user, CurrentTime}}};
    XSendEvent(server, DefaultRootWindow(server), False,
               SubstructureRedirectMask | SubstructureNotifyMask, &event);
}

void appear_unfocused(juce::Component& window) {
    const Window own = window_of(&window);
    Display* const display = own ? connection() : nullptr;
    if (!display)
        return;
    const juce::XWindowSystemUtilities::ScopedXLock lock;
    constexpr unsigned long never_used = 0;
    // Zero as the user time asks the window manager not to focus the window when it is mapped.
    // Xlib takes data of format 32 as an array of longs, even where these have 64 bits.
    XChangeProperty(display, own, XInternAtom(display, "_NET_WM_USER_TIME", False), XA_CARDINAL, 32,
                    PropModeReplace, (const unsigned char*)&never_used, 1);
    XFlush(display);
}

void stay_behind(juce::Component& window) {
    const Window own = window_of(&window);
    Display* const display = own ? connection() : nullptr;
    if (!display)
        return;
    const juce::XWindowSystemUtilities::ScopedXLock lock;
    const juce::XWindowSystemUtilities::GetXProperty active(
        display, DefaultRootWindow(display), XInternAtom(display, "_NET_ACTIVE_WINDOW", False), 0,
        1, false, XA_WINDOW);
    // Without a window manager that keeps this property there is nothing to go by, and the stack
    // stays as it is.
    if (!active.success || active.actualFormat != 32 || active.numItems != 1)
        return;
    const Window front = *(const Window*)active.data;
    if (!front || front == own)
        return;
    XWindowChanges changes{};
    // With no sibling given, Above means the top of the whole stack. So the active window goes up,
    // instead of this one going down behind others.
    changes.stack_mode = Above;
    XReconfigureWMWindow(display, front, DefaultScreen(display), CWStackMode, &changes);
    XFlush(display);
}

void MakeParentKeyWindow(juce::Component* child) {
    const Window own = window_of(child);
    Display* const display = own ? connection() : nullptr;
    if (!display)
        return;
    const juce::XWindowSystemUtilities::ScopedXLock lock;
    Window parent = 0;
    // Reads back the hint that set_parent wrote; a window without one leaves the keyboard where it
    // is.
    if (XGetTransientForHint(display, own, &parent) && parent)
        activate_window(display, parent);
    XFlush(display);
}

void hand_over_window(unsigned long nativewindow) {
    Display* const display = connection();
    if (!display)
        return;
    const juce::XWindowSystemUtilities::ScopedXLock lock;
    XSetWindowBackground(display, nativewindow, 0xff000000);
    XSync(display, False); // the server may not have made it yet
}

void show_only(unsigned long nativewindow, juce::Rectangle<int> part) {
    Display* const display = connection();
    if (!display)
        return;
    const juce::XWindowSystemUtilities::ScopedXLock lock;
    // The protocol has 16 bits for each number: positions from -32768 to 32767, sizes up to 65535.
    XRectangle area{(short)part.getX(), (short)part.getY(), (unsigned short)part.getWidth(),
                    (unsigned short)part.getHeight()};
    // ShapeSet replaces an earlier part instead of adding to it.
    XShapeCombineRectangles(display, nativewindow, ShapeBounding, 0, 0, &area, 1, ShapeSet,
                            Unsorted);
    XFlush(display);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
