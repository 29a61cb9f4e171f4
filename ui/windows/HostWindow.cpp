#include "ui/windows/HostWindow.h"

#include "ui/windows/childwindows.h"

#include <X11/Xlib.h> // last: its macros have common names

#include <algorithm>
#include <vector>

// The window may go at any time. Whoever asks about it then gets an error from the server, which
// ends the program unless somebody handles it.
class Unharmed {
public:
    explicit Unharmed(Display* server) : display(server), before(XSetErrorHandler(ignore)) {}
    ~Unharmed() {
        XSync(display, False);
        XSetErrorHandler(before);
    }

private:
    static int ignore(Display*, XErrorEvent*) { return 0; }

    Display* const display;
    const XErrorHandler before;
};

struct HostWindow::Server {
    Display* const display = XOpenDisplay(nullptr);
    ~Server() {
        if (display)
            XCloseDisplay(display);
    }
};

// The window and those around it, but not the desktop. Empty once it is gone.
static std::vector<Window> windows_from(Display* display, Window window) {
    std::vector<Window> found;
    Window root = 0, parent = 0, *children = nullptr;
    unsigned count = 0;
    while (window && XQueryTree(display, window, &root, &parent, &children, &count)) {
        if (children)
            XFree(children);
        children = nullptr;
        if (window != root)
            found.push_back(window);
        window = parent;
    }
    return found;
}

HostWindow::HostWindow(void* nativeHandle, std::function<void()> whenChanged)
    : events(std::make_unique<Server>()), questions(std::make_unique<Server>()),
      window((unsigned long)nativeHandle), changed(std::move(whenChanged)) {
    if (!events->display || !questions->display)
        return;
    listen();
    juce::LinuxEventLoop::registerFdCallback(ConnectionNumber(events->display),
                                             [this](int) { readEvents(); });
}

HostWindow::~HostWindow() {
    if (events->display && questions->display)
        juce::LinuxEventLoop::unregisterFdCallback(ConnectionNumber(events->display));
}

// To the windows around it, too: a window manager moves the frame that it has put there.
void HostWindow::listen() {
    const std::vector<Window> windows = [this] {
        const Unharmed unharmed(questions->display);
        return windows_from(questions->display, window);
    }();
    const Unharmed unharmed(events->display);
    for (const Window each : windows)
        XSelectInput(events->display, each, StructureNotifyMask);
}

void HostWindow::readEvents() {
    bool any = false;
    while (XPending(events->display)) {
        XEvent event;
        XNextEvent(events->display, &event);
        any = true;
        if (event.type == ReparentNotify)
            listen();
    }
    if (any)
        changed();
}

juce::Rectangle<int> HostWindow::getContentBounds() const {
    Display* const display = questions->display;
    if (!display)
        return {};
    const Unharmed unharmed(display);
    XWindowAttributes attributes;
    int x = 0, y = 0;
    Window child = 0;
    if (!XGetWindowAttributes(display, window, &attributes) || attributes.map_state != IsViewable ||
        !XTranslateCoordinates(display, window, attributes.root, 0, 0, &x, &y, &child))
        return {};
    return juce::Desktop::getInstance().getDisplays().physicalToLogical(
        juce::Rectangle<int>(x, y, attributes.width, attributes.height));
}

void HostWindow::addChildWindow(juce::Component& component) const {
    Display* const display = questions->display;
    if (!display)
        return;
    // The window manager only knows the one that it has to do with.
    const Atom managed = XInternAtom(display, "WM_STATE", False);
    const Unharmed unharmed(display);
    const std::vector<Window> windows = windows_from(display, window);
    Window found = windows.empty() ? 0 : windows.back();
    for (const Window each : windows) {
        int count = 0;
        Atom* const properties = XListProperties(display, each, &count);
        const bool has = std::find(properties, properties + count, managed) != properties + count;
        if (properties)
            XFree(properties);
        if (has) {
            found = each;
            break;
        }
    }
    associate_with_window(&component, found);
    appear_unfocused(component);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
