/*
 * Finds the program's windows through JUCE's desktop list and changes their order through Xlib.
 * Each call builds a new front-to-back list and looks a window up by its native handle, so no
 * order is kept between calls. Putting one window behind another first asks the window manager and
 * then repeats the move in JUCE's own order. Activating a process doesn't use that list: it reads
 * the properties that the window manager and the windows themselves publish.
 */
#include "ui/windows/windoworder.h"

#include "ui/windows/childwindows.h"

#include <X11/Xatom.h>
#include <X11/Xlib.h> // last: its macros have common names
#include <juce_gui_basics/juce_gui_basics.h>

#include <algorithm>
#include <vector>

// Front to back. Menus and tooltips aren't windows.
static std::vector<juce::ComponentPeer*> ordered_windows() {
    std::vector<juce::ComponentPeer*> windows;
    const juce::Desktop& desktop = juce::Desktop::getInstance();
    // JUCE keeps the frontmost component last, so counting down gives the front window first.
    for (int i = desktop.getNumComponents(); --i >= 0;) {
        const juce::Component* const component = desktop.getComponent(i);
        juce::ComponentPeer* const peer = component->getPeer();
        if (peer && component->isVisible() && peer->getNativeHandle() && !peer->isMinimised() &&
            !(peer->getStyleFlags() & juce::ComponentPeer::windowIsTemporary))
            windows.push_back(peer);
    }
    return windows;
}

// Gives end() for an unknown handle. The iterator points into the vector passed in, which must
// outlive it.
static auto place_of(const std::vector<juce::ComponentPeer*>& windows, const void* window) {
    return std::find_if(windows.begin(), windows.end(), [=](const juce::ComponentPeer* peer) {
        return peer->getNativeHandle() == window;
    });
}

void* cocoa_utils_topwindow() {
    const auto windows = ordered_windows();
    return windows.empty() ? nullptr : windows.front()->getNativeHandle();
}

void* cocoa_utils_bottomwindow() {
    const auto windows = ordered_windows();
    return windows.empty() ? nullptr : windows.back()->getNativeHandle();
}

// With A, B, C from front to back, A gives B, and C gives null, as does an unknown handle.
void* cocoa_utils_nextwindow(void* window) {
    const auto windows = ordered_windows();
    const auto place = place_of(windows, window);
    return place == windows.end() || place + 1 == windows.end() ? nullptr
                                                                : place[1]->getNativeHandle();
}

// Unlike the function above, this one wraps round: with A, B, C from front to back, B gives A, and
// A gives C. A single window gives itself.
void* cocoa_utils_prevwindow(void* window) {
    const auto windows = ordered_windows();
    const auto place = place_of(windows, window);
    if (place == windows.end())
        return nullptr;
    return (place == windows.begin() ? windows.back() : place[-1])->getNativeHandle();
}

// The framework would put the other window behind this one, past the window manager.
static void ask_server(void* window, void* other) {
    Display* const display = XOpenDisplay(nullptr);
    if (!display)
        return;
    XWindowChanges place{};
    place.sibling = (Window)other;
    place.stack_mode = Below;
    // Window managers put windows into frames, so the two may not be siblings for the server. This
    // call then sends the request on to the window manager through the root window, where a plain
    // XConfigureWindow would fail.
    XReconfigureWMWindow(display, (Window)window, DefaultScreen(display), CWSibling | CWStackMode,
                         &place);
    // Closing also sends what is still buffered, so no flush is needed before it.
    XCloseDisplay(display);
}

// Does nothing if either window is unknown or both are the same. With A, B, C, D from front to
// back, putting A behind C leaves B, C, A in the list; raising A, then C, then B gives B, C, A, D.
void windoworder_putbehind(void* window, void* other) {
    auto windows = ordered_windows();
    const auto moved = place_of(windows, window);
    if (moved == windows.end() || window == other || place_of(windows, other) == windows.end())
        return;
    ask_server(window, other);
    // The framework's own order only hears of windows that come to the front.
    juce::ComponentPeer* const peer = *moved;
    // The peer was copied out before this, since erasing invalidates the iterator.
    windows.erase(moved);
    const auto placed = windows.insert(place_of(windows, other) + 1, peer);
    // Windows behind the moved one keep their places once those before them are raised, so they
    // are dropped.
    windows.erase(placed + 1, windows.end());
    // Runs from back to front, because each call puts its window above the ones before. A handler
    // may close other windows, hence the check of each peer just before its use.
    for (auto next = windows.rbegin(); next != windows.rend(); ++next)
        if (juce::ComponentPeer::isValidPeer(*next))
            (*next)->handleBroughtToFront();
}

void cocoa_utils_zoom(void* window) {
    const auto windows = ordered_windows();
    const auto place = place_of(windows, window);
    if (place != windows.end())
        (*place)->setMaximised(!(*place)->isMaximised());
}

void cocoa_utils_miniaturizeall() {
    // The list is complete before the first window is minimised, so the loop doesn't depend on the
    // changing order.
    for (juce::ComponentPeer* const peer : ordered_windows())
        peer->setMinimised(true);
}

// Reads a property as a list of numbers. The list is empty if the property is absent, has another
// type or doesn't hold 32-bit items.
static std::vector<unsigned long> numbers_of(Display* display, Window window, const char* property,
                                             Atom type) {
    Atom found = None;
    int format = 0;
    unsigned long count = 0, rest = 0;
    unsigned char* data = nullptr;
    std::vector<unsigned long> numbers;
    // Zero means success here. Xlib hands over 32-bit items as an array of long, even where a long
    // has 64 bits, which is why the data is read as unsigned long.
    if (!XGetWindowProperty(display, window, XInternAtom(display, property, False), 0, 65536, False,
                            type, &found, &format, &count, &rest, &data) &&
        data && format == 32)
        numbers.assign((unsigned long*)data, (unsigned long*)data + count);
    if (data)
        XFree(data);
    return numbers;
}

// Returns 0 once a window was asked to come forward, and -1 without a display or a window of that
// process.
long windoworder_activateprocess(long pid) {
    Display* const display = XOpenDisplay(nullptr);
    if (!display)
        return -1;
    const Window root = DefaultRootWindow(display);
    std::vector<unsigned long> windows =
        numbers_of(display, root, "_NET_CLIENT_LIST_STACKING", XA_WINDOW); // back to front
    // Windows that don't publish a process number are dropped too.
    std::erase_if(windows, [=](unsigned long window) {
        const auto owner = numbers_of(display, window, "_NET_WM_PID", XA_CARDINAL);
        return owner.empty() || (long)owner[0] != pid;
    });
    // Such as the clue window: they lie above all others, and nobody types there.
    const Atom floats = XInternAtom(display, "_NET_WM_WINDOW_TYPE_UTILITY", False);
    // Moves utility windows to the start and keeps the order within both groups: main, document,
    // clue becomes clue, main, document, so the last one is the front window people type in. If
    // there are only utility windows, the frontmost of them is taken.
    std::stable_partition(windows.begin(), windows.end(), [=](unsigned long window) {
        const auto types = numbers_of(display, window, "_NET_WM_WINDOW_TYPE", XA_ATOM);
        return std::find(types.begin(), types.end(), floats) != types.end();
    });
    if (!windows.empty())
        activate_window(display, windows.back());
    XCloseDisplay(display);
    return windows.empty() ? -1 : 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
