/*
 * Hiding asks the X server, over a connection kept for this alone, to hide the pointer on each of
 * JUCE's windows; showing closes that connection once the count of open hides is back at zero.
 */
#include "app/cursor.h"

#include <X11/Xlib.h>
#include <X11/extensions/Xfixes.h>
#include <juce_gui_basics/juce_gui_basics.h>

#include <algorithm>

static int s_hidden;
static Display* s_connection; // the server shows the pointer again when it closes

void cocoa_utils_hidecursor() {
    ++s_hidden;
    if (!s_connection)
        s_connection = XOpenDisplay(nullptr);
    int events = 0, errors = 0;
    if (!s_connection || !XFixesQueryExtension(s_connection, &events, &errors))
        return;
    for (int i = juce::ComponentPeer::getNumPeers(); --i >= 0;)
        XFixesHideCursor(s_connection, (Window)juce::ComponentPeer::getPeer(i)->getNativeHandle());
    // Without this the requests could stay in Xlib's buffer, as nothing else here uses this
    // connection.
    XFlush(s_connection);
}

void cocoa_utils_showcursor() {
    s_hidden = std::max(s_hidden - 1, 0);
    if (s_hidden || !s_connection)
        return;
    XCloseDisplay(s_connection);
    s_connection = nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
