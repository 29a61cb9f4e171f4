#include "ui/windows/childwindows.h"

#include <X11/Xlib.h> // last: its macros have common names
#include <X11/Xutil.h>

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

void AssociateWithParent(juce::Component* child, juce::Component* parent) {
    const Window own = window_of(child), other = window_of(parent);
    if (own && other && own != other)
        set_parent(own, other);
}

void DisassociateFromParent(juce::Component* child) {
    if (const Window own = window_of(child))
        set_parent(own, 0);
}
