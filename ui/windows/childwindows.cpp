#include "ui/windows/childwindows.h"

#include <X11/Xlib.h> // last: its macros have common names
#include <X11/Xutil.h>
#include <X11/extensions/shape.h>

static Window window_of(const juce::Component* component) {
    const juce::ComponentPeer* const peer = component ? component->getPeer() : nullptr;
    if (!peer)
        return 0;
    peer->isMinimised(); // the server has to answer: then it knows the window, too
    return (Window)peer->getNativeHandle();
}

// 0: it belongs to none.
static void set_parent(Window child, Window parent) {
    Display* const display = XOpenDisplay(nullptr);
    if (!display)
        return;
    if (parent)
        XSetTransientForHint(display, child, parent);
    else
        XDeleteProperty(display, child, XInternAtom(display, "WM_TRANSIENT_FOR", False));
    XCloseDisplay(display);
}

void associate_with_window(juce::Component* child, unsigned long nativewindow) {
    const Window own = window_of(child);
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

void MakeParentKeyWindow(juce::Component* child) {
    const Window own = window_of(child);
    Display* const display = own ? XOpenDisplay(nullptr) : nullptr;
    Window parent = 0;
    if (display && XGetTransientForHint(display, own, &parent) && parent)
        activate_window(display, parent);
    if (display)
        XCloseDisplay(display);
}

void show_only(unsigned long nativewindow, juce::Rectangle<int> part) {
    Display* const display = XOpenDisplay(nullptr);
    if (!display)
        return;
    XRectangle area{(short)part.getX(), (short)part.getY(), (unsigned short)part.getWidth(),
                    (unsigned short)part.getHeight()};
    XShapeCombineRectangles(display, nativewindow, ShapeBounding, 0, 0, &area, 1, ShapeSet,
                            Unsorted);
    XCloseDisplay(display);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
